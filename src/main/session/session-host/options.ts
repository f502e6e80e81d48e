// What the host is given, and what the parts of one hosted session know of each other.
import type { ModelRuntime } from "@tolvan-ai/ai";
import type { AgentSession, ContextFile, ExtensionDescriptor, ToolDefinition } from "@tolvan-ai/cli";
import type { CanvasBoard, Design, DesignTheme } from "../../../shared/design";
import type { Decision, RunEnd, SessionEvent, SessionSnapshot, WrittenMessage } from "../../../shared/session";
import type { Translate } from "../../../shared/strings";
import type { NoticeLevel } from "../../../shared/transcript";
import type { BrowserService, BrowserSessionContext } from "../../browser/browser-service";
import type { TranscriptMapper } from "../../conversation/transcript";
import type { DesignFolder } from "../../design/design-folder";
import type { FileService, FileServiceOptions } from "../../files/file-service";
import type { KeptComment } from "../../frame/draft-store";
import type { GitService } from "../../git/git-service";
import type { TerminalSpawner } from "../../terminal/terminal-service";

export interface SessionHostOptions {
  readonly t: Translate;
  /** Something changed that the session list or the tray shows. */
  onChange(): void;
  onMoved?(from: string, to: string): void;
  onPanelChange?(id: string): void;
  /** The session is no longer open; its disposal is yet to come. */
  onClosed?(id: string): void;
  /** A run ended while no window followed the session, apart from that of its panel. */
  onUnseenRun(id: string): void;
  /** The page that shows the session's panel in a window of its own. */
  panelPage?(id: string): number | undefined;
  onDecision(id: string, decision: Decision): void;
  /** How long questions wait before they take the recommended options; null for ever. */
  questionSeconds?(): number | null;
  /** All that waits in the queue now, as one message; empty for nothing. `atOnce`: it must be on disk now. */
  readonly onUnsent?: ((id: string, unsent: WrittenMessage, atOnce: boolean) => void) | undefined;
  /** What waited in the queue, as one message for the session's message box. */
  onGivenBack?(id: string, message: WrittenMessage): void;
  /** The comments that are not sent yet, and the message that they would make. */
  onUnsentComments?(id: string, comments: KeptComment[], text: string): void;
  onRunEnd?(id: string, end: RunEnd): void;
  /** Whether a folder may load its project's own resources. */
  trusted(folder: string): boolean;
  readonly files: Pick<FileServiceOptions, "treeStatus" | "search">;
  /** In place of the runtime's built-in extensions. */
  readonly extensionFactories?: readonly ExtensionDescriptor[] | undefined;
  readonly registerProviders?: ((modelRuntime: ModelRuntime) => void) | undefined;
  readonly terminalEnv?: Readonly<Record<string, string>> | undefined;
  /** The command line that signs in to GitHub's command-line tool. */
  readonly ghSignIn?: string | undefined;
  readonly spawnPty?: TerminalSpawner | undefined;
  /** An artboard as a PNG in base64. */
  screenshotDesign?(token: string, design: Design, board: CanvasBoard, theme: DesignTheme): Promise<string>;
  designResource?(path: string): Promise<string>;
  /** Without it no session has a browser. */
  createBrowser?(context: BrowserSessionContext): BrowserService;
  /** Nothing for a workspace on this computer. */
  remote?(workspaceId: string): RemoteTarget | undefined;
}

/** The files of a session's folder, wherever that lies. */
export type FolderFiles = Pick<FileService, keyof FileService>;

/** A folder on another machine, with everything by which a session works there. The runtime gets an empty local one. */
export interface RemoteTarget {
  /** The server's display name. */
  readonly name: string;
  readonly folder: string;
  /** Where the session files of this machine are kept on this computer. */
  readonly sessionDir: string;
  /** Replace the built-in tools of the same names. */
  readonly tools: readonly ToolDefinition[];
  /** Shows the model `folder` as its working folder. */
  readonly extension: ExtensionDescriptor;
  readonly files: FolderFiles;
  readonly designFolder: DesignFolder;
  readonly git: GitService;
  readonly spawn: TerminalSpawner;
  isConnected(): boolean;
  loginShell(): Promise<string>;
  /** The instruction files of the folder and those above it, the outermost first. */
  contextFiles(): Promise<ContextFile[]>;
}

/** A hosted session as its parts see it. Nothing here may be kept: the runtime can put another session in place. */
export interface SessionHub {
  readonly id: string;
  readonly workspaceId: string;
  readonly options: SessionHostOptions;
  readonly remote: RemoteTarget | null;
  readonly agent: AgentSession;
  /** The folder that the user knows: for a remote session the one on its machine. */
  readonly folder: string;
  readonly mapper: TranscriptMapper;
  readonly snapshot: SessionSnapshot;
  /** Whether Full access is allowed. */
  trusted(): boolean;
  publish(...events: SessionEvent[]): void;
  notice(level: NoticeLevel, text: string): void;
}
