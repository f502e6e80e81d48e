// The development servers that a project names in ".tolvan/launch.json".

export interface DevServerConfig {
  readonly name: string;
  readonly command: string;
  readonly port: number;
  /** The path of the server's page; begins with "/". */
  readonly path: string;
}

export type LaunchFileState =
  { readonly kind: "missing" } | { readonly kind: "loaded" } | { readonly kind: "invalid"; readonly error: string };

export type DevServerStatus =
  | { readonly kind: "stopped" | "starting" | "running" }
  /** The command ended by itself; `line` is the line of its output that says why. */
  | { readonly kind: "exited"; readonly code: number; readonly line: string | null };

export interface DevServerState extends DevServerConfig {
  readonly status: DevServerStatus;
}
