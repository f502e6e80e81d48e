// The settings that the desktop shares with the agent. Their schemas stand apart, since the page loads none.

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
