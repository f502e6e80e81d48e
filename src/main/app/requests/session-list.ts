// The requests that act on whole sessions.
import type { AppWindow } from "desktop-shell";
import type { RequestHandlers } from "../../frame/requests";
import { previewImport } from "../../projects/sessions";
import { fileName } from "../system";
import type { Services } from "../wiring";

/**
 * Creates, opens, moves, copies, deletes, exports and imports sessions, mostly by handing the
 * request to the session directory. Import takes two requests: the first lets the user pick a file
 * and returns a preview, the second imports that same file. The picked path is remembered per
 * window between the two, so they must come from the same window and in that order.
 */
export function sessionListHandlers(services: Services) {
  const { system, windows, t } = services;
  const { directory, host } = services.sessions;
  /** A page may import only the file that the user picked in its window. */
  const pickedImports = new WeakMap<AppWindow, string>();

  return {
    "session.create": async ({ workspaceId, location, model, approval }) => ({
      sessionId: await directory.create(workspaceId, location, model, approval),
    }),
    "session.open": ({ sessionId }) => directory.open(sessionId),
    "session.relocate": async ({ sessionId, workspaceId, how }) => ({
      sessionId: await directory.relocate(sessionId, workspaceId, how),
    }),
    "session.rename": ({ sessionId, name }) => directory.rename(sessionId, name),
    "session.flags": ({ sessionId, flags }) => directory.setFlags(sessionId, flags),
    "session.clone": async ({ sessionId }) => ({ sessionId: await directory.clone(sessionId) }),
    "session.forkPoints": ({ sessionId }) => directory.forkPoints(sessionId),
    "session.fork": ({ sessionId, entryId, position }) => directory.fork(sessionId, entryId, position),
    "session.programs": async ({ sessionId }) => (await host.find(sessionId)?.programs()) ?? [],
    "session.delete": async ({ sessionId }) => {
      // The draft is forgotten and the panel window closed only after the deletion succeeded. If
      // it fails, both stay as they were.
      await directory.delete(sessionId);
      services.recovery.drafts.forget(sessionId);
      windows.panelWindow(sessionId)?.close();
    },
    "session.export": async ({ sessionId, format }, window) => {
      // The title only serves to suggest a file name. If the snapshot has no such session, its id
      // is used instead.
      const title = directory.snapshot().sessions.find(({ id }) => id === sessionId)?.title;
      const file = await system.dialogs.saveFile(window, `${fileName(title ?? sessionId)}.${format}`);
      // Null means that the user cancelled, and nothing has been exported.
      if (file === null) return null;
      await directory.export(sessionId, format, file);
      return { file };
    },
    "session.importPick": async (_, window) => {
      const file = await system.dialogs.openSessionFile(window, t("exported.session"));
      // Cancelling leaves an earlier pick of this window in place.
      if (file === null) return null;
      // A window has one pick at a time, so a new one replaces the last. The weak map does not
      // keep a window alive for it.
      pickedImports.set(window, file);
      return previewImport(file);
    },
    "session.import": async ({ file, workspaceId }, window) => {
      // If nothing was picked in this window, the lookup gives undefined, which does not equal a
      // path either.
      if (pickedImports.get(window) !== file) throw new Error("Pick the session file to import first.");
      // The pick is used up before the import starts. One pick allows one import, and after a
      // failure the file has to be picked again.
      pickedImports.delete(window);
      const sessionId = await directory.importFile(file, workspaceId);
      // The directory is refreshed before the new id is returned, so the caller does not get an id
      // ahead of the refresh.
      await directory.refresh();
      return { sessionId };
    },
    "session.details": ({ sessionId }) => directory.details(sessionId),
    "session.openFolder": ({ sessionId }) => {
      // The result is not used, so this call can hold the request back only by throwing. It has to
      // come before the folder is opened.
      services.places.localOnly(services.places.sessionWorkspace(sessionId));
      return system.openPath(directory.cwd(sessionId));
    },
    "session.tree": ({ sessionId }) => host.session(sessionId).tree(),
    "session.copyEntry": ({ sessionId, entryId }) => system.copy(host.session(sessionId).entryText(entryId)),
    "search.query": ({ text, workspaceId }) => directory.search(text, workspaceId),
  } satisfies RequestHandlers;
}
