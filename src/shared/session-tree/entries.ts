// A session's history as the tree view gets it: every entry of every branch, with one line of text each.

export type TreeFilter = "default" | "no-tools" | "user" | "labeled" | "all";

export type ReplyEnding = "stopped" | "failed" | null;

export type TreeEntryContent =
  | { readonly kind: "user"; readonly text: string }
  | {
      readonly kind: "assistant";
      readonly text: string | null;
      readonly ending: ReplyEnding;
      readonly error: string | null;
    }
  | { readonly kind: "tool"; readonly call: string }
  | { readonly kind: "command"; readonly command: string }
  | { readonly kind: "message"; readonly role: string }
  | { readonly kind: "custom-message"; readonly customType: string; readonly text: string }
  | { readonly kind: "compaction"; readonly tokensBefore: number }
  | { readonly kind: "branch-summary"; readonly text: string }
  | { readonly kind: "model"; readonly model: string }
  | { readonly kind: "thinking"; readonly level: string }
  | { readonly kind: "custom"; readonly customType: string }
  | { readonly kind: "context-edit"; readonly omitted: boolean; readonly target: string }
  | { readonly kind: "label"; readonly value: string | null }
  | { readonly kind: "title"; readonly name: string | null }
  | { readonly kind: "usage" };

export type TreeEntry = TreeEntryContent & {
  readonly id: string;
  readonly parentId: string | null;
  readonly label: string | null;
  readonly labelAt: number | null;
};

export interface SessionTree {
  /** Depth first: each entry is followed by the subtrees of its children. */
  readonly entries: readonly TreeEntry[];
  readonly leafId: string | null;
  /** Where the session stands: the leaf, or what was said before the notes that end in it, which mostly are no rows. */
  readonly currentId: string | null;
  /** The filter that the view starts with. */
  readonly filter: TreeFilter;
  readonly skipSummaryQuestion: boolean;
}
