// Loops: prompts that come back by themselves while the session is open and idle. None of them is stored.
import { sentencesOf, UserError } from "@tolvan-ai/base";
import type { CommandContext, ExtensionAPI } from "../../api/extension-api";
import type { ExtensionContext } from "../../api/extension-context";
import type { SessionManager } from "../../session-manager";
import { readLoopCommand } from "../../shared/loops";
import { describeLoops, loopLabel, loopsAreOff, recurring, selfPaced } from "./rules";
import { readInterval } from "./schedule";
import { type Loop, nextStart, Scheduler } from "./scheduler";
import { startLoop } from "./start";
import { cronTools } from "./tools";

export { loopDays, loopsAreOff } from "./rules";

const schedulers = new WeakMap<SessionManager, Scheduler>();

/** Whether a session has a loop or a scheduled prompt. Undefined where this extension does not run. */
export function hasLoops(session: SessionManager): boolean | undefined {
  const loops = schedulers.get(session)?.list();
  return loops && loops.length > 0;
}

/** When the agent has itself brought back, where that is not for a loop of the user's. */
export function wakeupTime(session: SessionManager): number | undefined {
  const loop = schedulers.get(session)?.selfPaced();
  return loop?.words === null && Number.isFinite(loop.dueAt) ? loop.dueAt : undefined;
}

/** Ends the loop of which `wakeupTime` tells. */
export function cancelWakeup(session: SessionManager): void {
  const scheduler = schedulers.get(session);
  const loop = scheduler?.selfPaced();
  if (loop?.words === null) scheduler?.remove(loop.id);
}

/** `args` is "<interval> [prompt]", "<prompt>" or nothing. */
function addTypedLoop(args: string, scheduler: Scheduler, ctx: CommandContext): Loop {
  const [first = ""] = args.split(/\s/, 1);
  const schedule = readInterval(first);
  const promptIn = (text: string) => (schedule ? text.replace(first, "") : text).trim();
  const task = { prompt: promptIn(args), words: promptIn(ctx.words) };
  if (readLoopCommand(task.prompt) === "schedule") throw new UserError({ key: "failure.loopInLoop" });
  if (schedule) return scheduler.add(task, recurring(schedule, ctx), nextStart(schedule));
  return scheduler.add(task, selfPaced(), Number.POSITIVE_INFINITY);
}

function runCommand(args: string, scheduler: Scheduler, api: ExtensionAPI, ctx: CommandContext): void {
  const action = readLoopCommand(`/loop ${args}`);
  if (loopsAreOff(ctx)) ctx.ui.notify([{ key: "failure.loopsOff" }], "warning");
  else if (action === "schedule") startLoop(addTypedLoop(args.trim(), scheduler, ctx), api, ctx);
  else if (action === "list") ctx.ui.notify(describeLoops(scheduler.list(), ctx.ui.inWords));
  else {
    const count = scheduler.list().length;
    scheduler.clear();
    const ended = count === 1 ? "notice.loopCleared" : "notice.loopsCleared";
    ctx.ui.notify([{ key: count === 0 ? "notice.noLoops" : ended, values: { count } }]);
  }
}

export function cronExtension(api: ExtensionAPI): void {
  let session: ExtensionContext | undefined;
  const scheduler = new Scheduler({
    isIdle: () => session?.isIdle() ?? false,
    start: (loop) => session && startLoop(loop, api, session),
    expired: (loop) => session?.ui.notify([{ key: "notice.loopExpired" }, loopLabel(loop, session.ui.inWords)]),
  });
  const tools = cronTools(scheduler);
  for (const tool of tools) api.registerTool(tool);

  api.registerCommand("loop", {
    description: "Repeat a prompt: [<count>m|h|d] [<prompt>] | list | clear",
    async handler(args, ctx) {
      try {
        runCommand(args, scheduler, api, ctx);
      } catch (error) {
        ctx.ui.notify(sentencesOf(error), "error");
      }
    },
  });
  api.on("session_start", (_event, ctx) => {
    session = ctx;
    schedulers.set(ctx.sessionManager, scheduler);
    if (loopsAreOff(ctx)) for (const { name } of tools) api.unregisterTool(name);
  });
  api.on("agent_settled", ({ outcome }, ctx) => {
    const loop = scheduler.selfPaced();
    if (loop && (outcome === "aborted" || !Number.isFinite(loop.dueAt))) scheduler.remove(loop.id);
    const paused = outcome === "aborted" ? scheduler.pauseAgents() : [];
    if (paused.length === 0) return;
    ctx.ui.notify([{ key: "notice.loopsPaused", values: { loops: describeLoops(paused, ctx.ui.inWords) } }]);
  });
  api.on("message_end", ({ message }, { sessionManager }) => {
    if (message.role !== "user") return;
    const entry = sessionManager.readBranch((branch) =>
      branch.findLast((each) => each.type === "message" && each.message.timestamp === message.timestamp),
    );
    // A loop that repeats a command sends it in the name of the user, who may be away.
    if (entry?.type === "message" && entry.words !== "") scheduler.resume();
  });
  api.on("session_shutdown", ({ reason }, ctx) => {
    const loops = scheduler.list();
    scheduler.clear();
    // The user may only have switched an extension, and would wait for the next start in vain.
    if (reason !== "reload" || loops.length === 0) return;
    const key = loops.length === 1 ? "notice.loopEnded" : "notice.loopsEnded";
    ctx.ui.notify([{ key, values: { loops: describeLoops(loops, ctx.ui.inWords) } }], "warning");
  });
}
