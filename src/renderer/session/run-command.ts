// What the desktop's own slash commands do. They never reach the agent.
import { findLastItem, type ItemList } from "../../shared/session";
import { unreachable } from "../../shared/unreachable";
import type { SessionSummary } from "../../shared/workspaces";
import type { WindowActions } from "../actions";
import type { DesktopCommandName } from "../composer/commands";
import { restoreDraft } from "../composer/drafts";
import { request } from "../request";

export function lastReply(items: ItemList): string | null {
  const item = findLastItem(items, ({ kind }) => kind === "text");
  return item?.kind === "text" ? item.text : null;
}

interface CommandPlace {
  readonly summary: SessionSummary;
  readonly actions: WindowActions;
  readonly readReply: () => string | null;
}

export async function runCommand(
  { name, args }: { readonly name: DesktopCommandName; readonly args: string },
  { summary, actions, readReply }: CommandPlace,
): Promise<unknown> {
  const sessionId = summary.id;
  switch (name) {
    case "compact":
      return request("session.compact", { sessionId, instructions: args || null });
    case "fork":
      return actions.forkFrom(summary);
    case "clone":
      return actions.openSession((await request("session.clone", { sessionId })).sessionId);
    case "copy": {
      const text = readReply();
      return text !== null && request("app.copy", { text });
    }
    case "name":
      return args ? request("session.rename", { sessionId, name: args }) : actions.rename(summary);
    case "export":
      return actions.exportSession(summary);
    case "session":
      return actions.sessionInfo(sessionId);
    case "new":
      // Whoever writes more than the name means it for the new session.
      restoreDraft(null, { text: args, attachments: [] });
      return actions.navigate({ kind: "home", workspaceId: summary.workspaceId });
    default:
      return unreachable(name);
  }
}
