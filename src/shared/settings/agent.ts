// The settings that the desktop shares with the agent. Their schemas stand apart, since the page loads none.
import type { SHARED_SETTINGS } from "./schemas";
import type { ProjectRef } from "./trust";

export const QUEUE_MODES = ["one-at-a-time", "all"] as const;
export const DOUBLE_ESCAPE_ACTIONS = ["tree", "fork", "none"] as const;
export const MERMAID_MODES = ["off", "final", "streaming"] as const;
export const TRANSPORTS = ["auto", "sse", "websocket", "websocket-cached"] as const;

/** The others are shown, and changed by hand in the file. */
export const WRITABLE_SETTINGS = [
  "steeringMode",
  "doubleEscapeAction",
  "compaction",
  "imageResize",
  "blockImages",
  "mermaid",
  "cacheNotices",
  "transport",
  "retry",
  "idleTimeoutMs",
  "shellPath",
  "shellPrefix",
  "analytics",
  "installTelemetry",
  "outputPad",
] as const;

export type SharedKey = keyof typeof SHARED_SETTINGS;
export type SharedValueOf<Key extends SharedKey> = (typeof SHARED_SETTINGS)[Key]["static"];

/** Null where a file leaves the setting out or holds a value of the wrong shape. */
export interface SharedValue<Value> {
  readonly user: Value | null;
  readonly project: Value | null;
  /** What applies for the user, the runtime's default included; the project has no say in it. */
  readonly value: Value | null;
}

export interface SharedSettingsView {
  readonly settings: { readonly [Key in SharedKey]: SharedValue<SharedValueOf<Key>> };
  readonly userFile: string;
  readonly project: (ProjectRef & { readonly file: string }) | null;
  /** The editor that the agent's own terminal program would start. */
  readonly editor: string | null;
  readonly errors: readonly string[];
}
