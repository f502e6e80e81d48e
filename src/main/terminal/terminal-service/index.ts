// A session's terminal tabs: shells, and the output of commands that run in the background.
export { spawnPty, type TerminalProcess, type TerminalSpawner } from "./pty";
export type { TerminalRunEnd, TerminalRunResult } from "./run";
export { TerminalService, type TerminalServiceOptions } from "./service";
