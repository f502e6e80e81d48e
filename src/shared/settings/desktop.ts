// The app's own preferences, as every window reads them from the settings stream.
import type { Language } from "../strings";
import type { MERMAID_MODES } from "./agent";

export const LANGUAGE_SETTINGS = ["system", "zh-CN", "en"] as const;
export const TRANSCRIPT_DETAILS = ["normal", "thinking", "verbose"] as const;
export const CLOSE_ACTIONS = ["tray", "quit"] as const;
export const APPEARANCES = ["system", "light", "dark"] as const;
export const ACCENTS = ["violet", "cyan", "pink", "blue"] as const;
export const UI_FONTS = ["inter", "system"] as const;
export const CODE_FONTS = ["jetbrains", "cascadia", "sf"] as const;
export const SEND_WHILE_RUNNING = ["steer", "follow-up"] as const;
export const ENTER_KEYS = ["enter", "mod-enter"] as const;
export const QUESTION_TIMEOUTS = ["off", "30", "60", "300"] as const;

export type LanguageSetting = (typeof LANGUAGE_SETTINGS)[number];
export type TranscriptDetail = (typeof TRANSCRIPT_DETAILS)[number];

export interface DataFolder {
  readonly agent: string;
  /** The chosen folder in use; null while the data lies in the default folders. */
  readonly folder: string | null;
  /** The folder that the next start moves to. */
  readonly pending: string | null;
}

export interface DevtoolsDock {
  readonly side: "right" | "bottom";
  readonly width: number | null;
  readonly height: number | null;
}

export interface DesktopSettings {
  readonly dataFolder: DataFolder;
  readonly autoUpdate: boolean;
  /** Null where the app is not installed. */
  readonly startAtLogin: boolean | null;
  readonly transcriptDetail: TranscriptDetail;
  readonly panelWidth: number | null;
  readonly devtoolsDock: DevtoolsDock;
  readonly language: Language;
  readonly languageSetting: LanguageSetting;
  readonly notifications: boolean;
  readonly closeLastWindow: (typeof CLOSE_ACTIONS)[number];
  readonly appearance: (typeof APPEARANCES)[number];
  readonly accent: (typeof ACCENTS)[number];
  readonly uiFont: (typeof UI_FONTS)[number];
  readonly codeFont: (typeof CODE_FONTS)[number];
  readonly sendWhileRunning: (typeof SEND_WHILE_RUNNING)[number];
  readonly enterKey: (typeof ENTER_KEYS)[number];
  readonly questionTimeout: (typeof QUESTION_TIMEOUTS)[number];
  /** A command line; empty chooses an editor automatically. */
  readonly editor: string;
  readonly density: "compact" | "comfortable";
  /** When a diagram in a reply is drawn. */
  readonly mermaid: (typeof MERMAID_MODES)[number];
}
