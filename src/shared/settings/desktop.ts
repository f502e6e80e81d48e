// The app's own preferences: what each may be.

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
