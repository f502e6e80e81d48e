// The requests of the files pane, of completing a path, and of opening a file outside the application.
import { existsSync } from "node:fs";
import { UserError } from "@tolvan-ai/base";
import { detectEditors, editorLaunch, startEditor } from "../../files/editor";
import { opensInDefaultApp, resolveInside } from "../../files/file-service";
import type { RequestHandlers } from "../../frame/requests";
import { requireWorkspace } from "../../projects/workspaces";
import type { Services } from "../wiring";

/**
 * Serves the files pane, path completion and the editor. A handler finds the session's folder or
 * file service by id, resolves the page's path there, and only then gives the full path to the
 * system or an editor. Completion goes past the file service to the shared index, because it also
 * works for a workspace without a session. An editor that needs a terminal gets a tab in the
 * session's panel, and any other is started as a program of its own.
 */
const COMPLETION_LIMIT = 12;

export function filesHandlers(services: Services) {
  const { store, system, fileIndex } = services;
  const { localOnly, sessionWorkspace } = services.places;
  const { host, directory } = services.sessions;
  const files = (sessionId: string) => host.session(sessionId).files.service;

  // Revealing or opening a file happens on this computer, so a remote session is turned down
  // before its files are touched. Copying a path uses plain `files`, as a remote path can be
  // copied too.
  function localFiles(sessionId: string) {
    localOnly(sessionWorkspace(sessionId));
    return files(sessionId);
  }

  /** For the requests that would else tell of the loss of the whole folder in the system's words. */
  function presentFiles(sessionId: string) {
    const { folder, remote } = host.session(sessionId);
    // `existsSync` looks at this computer's disk and would call a remote session's folder gone.
    if (!remote && !existsSync(folder)) throw new UserError({ key: "recovery.folderGone", values: { folder } });
    return files(sessionId);
  }

  return {
    "files.list": ({ sessionId, path }) => presentFiles(sessionId).list(path),
    "files.read": ({ sessionId, path, head }) => files(sessionId).read(path, head),
    "files.search": ({ sessionId, query }) => files(sessionId).search(query),
    "files.write": ({ sessionId, path, text, base }) => presentFiles(sessionId).write(path, text, base),
    "files.copyPath": async ({ sessionId, path }) => system.copy((await files(sessionId).resolve(path)).full),
    "files.reveal": async ({ sessionId, path }) => system.reveal((await localFiles(sessionId).resolve(path)).full),
    "files.openDefault": async ({ sessionId, path }) => {
      const file = await localFiles(sessionId).file(path);
      // Checked on the resolved path and before `openPath`, so that a file of another type is not
      // handed to its default program.
      if (!opensInDefaultApp(file.full)) throw new Error(`${file.path} is not an image or a PDF.`);
      await system.openPath(file.full);
    },
    "files.complete": ({ scope, query }) => {
      const inSession = scope.kind === "session";
      const workspace = inSession ? sessionWorkspace(scope.sessionId) : requireWorkspace(store, scope.workspaceId);
      const lister = services.remote.fileLister(workspace);
      // A local session completes from its current folder, which may lie below the workspace's.
      // With a lister, or for a workspace, the workspace's own folder counts.
      const folder = inSession && !lister ? directory.cwd(scope.sessionId) : workspace.folder;
      return fileIndex.complete(folder, query, COMPLETION_LIMIT, lister);
    },
  } satisfies RequestHandlers;
}

export function editorHandlers(services: Services) {
  const { git } = services;
  const { command: editorCommand } = services.editor;
  const { localFolder } = services.places;
  const { host, directory } = services.sessions;
  return {
    "settings.editors": ({ chosen }) => ({
      candidates: detectEditors(process.platform, process.env),
      chosen,
      resolved: editorCommand(null, chosen),
    }),
    "files.editor": ({ sessionId }) => {
      const command = editorCommand(directory.cwd(sessionId));
      // "file" only fills the place of a path: nothing is started, just the kind of launch is
      // wanted.
      return { command, terminal: editorLaunch(command, "file", null).kind === "terminal" };
    },
    "files.openInEditor": async ({ sessionId, path, line, root }) => {
      const folder = localFolder(sessionId);
      // Paths from git count from the repository's root. For a session in /repo/app, "app/x.ts" is
      // /repo/app/x.ts; joined to the session's folder it would become /repo/app/app/x.ts.
      const base = root === "repository" ? await git.repository(folder) : folder;
      if (base === null) throw new UserError({ key: "failure.noRepository" });
      const { full } = await resolveInside(base, path);
      const launch = editorLaunch(editorCommand(folder), full, line);
      if (launch.kind === "terminal") host.session(sessionId).panel.openEditorTab(launch);
      else await startEditor(launch, folder);
    },
  } satisfies RequestHandlers;
}
