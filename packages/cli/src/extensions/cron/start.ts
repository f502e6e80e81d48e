// One start of a loop: what the agent is sent.
import { join } from "node:path";
import { inEnglish, sentencesOf } from "@tolvan-ai/base";
import type { ExtensionAPI } from "../../api/extension-api";
import type { ExtensionContext } from "../../api/extension-context";
import { PROJECT_DIR } from "../../environment";
import { readFirstFile } from "../../resources";
import { loopLabel } from "./rules";
import type { Loop } from "./scheduler";

/**
 * Sent in place of the prompt when a loop's `prompt` is empty.
 */
const AUTONOMOUS =
  "Keep the work of this session moving: finish what is half done, check what you were waiting for, and mend what " +
  "broke in it. Start no new work, and do nothing hard to undo that the user has not asked for. " +
  "When nothing is left, say so in one line and end this loop.";

/**
 * Tells the agent what brings the next run: nothing for a one-time prompt, the schedule for a
 * recurring loop, and for a self-paced one the agent's own call to `loop_wakeup`.
 */
function paceNote({ id, pace }: Loop): string {
  if (pace.kind === "once") return "This is a prompt that you scheduled earlier. The user may be away.";
  if (pace.kind === "recurring") {
    return `This is a run of ${id}, which repeats ${pace.schedule.describe(inEnglish)} by itself until cron_delete ends it. The user may be away.`;
  }
  return (
    "This is a run of a loop that you pace; the user may be away. When you have done this run's work, call " +
    "loop_wakeup if there is a reason to come back. If you do not call it, the loop ends."
  );
}

/**
 * Gives a sentence in every case, so the agent learns why the file's text is absent. The trust
 * check comes before the read, so an untrusted project's file is not opened here.
 */
function loopFile({ cwd, settingsManager }: ExtensionContext): string {
  const name = `${PROJECT_DIR}/loop.md`;
  if (!settingsManager.isProjectTrusted()) return `${name} is not used, because this project is not trusted.`;
  const file = readFirstFile([join(cwd, PROJECT_DIR, "loop.md")]);
  return file ? `${name} now says:\n\n${file.content.trim()}` : `There is no ${name}.`;
}

export function startLoop(loop: Loop, api: ExtensionAPI, ctx: ExtensionContext): void {
  // Goes by `words`, not `prompt`: for the agent's own prompt `words` is null, so it is sent as
  // plain text even if it begins with a slash.
  const isCommand = loop.words?.startsWith("/") ?? false;
  const parts = [
    paceNote(loop),
    ...(isCommand ? [] : [loop.prompt || AUTONOMOUS]),
    ...(/\bloop\.md\b/.test(loop.prompt) ? [loopFile(ctx)] : []),
  ];
  const message = {
    customType: "loop-prompt",
    content: parts.join("\n\n"),
    display: true,
    details: {
      startedBy: loop.callId ?? loop.id,
      label: loopLabel(loop, ctx.ui.inWords),
      ...(loop.words !== null && { userWords: loop.words }),
    },
  };
  // For a command this message only announces the run, and the command follows below. Any other
  // prompt is inside this message, which must then trigger the turn itself.
  api.sendMessage(message, { deliverAs: "followUp", triggerTurn: !isCommand });
  if (!isCommand) return;
  // Not awaited, so a failure arrives after `startLoop` has returned and is shown to the user as a
  // notice.
  api
    // The message before it has told that these are the user's words.
    .sendUserMessage(loop.prompt, { words: "", streamingBehavior: "followUp" })
    .catch((error) => ctx.ui.notify([{ key: "notice.loopFailed" }, ...sentencesOf(error)], "error"));
}
