// The user's SSH servers, their connections, and what a connection asks the user.

/** A `Host` word that names one host and is no pattern. */
export const SSH_ALIAS = /^[^\s*?!,]+$/;

export type ServerSpec =
  | { readonly kind: "alias"; readonly alias: string }
  | {
      readonly kind: "host";
      readonly host: string;
      readonly port: number;
      readonly user: string | null;
      readonly identityFile: string | null;
    };

export type ConnectionState =
  /** Has a reason only when an established connection dropped. */
  | { readonly kind: "disconnected"; readonly reason: string | null }
  | { readonly kind: "connecting" }
  | { readonly kind: "connected" }
  | { readonly kind: "failed"; readonly reason: string };

export const NOT_CONNECTED: ConnectionState = { kind: "disconnected", reason: null };

/** Who is being signed in to: the server, or a jump host on the way there. */
interface SignInHop {
  readonly user: string;
  /** With the port, unless that is 22. */
  readonly host: string;
  readonly isJump: boolean;
}

export type HopQuestion =
  | {
      readonly kind: "host-key";
      readonly keyType: string;
      readonly fingerprint: string;
      /** The known hosts file has a key of another type for the host, which it did not show. */
      readonly hidesKnownKey: boolean;
    }
  | { readonly kind: "passphrase"; readonly keyFile: string; readonly retry: boolean }
  | { readonly kind: "password"; readonly retry: boolean }
  | {
      readonly kind: "keyboard-interactive";
      readonly name: string;
      readonly instructions: string;
      readonly questions: readonly { readonly text: string; readonly echo: boolean }[];
    };

export type MachineAsk = SignInHop & HopQuestion;

export interface MachinePrompt {
  readonly id: string;
  readonly serverId: string;
  readonly serverName: string;
  readonly ask: MachineAsk;
  /** False once nobody waits for the answer any more. */
  readonly isOpen: boolean;
}

export type PromptAnswer =
  | { readonly kind: "accept" }
  | { readonly kind: "secret"; readonly value: string }
  | { readonly kind: "answers"; readonly values: readonly string[] }
  | { readonly kind: "cancel" };

export interface ServerView {
  readonly id: string;
  readonly name: string;
  readonly spec: ServerSpec;
  /** "user@host:port"; null for an alias that the SSH configuration no longer has. */
  readonly address: string | null;
  readonly state: ConnectionState;
  /** Stays after a later success. */
  readonly lastError: string | null;
}

export interface ServersView {
  readonly servers: readonly ServerView[];
  readonly configFile: string;
  /** The oldest first. */
  readonly prompts: readonly MachinePrompt[];
}

export interface ImportableHosts {
  readonly file: string;
  readonly exists: boolean;
  readonly hosts: readonly { readonly alias: string; readonly address: string }[];
  readonly errors: readonly string[];
}

export interface ServerTest {
  readonly uname: string;
  readonly os: string;
  readonly home: string;
}

export type EntryKind = "file" | "directory" | "symlink" | "other";

export interface DirListing {
  /** With its links resolved. */
  readonly path: string;
  readonly entries: readonly { readonly name: string; readonly kind: EntryKind }[];
}
