// The way to a server.

export interface Endpoint {
  readonly host: string;
  readonly port: number;
  readonly user: string;
  /** In the order in which they are tried. */
  readonly identityFiles: readonly string[];
  /** Where the SSH agent listens: a socket, or on Windows a named pipe. */
  readonly agent: string | null;
  /** The agent is asked for the keys of the identity files alone. */
  readonly identitiesOnly?: boolean;
  /** What the SSH configuration says of the way here that we do not follow. It may explain a failure. */
  readonly notFollowed?: readonly string[];
}

export interface Route {
  /** In the order in which they are passed through. */
  readonly jumps: readonly Endpoint[];
  readonly target: Endpoint;
}
