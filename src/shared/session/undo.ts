// Undoing a turn: what it would do, and how it went.

export interface UndoPreview {
  readonly files: readonly {
    readonly path: string;
    readonly kind: "added" | "modified" | "deleted";
    readonly blocked: "no-version" | "later-turn" | null;
  }[];
  readonly designs: readonly { readonly name: string; readonly blocked: boolean }[];
  /** The first line of each shell command of the turn: no undo covers what they did. */
  readonly commands: readonly string[];
  readonly refusal: "already-undone" | "running" | "blocked" | null;
}

type UndoRefusal =
  "running" | "not-found" | "already-undone" | "later-turn" | "changed-on-disk" | "not-undoable" | "design-later-turn";

export type UndoResult =
  | { readonly kind: "undone" }
  /** `paths` are shown paths, or the names of designs for "design-later-turn". */
  | { readonly kind: "refused"; readonly reason: UndoRefusal; readonly paths: readonly string[] };
