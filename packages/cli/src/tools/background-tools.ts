// The tools "bash_output" and "task_stop".
import { Type } from "@sinclair/typebox";
import type { TaskStopper } from "../api/extension-api";
import { defineTool, type ToolDefinition, textResult } from "../api/tool-definition";
import { type BackgroundCommands, describeCommand } from "./background";

export function createBashOutputToolDefinition(background: BackgroundCommands): ToolDefinition {
  return defineTool({
    name: "bash_output",
    label: "Command output",
    description:
      "Get what a background command wrote since you last asked, and whether it still runs. " +
      "You are told when it ends, so do not call this again and again to wait for it.",
    parameters: Type.Object({ id: Type.String({ description: "The id that starting the command gave" }) }),
    companionOf: ["bash", "powershell"],
    annotations: { readOnlyHint: true },
    async execute(_callId, { id }) {
      // Taking uses the output up: a second call right after the first answers "(no new output)"
      // with the state. A command that has ended can still be asked, since its job stays in the
      // map.
      const taken = background.takeUnread(id);
      if (!taken) {
        // Ended commands are named too, so an agent with a wrong id can pick the right one without
        // another call.
        const known = background.list().map((record) => record.id);
        throw new Error(`There is no background command ${id}. This session has: ${known.join(", ") || "none"}.`);
      }
      const { record, output } = taken;
      return textResult(`${output.text || "(no new output)"}\n\n${describeCommand(record)}`, output.details);
    },
  });
}

/**
 * `taskStoppers` is called anew at each stop, so the list is the one of that moment and not of
 * when the tool was made.
 */
export function createTaskStopToolDefinition(
  background: BackgroundCommands,
  taskStoppers: () => readonly TaskStopper[],
): ToolDefinition {
  return defineTool({
    name: "task_stop",
    label: "Stop task",
    description: "Stop a background command, with all that it started, or a background subagent.",
    parameters: Type.Object({ task_id: Type.String({ description: "The id that starting it gave" }) }),
    companionOf: ["bash", "powershell", "agent"],
    // It ends only what the session itself has started.
    annotations: { readOnlyHint: true },
    async execute(_callId, { task_id: id }) {
      // False for an unknown id as well as for a command that has ended; both go on to the
      // stoppers. True comes only after the command's end is recorded.
      if (await background.stop(id)) return textResult(`Stopped ${id}.`);
      // Asked one after another until one answers. Only undefined means "not mine": any other
      // value, even false, counts as stopped.
      for (const stop of taskStoppers()) if ((await stop(id)) !== undefined) return textResult(`Stopped ${id}.`);
      throw new Error(`No background command or subagent with the id ${id} is running.`);
    },
  });
}
