// The requests about a session's side panel: its tabs, the files open in it, and the side task.
import { UserError } from "@tolvan-ai/base";
import { insideFolder } from "../../../shared/files";
import type { RequestParams } from "../../../shared/ipc";
import type { ComparisonTarget } from "../../../shared/session";
import type { RequestHandlers } from "../../frame/requests";
import type { Services } from "../wiring";

/**
 * Passes requests about a session's side panel to the panel, file and conversation objects of that
 * session. The session is looked up by id on every request, so no handler holds on to one between
 * calls. Opening a comparison takes more work: the source of the change is first resolved to a tab
 * path and a target, and only then does the tab open.
 */
export function panelHandlers(services: Services) {
  const { windows } = services;
  const { host } = services.sessions;
  const session = (id: string) => host.session(id);

  return {
    "panel.open": ({ sessionId, pane }) => session(sessionId).panel.openPane(pane),
    "panel.select": ({ sessionId, tab }) => session(sessionId).panel.selectTab(tab),
    "panel.seen": ({ sessionId, tab }) => session(sessionId).panel.seeTab(tab),
    "panel.close": ({ sessionId, tab }) => void session(sessionId).panel.closeTab(tab),
    "panel.toggle": ({ sessionId }) => void session(sessionId).panel.toggle(),
    "panel.passChanges": ({ sessionId, options }) => {
      // The panel may have no window of its own. The answer is then false, which tells the caller
      // that the changes were not passed on.
      const window = windows.panelWindow(sessionId);
      if (window) windows.bringForward(window, { kind: "changes", options });
      return window !== undefined;
    },

    "files.open": ({ sessionId, path, lines }) => {
      // A range may come in backwards: start 12 and end 5 become start 5 and end 12. Without a
      // range, `ordered` stays undefined.
      const ordered = lines && { start: Math.min(lines.start, lines.end), end: Math.max(lines.start, lines.end) };
      return session(sessionId).files.open(
        path,
        ordered,
        services.recovery.drafts.editedPaths(sessionId).includes(path),
      );
    },
    "files.openComparison": async (params) => {
      const { files } = session(params.sessionId);
      // `tabPath` names the tab, while the remaining fields form the target that is compared, so
      // the two are split here.
      const { tabPath, ...target } = await comparisonOf(services, params);
      await files.openComparison(tabPath, target, params.edit ? "file" : "comparison");
    },
    "files.comparisonMode": ({ sessionId, path, mode }) => session(sessionId).files.comparisonMode(path, mode),

    "side.send": ({ sessionId, text }) => session(sessionId).conversation.sideTask().send(text),
    "side.clear": ({ sessionId }) => session(sessionId).conversation.clearSideTask(),
  } satisfies RequestHandlers;
}

/**
 * Works out which file is compared and under which path its tab is shown. Git sources are resolved
 * through the session's repository, other sources through the change recorded for the session's
 * turns.
 */
async function comparisonOf(
  services: Services,
  { sessionId, path, source, fromFolder }: RequestParams<"files.openComparison">,
): Promise<ComparisonTarget & { tabPath: string }> {
  if (source.kind === "git") {
    const { git, cwd } = services.places.sessionGit(sessionId);
    // With `fromFolder` git first translates the path from the session's folder; otherwise the
    // path is used as it came.
    const compared = fromFolder ? await git.comparisonRepoPath(cwd, path) : path;
    const current = await git.comparisonPath(cwd, compared);
    // A null `current` still needs a tab path, so `docs/a.md` becomes `../docs/a.md`, and the
    // current file cannot be opened from the comparison.
    return { tabPath: current ?? `../${compared}`, path: compared, source, canOpenCurrent: current !== null };
  }
  const change = services.sessions.host.session(sessionId).turns.change(source, path);
  if (!change) throw new UserError({ key: "changes.historyUnavailable" });
  // The current file can be opened only when the path lies inside the folder and the change did
  // not delete it.
  return { tabPath: path, path, source, canOpenCurrent: insideFolder(path) && change.status !== "deleted" };
}
