// The open sessions, the list of all sessions, and the panel windows that follow them.
import { builtInExtensions, createMcpExtension, type ExtensionDescriptor } from "@tolvan-ai/cli";
import type { PanelState } from "../../../shared/panes";
import type { RunEnd } from "../../../shared/session";
import type { StringKey } from "../../../shared/strings";
import type { FileIndex } from "../../files/file-index";
import type { GitService } from "../../git/git-service";
import { SessionCatalog } from "../../projects/session-catalog";
import { SessionDirectory } from "../../projects/sessions";
import { ensureDefaultWorkspace } from "../../projects/workspaces";
import { SessionHost, type SessionHostOptions } from "../../session/session-host";
import type { Frame } from "../frame";

const RUN_END_TITLES: Readonly<Record<RunEnd, StringKey>> = {
  done: "notify.finished",
  failed: "notify.failed",
  "goal-complete": "notify.goalComplete",
  "goal-stopped": "notify.goalStopped",
};

interface SessionLinks extends Pick<SessionHostOptions, "registerProviders" | "onUnsent"> {
  readonly git: GitService;
  readonly fileIndex: FileIndex;
  trusted(folder: string): boolean;
  onChange(): void;
  notify(sessionId: string, titleKey: StringKey): void;
}

export function wireSessions(
  { store, system, windows, t }: Frame,
  { git, fileIndex, trusted, registerProviders, onChange, onUnsent, notify }: SessionLinks,
) {
  ensureDefaultWorkspace(store, () => system.defaultFolder);

  const host: SessionHost = new SessionHost({
    t,
    trusted,
    registerProviders,
    onUnsent,
    extensionFactories: builtInExtensions.map((extension) => withLinkOpener(extension, system.openIfWeb)),
    files: {
      treeStatus: (folder) => git.treeStatus(folder),
      search: (folder, query, limit) => fileIndex.search(folder, query, limit),
    },
    onChange() {
      directory.stream.publishOpen();
      onChange();
    },
    onMoved(from, to) {
      windows.sessionMoved(from, to);
      // The session that was left is a stored one now.
      directory.refreshInBackground();
    },
    onUnseenRun: (id) => directory.markUnread(id),
    onDecision: (id, decision) => notify(id, decision.kind === "questions" ? "notify.question" : "notify.approval"),
    onRunEnd: (id, end) => notify(id, RUN_END_TITLES[end]),
  });

  const directory: SessionDirectory = new SessionDirectory({
    store,
    host,
    catalog: new SessionCatalog(),
    files: fileIndex,
    trash: system.trash,
    defaultName: () => t("workspace.default"),
  });

  function popOut(sessionId: string): void {
    const open = windows.panelWindow(sessionId);
    if (open) {
      open.focus();
      return;
    }
    if (!host.session(sessionId).panel.setPoppedOut(true).poppedOut)
      throw new Error("The panel has no tab to pop out.");
    windows.openPanelWindow(sessionId, (id) => host.find(id)?.panel.setPoppedOut(false));
  }

  function followPanel(sessionId: string, panel: PanelState): void {
    if (!panel.poppedOut) windows.panelWindow(sessionId)?.close();
  }

  return { host, directory, popOut, followPanel };
}

/** Signing in to an MCP server opens a page in the user's browser. */
function withLinkOpener(extension: ExtensionDescriptor, openUrl: (address: string) => void): ExtensionDescriptor {
  if (typeof extension === "function" || extension.name !== "mcp") return extension;
  return { ...extension, factory: createMcpExtension({ openUrl }) };
}
