// The open sessions, the list of all sessions, and the panel windows that follow them.
import { EventEmitter } from "node:events";
import { builtInExtensions, createMcpExtension, type ExtensionDescriptor } from "@tolvan-ai/cli";
import type { AppWindow } from "desktop-shell";
import type { Decision, RunEnd, WrittenMessage } from "../../../shared/session";
import type { FileIndex } from "../../files/file-index";
import type { KeptComment } from "../../frame/draft-store";
import type { GitService } from "../../git/git-service";
import { SessionCatalog } from "../../projects/session-catalog";
import { type RemoteFolders, SessionDirectory } from "../../projects/sessions";
import { ensureDefaultWorkspace } from "../../projects/workspaces";
import { SessionHost, type SessionHostOptions } from "../../session/session-host";
import type { Frame } from "../frame";

/** What the open sessions tell the services that are wired after them. */
interface SessionEvents {
  /** Something that the session list or the tray shows. */
  changed: [];
  /**
   * An open session goes on under another id. `from` stays behind as a stored session, and
   * whatever is keyed by id has to change over to `to`.
   */
  moved: [from: string, to: string];
  closed: [sessionId: string];
  decision: [sessionId: string, decision: Decision];
  "run-end": [sessionId: string, end: RunEnd];
  "unseen-run": [sessionId: string];
  unsent: [sessionId: string, message: WrittenMessage, atOnce: boolean];
  "given-back": [sessionId: string, message: WrittenMessage];
  "unsent-comments": [sessionId: string, comments: KeptComment[], text: string];
}

export type Sessions = ReturnType<typeof wireSessions>;

/**
 * The picked options go on to `SessionHost` through the `...hostOptions` rest; the four that
 * `wireSessions` names in its parameters are held back for its own use.
 */
interface SessionLinks
  extends Pick<
    SessionHostOptions,
    "trusted" | "registerProviders" | "createBrowser" | "remote" | "screenshotDesign" | "designResource"
  > {
  /** Follow the built-in ones. */
  readonly extensionFactories: readonly ExtensionDescriptor[];
  readonly git: GitService;
  readonly fileIndex: FileIndex;
  readonly remoteFolders: RemoteFolders;
  readonly vouchedFor: (folder: string) => boolean;
}

export function wireSessions(
  { store, system, windows, t }: Frame,
  { git, fileIndex, remoteFolders, vouchedFor, ...hostOptions }: SessionLinks,
) {
  // The folder is handed over as a function, so it is read only if and when
  // `ensureDefaultWorkspace` asks.
  ensureDefaultWorkspace(store, () => system.defaultFolder);

  // Listeners run synchronously in the order in which they were added. Those added below therefore
  // run before the ones that later services add to the returned emitter.
  const events = new EventEmitter<SessionEvents>();
  const host = new SessionHost({
    ...hostOptions,
    t,
    extensionFactories: [
      ...builtInExtensions.map((extension) => withLinkOpener(extension, system.openIfWeb)),
      ...hostOptions.extensionFactories,
    ],
    files: {
      treeStatus: (folder) => git.treeStatus(folder),
      search: (folder, query, limit) => fileIndex.search(folder, query, limit),
    },
    // Read anew at each call. "60" gives 60, while zero or a text that is no number gives null.
    questionSeconds: () => Number(store.settings.questionTimeout) || null,
    onChange: () => events.emit("changed"),
    onMoved: (from, to) => events.emit("moved", from, to),
    onPanelChange: followPanel,
    onClosed: (id) => events.emit("closed", id),
    onDecision: (id, decision) => events.emit("decision", id, decision),
    onRunEnd: (id, end) => events.emit("run-end", id, end),
    onUnseenRun: (id) => events.emit("unseen-run", id),
    // Undefined while the session has no panel window; looked up at each call, as the window comes
    // and goes.
    panelPage: (id) => windows.panelWindow(id)?.page.id,
    onUnsentComments: (id, comments, text) => events.emit("unsent-comments", id, comments, text),
    onGivenBack: (id, message) => events.emit("given-back", id, message),
    onUnsent: (id, unsent, atOnce) => events.emit("unsent", id, unsent, atOnce),
  });

  const directory = new SessionDirectory({
    store,
    host,
    catalog: new SessionCatalog(),
    files: fileIndex,
    remote: remoteFolders,
    vouchedFor,
    trash: system.trash,
    t,
  });

  events.on("changed", () => directory.stream.publishOpen());
  events.on("closed", (id) => windows.panelWindow(id)?.close());
  events.on("unseen-run", (id) => directory.markUnread(id));
  // `followPanel` finds the window by the new id, so `sessionMoved` must come first. Otherwise a
  // window could stay open for a session whose panel is not popped out.
  events.on("moved", (from, to) => {
    windows.sessionMoved(from, to);
    followPanel(to);
    // The session that was left is a stored one now.
    void directory.refresh();
  });

  // Asking twice for the same session only focuses the window that is there.
  function popOut(sessionId: string, from: AppWindow): void {
    const open = windows.panelWindow(sessionId);
    if (open) {
      open.focus();
      return;
    }
    // The panel is marked before its window opens, because `followPanel` closes a window whose
    // panel is not popped out. When the panel stays in, this throws and no window opens.
    if (!host.session(sessionId).panel.setPoppedOut(true).poppedOut)
      throw new Error("The panel has no tab to pop out.");
    // Uses the id it is given, not `sessionId`, since the session may have moved by then. It may
    // also be gone, in which case there is nothing to reset.
    windows.openPanelWindow(sessionId, from, (id) => host.find(id)?.panel.setPoppedOut(false));
  }

  // Closes the window when the panel went back in, and also when the host no longer finds the
  // session: the missing state counts as not popped out.
  function followPanel(sessionId: string): void {
    const window = windows.panelWindow(sessionId);
    if (window && !host.find(sessionId)?.panel.state.poppedOut) window.close();
  }

  return { host, directory, events, popOut };
}

/** Signing in to an MCP server opens a page in the user's browser. */
function withLinkOpener(extension: ExtensionDescriptor, openUrl: (address: string) => void): ExtensionDescriptor {
  // A bare function has a `name` as well, but no `factory` to replace, so it is passed on before
  // the name is compared.
  if (typeof extension === "function" || extension.name !== "mcp") return extension;
  // A copy, so the shared entry in `builtInExtensions` keeps its own factory.
  return { ...extension, factory: createMcpExtension({ openUrl }) };
}
