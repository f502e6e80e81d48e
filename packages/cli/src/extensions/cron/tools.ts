// The tools with which the agent schedules its own returns.
import { Type } from "@sinclair/typebox";
import { defineTool, type ToolDefinition, textResult } from "../../api/tool-definition";
import { describeLoops, recurring, selfPaced } from "./rules";
import { readSchedule } from "./schedule";
import { nextStart, type Scheduler } from "./scheduler";

const MINUTE_MS = 60_000;

/**
 * Turns the agent's schedule text into a loop in `scheduler`. The loop's `words` is null, which
 * marks it as the agent's own: `pauseAgents` can hold it, and its prompt cannot run as a command.
 */
function createTool(scheduler: Scheduler): ToolDefinition {
  return defineTool({
    name: "cron_create",
    label: "Schedule",
    description:
      "Schedule a prompt that you will be sent later, when the user asks for something to be repeated or done at a " +
      "time. It runs only while this session is open and idle, and does not run now. An interval follows the clock: " +
      '"10m" fires at :00, :10 and so on. For one exact time, give cron fields and recurring false.',
    parameters: Type.Object({
      schedule: Type.String({
        description:
          'An interval ("10m", "2h", "1d"), or minute, hour, day, month and weekday as cron has them, in local time',
      }),
      prompt: Type.String({ minLength: 1, maxLength: 10_000, description: "What to do then, complete in itself" }),
      recurring: Type.Optional(Type.Boolean({ description: "False to run once only" })),
    }),
    reservedFor: "session",
    async execute(callId, args, _signal, _onUpdate, ctx) {
      // Throws on a text that it cannot read, before anything is added, so a refused call leaves
      // no loop behind.
      const schedule = readSchedule(args.schedule, Date.now());
      const task = { prompt: args.prompt, words: null, callId };
      // Leaving `recurring` out means true. A one-time prompt gets the exact next time, while a
      // recurring loop goes through `nextStart`, which may add a random delay within the
      // schedule's spread.
      const loop =
        args.recurring === false
          ? scheduler.add(task, { kind: "once" }, schedule.next(Date.now()))
          : scheduler.add(task, recurring(schedule, ctx), nextStart(schedule));
      return textResult(`Scheduled ${describeLoops([loop])}. It is now ${new Date().toLocaleString()}.`, {
        id: loop.id,
      });
    },
  });
}

/**
 * Keeps a self-paced loop alive. After each start the scheduler sets such a loop's `dueAt` to
 * Infinity, so it does not run again until this tool names a time.
 */
function wakeupTool(scheduler: Scheduler): ToolDefinition {
  return defineTool({
    name: "loop_wakeup",
    label: "Come back later",
    description:
      "Come back once after so many minutes, to go on with a loop that you pace. Choose the wait by how soon what " +
      "you watch can change, then end your turn. A second call replaces the first. A loop ends after 24 hours.",
    parameters: Type.Object({
      minutes: Type.Number({ minimum: 1, maximum: 60 }),
      reason: Type.String({ minLength: 1, description: "What you will look at or do then" }),
    }),
    annotations: { readOnlyHint: true },
    reservedFor: "session",
    async execute(callId, { minutes, reason }) {
      const dueAt = Date.now() + minutes * MINUTE_MS;
      // The first call makes the loop, with the reason as its prompt. Later calls find that same
      // loop, which keeps its id, its prompt and its end, so the time allowed does not start over
      // with each call.
      const loop = scheduler.selfPaced() ?? scheduler.add({ prompt: reason, words: null, callId }, selfPaced(), dueAt);
      // The scheduler drops a loop once its end has passed, so a later wakeup would never start.
      // With an end at 9:00, a call at 8:40 for 30 minutes gives 9:10 and is refused. The throw
      // comes before `setDue`, so an existing loop's time stays as it was.
      if (loop.pace.kind === "self-paced" && dueAt >= loop.pace.endsAt) {
        throw new Error("This loop has used its 24 hours and cannot come back. Tell the user where things stand.");
      }
      // Also sets the scheduler's timer anew, which a bare change of `dueAt` would not do.
      scheduler.setDue(loop, dueAt);
      const when = new Date(dueAt).toLocaleTimeString();
      return textResult(`You will be brought back at ${when}. End your turn now.`);
    },
  });
}

export function cronTools(scheduler: Scheduler): ToolDefinition[] {
  const list = defineTool({
    name: "cron_list",
    label: "List loops",
    description: "List this session's loops and scheduled prompts with their ids.",
    parameters: Type.Object({}),
    reservedFor: "session",
    annotations: { readOnlyHint: true },
    execute: async () => textResult(describeLoops(scheduler.list())),
  });
  const remove = defineTool({
    name: "cron_delete",
    label: "End loop",
    description: "End a loop or a scheduled prompt.",
    parameters: Type.Object({ id: Type.String() }),
    annotations: { readOnlyHint: true },
    reservedFor: "session",
    async execute(_callId, { id }) {
      // `remove` gives false for an unknown id. The error lists the loops that exist, so the agent
      // can pick a right id.
      if (!scheduler.remove(id)) throw new Error(`There is no loop ${id}.\n${describeLoops(scheduler.list())}`);
      return textResult(`Ended ${id}.`);
    },
  });
  return [createTool(scheduler), list, remove, wakeupTool(scheduler)];
}
