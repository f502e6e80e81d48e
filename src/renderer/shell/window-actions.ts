// How the window's actions are carried out: requests, then a view or an overlay.
import { paletteSession } from "../../shared/files";
import type { RequestParams } from "../../shared/ipc";
import type { Translate } from "../../shared/strings";
import type { WorkspacesSnapshot } from "../../shared/workspaces";
import type { WindowActions } from "../actions";
import type { ShellView } from "../history";
import { requestPane } from "../pane-keyboard";
import { request } from "../request";
import type { Report } from "../ui";
import type { ShellOverlay } from "./overlay";

export interface ShellControls {
  readonly navigate: (view: ShellView) => void;
  readonly setOverlay: (overlay: ShellOverlay) => void;
  readonly report: Report;
  /** What the window shows at the moment of asking. */
  readonly now: () => {
    readonly snapshot: WorkspacesSnapshot | null;
    readonly shown: string | null;
    readonly t: Translate;
  };
}

/**
 * Most actions only put up an overlay; those that change the view go through `createWays`. Its
 * `navigate` and `open` come from a single call because they share a counter: an action that used
 * `shell.navigate` directly would not outdate an opening still under way.
 */
export function createWindowActions(shell: ShellControls): WindowActions {
  const { setOverlay, report } = shell;
  // For actions whose caller gets no promise: a failure ends in the report. `startSession` does
  // without it, so its errors reach whoever awaits it.
  const attempt = (work: Promise<unknown>) => void work.catch(report);
  const { navigate, open } = createWays(shell);
  return {
    navigate,
    report,
    openSession: (sessionId) => attempt(open(sessionId)),
    // `open` has shown the session by the time the tree follows. When it was overtaken or the
    // folder is gone, it gives false and the tree stays away.
    openTree: (sessionId) => attempt(open(sessionId).then((opened) => opened && navigate({ kind: "tree", sessionId }))),
    openFile: (workspaceId, path) => attempt(openFile(shell, open, workspaceId, path)),
    openFiles: (workspaceId) => attempt(openFiles(shell, open, workspaceId)),
    async startSession(workspace, location, model, approval, message, check) {
      // Has to come before the creation, since the answer settles what the session may load from
      // the folder. A remote workspace is not asked about.
      if (!workspace.remote) await askForTrust(shell, workspace.folder);
      const { sessionId } = await request("session.create", { workspaceId: workspace.id, location, model, approval });
      // A failed check takes the new session away again and passes its error on, so the prompt is
      // never sent. Without a `check`, the whole chain is skipped, `catch` included.
      await check?.(sessionId).catch(async (error: unknown) => {
        await request("session.delete", { sessionId });
        throw error;
      });
      // The id is spread last, so it holds over one that `message` might carry.
      await request("session.prompt", { ...message, sessionId });
      return sessionId;
    },
    sessionMenu: (session, anchor, lastReply) => setOverlay({ kind: "session-menu", session, anchor, lastReply }),
    rename: (session) => setOverlay({ kind: "rename", session }),
    forkFrom: (session) => setOverlay({ kind: "fork", session }),
    exportSession: (session) => setOverlay({ kind: "export", session }),
    deleteSession: (session) => setOverlay({ kind: "delete", session }),
    sessionInfo: (sessionId) => setOverlay({ kind: "info", sessionId }),
    importSession: () =>
      attempt(request("session.importPick", {}).then((preview) => preview && setOverlay({ kind: "import", preview }))),
    workspaceMenu: (workspace, anchor) => setOverlay({ kind: "workspace-menu", workspace, anchor }),
    newWorkspace: () =>
      attempt(
        request("workspace.pickFolder", {}).then(
          (folder) => folder && setOverlay({ kind: "workspace", folder, workspace: null }),
        ),
      ),
    openRemoteFolder: (machineId) => setOverlay({ kind: "remote-folder", machineId }),
    search: () => setOverlay({ kind: "search" }),
    modelMenu: (anchor, target) => setOverlay({ kind: "model-menu", anchor, target }),
    signIn: (start) => setOverlay({ kind: "sign-in", start: start ?? null }),
    modelThinking: () => setOverlay({ kind: "model-thinking" }),
  };
}

/** Whether the session shows now. One whose folder is gone asks where to run instead. */
type Open = (sessionId: string) => Promise<boolean>;

/** The way that was asked for last holds: a long session that opens late does not replace what was chosen meanwhile. */
function createWays(shell: ShellControls): { navigate: ShellControls["navigate"]; open: Open } {
  let latest = 0;
  return {
    navigate(view) {
      // Counts although the view changes at once, so that an opening begun earlier finds itself
      // outdated.
      latest++;
      shell.navigate(view);
    },
    async open(sessionId) {
      // Taken before the request is sent. If A is opened as 1 and then B as 2, A's answer finds
      // `latest` at 2 and gives false, whichever comes back first.
      const own = ++latest;
      const outcome = await request("session.open", { sessionId });
      if (own !== latest) return false;
      if (outcome.kind === "opened") {
        // Goes straight to the shell without counting, as this opening already holds the latest
        // number.
        shell.navigate({ kind: "session", sessionId });
        return true;
      }
      // The snapshot is read after the wait, so it is the current one. A session that is no longer
      // listed gets no dialog.
      const session = shell.now().snapshot?.sessions.find(({ id }) => id === sessionId);
      if (session) shell.setOverlay({ kind: "missing", session, folder: outcome.folder });
      return false;
    },
  };
}

/** The session whose panel can show a workspace's files; without one they open in the system's file manager. */
function sessionForFiles(shell: ShellControls, workspaceId: string, shown: string | null): string | null {
  return paletteSession(shell.now().snapshot?.sessions ?? [], workspaceId, shown);
}

async function openFile(shell: ShellControls, open: Open, workspaceId: string, path: string): Promise<void> {
  const sessionId = sessionForFiles(shell, workspaceId, shell.now().shown);
  // No session can show the file, so it is revealed instead. Otherwise the pane is asked for only
  // once the session shows.
  if (sessionId === null) await request("file.reveal", { workspaceId, path });
  else if (await open(sessionId)) await requestPane("files.open", { sessionId, path, lines: null });
}

async function openFiles(shell: ShellControls, open: Open, workspaceId: string): Promise<void> {
  const sessionId = sessionForFiles(shell, workspaceId, null);
  const { snapshot, t } = shell.now();
  const remote = snapshot?.workspaces.find(({ id }) => id === workspaceId)?.remote;
  // Comes before the reveal, which is thus only requested for a workspace that is not remote. The
  // error reaches the user through `attempt`.
  if (sessionId === null && remote) throw new Error(t("remote.filesNeedSession"));
  if (sessionId === null) await request("workspace.reveal", { workspaceId });
  else if (await open(sessionId)) await requestPane("panel.open", { sessionId, pane: "files" });
}

/** The session starts whatever the user chooses; the choice decides what it loads from the folder. */
async function askForTrust(shell: ShellControls, folder: string): Promise<void> {
  const prompt = await request("trust.check", { folder });
  if (!prompt) return;
  // Waits until the dialog calls `onAnswer`. `useShellOverlay` also answers, with "deny-session",
  // when the overlay is replaced or closed, so the wait ends then too; a promise ignores later
  // answers.
  const choice = await new Promise<RequestParams<"trust.decide">["choice"]>((onAnswer) =>
    shell.setOverlay({ kind: "trust", prompt, onAnswer }),
  );
  // A choice that cannot be recorded is reported and the start goes on, whereas a failing
  // "trust.check" above ends it.
  await request("trust.decide", { folder, choice }).catch(shell.report);
}
