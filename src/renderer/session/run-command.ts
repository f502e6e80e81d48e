// What the desktop's own slash commands do. They never reach the agent.
import { findLastItem, type ItemList } from "../../shared/session";
import { unreachable } from "../../shared/unreachable";
import type { SessionSummary } from "../../shared/workspaces";
import type { WindowActions } from "../actions";
import type { DesktopCommandName } from "../composer/commands";
import { type DraftKey, restoreDraft } from "../composer/drafts";
import { request } from "../request";

/**
 * Null when the conversation holds no text item yet. The kind is tested a second time only to
 * narrow the type.
 */
export function lastReply(items: ItemList): string | null {
  const item = findLastItem(items, ({ kind }) => kind === "text");
  return item?.kind === "text" ? item.text : null;
}

interface CommandPlace {
  readonly summary: SessionSummary;
  readonly actions: WindowActions;
  /**
   * A function, so the reply is looked up when the copy command runs and not before.
   */
  readonly readReply: () => string | null;
}

/**
 * Each branch performs its command through a request or a window action. Those that take no words
 * first put any that were typed into a draft, so that they are not lost.
 */
export async function runCommand(
  { name, args }: { readonly name: DesktopCommandName; readonly args: string },
  { summary, actions, readReply }: CommandPlace,
): Promise<unknown> {
  const sessionId = summary.id;
  // What stands behind a command that takes no words is meant for the agent.
  const leaveWords = (key: DraftKey) => restoreDraft(key, { text: args, attachments: [] });
  switch (name) {
    case "compact":
      // Without words the instructions are null, not an empty string.
      return request("session.compact", { sessionId, instructions: args || null });
    case "name":
      // With a name the session is renamed directly; without one the window's rename action takes
      // over.
      return args ? request("session.rename", { sessionId, name: args }) : actions.rename(summary);
    case "clone": {
      const clone = await request("session.clone", { sessionId });
      // The words follow the user into the clone, so they are stored under its id before it is
      // opened.
      leaveWords(clone.sessionId);
      return actions.openSession(clone.sessionId);
    }
    case "new":
      // The words go under the null key, not under the session being left.
      leaveWords(null);
      return actions.navigate({ kind: "home", workspaceId: summary.workspaceId });
    case "copy": {
      const text = readReply();
      // Without a reply nothing is copied, yet the words still return to the box.
      if (text !== null) await request("app.copy", { text });
      return leaveWords(sessionId);
    }
    case "fork":
      leaveWords(sessionId);
      return actions.forkFrom(summary);
    case "export":
      leaveWords(sessionId);
      return actions.exportSession(summary);
    case "session":
      leaveWords(sessionId);
      return actions.sessionInfo(sessionId);
    default:
      return unreachable(name);
  }
}
