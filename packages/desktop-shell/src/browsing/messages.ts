// What the shell's isolated world of a tab tells the main process: the things that a browser draws around a page.
import type { Point } from "../types";
import type { Chord, PickedField } from "../world-messages";

/** A frame does not know where it lies in the tab, but where the pointer is in it. */
export interface Spot extends Point {
  readonly from: "corner" | "pointer";
}

export type ListEntry =
  | { readonly kind: "group"; readonly label: string }
  | { readonly kind: "option"; readonly label: string; readonly enabled: boolean; readonly chosen: boolean };

export type TabNotice =
  | { readonly kind: "title"; readonly title: string }
  | { readonly kind: "hover"; readonly cursor: string; readonly tooltip: string }
  | { readonly kind: "caret"; readonly at: Spot }
  /** One that the site has left alone. */
  | { readonly kind: "chord"; readonly chord: Chord }
  /** The Tab key has gone past the last control, or the first. */
  | { readonly kind: "tab-out"; readonly backwards: boolean }
  | { readonly kind: "list"; readonly at: Spot; readonly width: number; readonly entries: readonly ListEntry[] }
  /** The site has asked for it, and the engine has passed that over. */
  | { readonly kind: "print" }
  /** The engine has opened a field's list or picker where nobody sees it. What belongs in its place follows. */
  | { readonly kind: "unseen" }
  | { readonly kind: "picker"; readonly at: Spot; readonly field: PickedField }
  | {
      readonly kind: "menu";
      readonly at: Spot;
      readonly link: string;
      readonly editable: boolean;
      readonly selection: boolean;
    };

/** A global of that world; takes the index of the entry that was chosen from the last list. */
export const CHOOSE = "shellChoose";
/** A global of that world; takes what was `Picked` for the field whose picker was the last to open. */
export const PICK = "shellPick";
