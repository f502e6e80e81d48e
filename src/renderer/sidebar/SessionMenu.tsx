/*
 * Builds the menu for one session from its current flags, so that each toggle offers the opposite
 * of what holds now. An entry either calls a shared action or sends a request, and all of them are
 * made by `item`, which sends rejected promises to `actions.report`.
 */
import type { RequestParams } from "../../shared/ipc";
import type { StringKey } from "../../shared/strings";
import type { SessionSummary } from "../../shared/workspaces";
import { useActions } from "../actions";
import { useT } from "../i18n";
import { isMac } from "../keys";
import { request } from "../request";
import { useWorkspaces } from "../streams";
import { Menu, type MenuEntry, type MenuItemEntry, type PopoverAnchor } from "../ui";

interface SessionMenuProps {
  readonly session: SessionSummary;
  readonly anchor: PopoverAnchor;
  readonly lastReply: string | null;
  readonly onClose: () => void;
}

export function SessionMenu({ session, anchor, lastReply, onClose }: SessionMenuProps) {
  const t = useT();
  const actions = useActions();
  // Stays undefined until the workspaces have arrived, or if this one is not among them. That
  // counts as not remote, so the entry for opening the folder is then shown.
  const remote = useWorkspaces()?.workspaces.find(({ id }) => id === session.workspaceId)?.remote;
  const { id: sessionId, pinned, pinnedInWorkspace, unread } = session;
  const archived = session.archivedAt !== null;

  // `Promise.resolve` lets `run` return a plain value or a promise, so synchronous actions and
  // requests share one path for reporting a rejection.
  function item(label: StringKey, run: () => unknown): MenuItemEntry {
    return { kind: "item", label: t(label), onSelect: () => void Promise.resolve(run()).catch(actions.report) };
  }

  // Sends just the flag that changes, leaving the session's other flags out of the request.
  function flag(label: StringKey, flags: RequestParams<"session.flags">["flags"]): MenuItemEntry {
    return item(label, () => request("session.flags", { sessionId, flags }));
  }

  // The session is opened first, and compacting is asked for only if the outcome is "opened". The
  // view moves to the session whatever the outcome; if the first request rejects, neither step
  // follows and `item` reports the error.
  async function compact(): Promise<void> {
    const outcome = await request("session.open", { sessionId });
    actions.openSession(sessionId);
    if (outcome.kind === "opened") await request("session.compact", { sessionId, instructions: null });
  }

  // Entries that depend on a condition are spread from an array of one or none, which keeps their
  // place in the order. Copying the reply needs a non-empty `lastReply`, and opening the folder
  // needs a workspace that is not remote.
  const entries: MenuEntry[] = [
    { ...item("menu.session.rename", () => actions.rename(session)), hint: "F2" },
    flag(pinned ? "menu.session.unpin" : "menu.session.pin", { pinned: !pinned }),
    flag(pinnedInWorkspace ? "menu.session.unpinInWorkspace" : "menu.session.pinInWorkspace", {
      pinnedInWorkspace: !pinnedInWorkspace,
    }),
    flag(unread ? "menu.session.markRead" : "menu.session.markUnread", { unread: !unread }),
    { kind: "separator" },
    item("menu.session.info", () => actions.sessionInfo(sessionId)),
    {
      ...item("menu.session.tree", () => actions.openTree(sessionId)),
      hint: t(isMac() ? "menu.session.treeKeyMac" : "menu.session.treeKey"),
    },
    item("menu.session.clone", async () =>
      actions.openSession((await request("session.clone", { sessionId })).sessionId),
    ),
    item("menu.session.fork", () => actions.forkFrom(session)),
    item("menu.session.compact", compact),
    ...(lastReply ? [item("menu.session.copyReply", () => request("app.copy", { text: lastReply }))] : []),
    item("menu.session.export", () => actions.exportSession(session)),
    ...(remote ? [] : [item("menu.session.openFolder", () => request("session.openFolder", { sessionId }))]),
    { kind: "separator" },
    flag(archived ? "menu.session.restore" : "menu.session.archive", { archived: !archived }),
    { ...item("menu.session.delete", () => actions.deleteSession(session)), danger: true },
  ];
  return <Menu anchor={anchor} label={t("menu.session")} entries={entries} onClose={onClose} />;
}
