// What the main process and the shell's isolated world of a page say to each other.
import type { ShellTexts } from "./texts";
import type { FileFilter, MessageOptions, Point, Rect, Size } from "./types";

export const WORLD_NAME = "desktop-shell";
export const WORLD_BINDING = "tellShell";
/** Raised on `window` by the page's own world in place of opening one. */
export const NEW_WINDOW_EVENT = "desktop-shell:new-window";
/** A global of the world: while it is true, each key goes to the main process before the page gets it. */
export const HOLDS_KEYS = "shellHoldsKeys";
export const MENU_BAR_HEIGHT = 28;

export type MenuEntry =
  | { readonly kind: "separator" }
  | {
      readonly kind: "item";
      readonly label: string;
      readonly keys: string;
      readonly enabled: boolean;
      /** In a list of options: whether it is the chosen one. */
      readonly checked?: boolean;
      readonly submenu: readonly MenuEntry[] | null;
    };

/** The indexes that lead to an entry, from the top. */
export type MenuPath = readonly number[];

export interface Chord {
  readonly key: string;
  readonly code: string;
  readonly control: boolean;
  readonly shift: boolean;
  readonly alt: boolean;
  readonly meta: boolean;
}

export interface KeyStroke extends Chord {
  readonly type: "down" | "up";
  readonly repeat: boolean;
  readonly keyCode: number;
  readonly location: number;
  /** What it types. */
  readonly text: string;
}

export type Modifiers = Omit<Chord, "key" | "code">;

export type EditCommand = "undo" | "redo" | "cut" | "copy" | "paste" | "selectAll";

/** What the user does in a page view. Places and distances are in the pixels of the window's page. */
export type ViewInput =
  | { readonly kind: "key"; readonly stroke: KeyStroke }
  | {
      readonly kind: "mouse";
      readonly type: "mousePressed" | "mouseReleased" | "mouseMoved";
      readonly at: Point;
      readonly button: number;
      readonly buttons: number;
      readonly clicks: number;
      readonly held: Modifiers;
    }
  | { readonly kind: "wheel"; readonly at: Point; readonly by: Point; readonly held: Modifiers }
  | { readonly kind: "compose" | "insert"; readonly text: string }
  | { readonly kind: "edit"; readonly command: EditCommand };

export interface ViewLook {
  /** In the pixels of the window's page. */
  readonly box?: Rect;
  readonly label?: string;
  readonly cursor?: string;
  readonly tooltip?: string;
  /** Where an input method shows its candidates, from the view's corner. */
  readonly caret?: Point;
  /** Shown in place of the page, which has gone; "" for none. */
  readonly notice?: string;
}

/** An `<input>` that has a picker. Its size is in the pixels of its own page. */
export interface PickedField extends Size {
  readonly type: string;
  readonly value: string;
  readonly min: string;
  readonly max: string;
  readonly step: string;
}

/** A color changes many times before the choice is made. */
export interface Picked {
  readonly event: "input" | "change";
  readonly value: string;
}

interface SiteField {
  /** Stands beside it; "": nothing does. */
  readonly label: string;
  readonly value: string;
  readonly secret: boolean;
}

/** A site's `alert`, `confirm` or `prompt`, or its server's question for a password. The last button agrees. */
export interface SiteQuestion {
  readonly title: string;
  readonly text: string;
  readonly fields: readonly SiteField[];
  readonly buttons: readonly string[];
  /** What it says in place of the text when the page has gone on without an answer that was begun. */
  readonly over: string;
}

export interface SiteAnswer {
  /** -1: none. */
  readonly button: number;
  readonly typed: readonly string[];
}

export interface WorldState {
  readonly title: string;
  readonly background: string;
  readonly texts: ShellTexts;
  readonly menuBar: readonly MenuEntry[] | null;
  /** The bar shows only while it is used. */
  readonly barOnCall: boolean;
}

export interface Place {
  readonly kind: "home" | "documents" | "downloads" | "drive";
  readonly name: string;
  readonly path: string;
}

export interface FileDialogRequest {
  readonly mode: "folder" | "file" | "save";
  /** A site's download has come, perhaps while the user writes something. */
  readonly unasked: boolean;
  readonly folder: string;
  /** Proposed for saving. */
  readonly name: string;
  readonly create: boolean;
  readonly several: boolean;
  readonly hidden: boolean;
  readonly filter: FileFilter | null;
  readonly places: readonly Place[];
}

export interface FolderEntry {
  readonly name: string;
  readonly folder: boolean;
}

export type FileFailure = { readonly kind: "failed"; readonly message: string };

export interface Listing {
  readonly kind: "listing";
  readonly path: string;
  readonly parent: string | null;
  readonly entries: readonly FolderEntry[];
}

export interface Found {
  readonly kind: "folder" | "file" | "free";
  readonly path: string;
  readonly name: string;
}

/** What an open file dialog asks. `typed` is a name or a path, taken from `folder`. */
export interface FileQuestions {
  list(folder: string, typed: string): Promise<Listing | FileFailure>;
  /** "free": nothing is there, in a folder that exists. */
  find(folder: string, typed: string): Promise<Found | FileFailure>;
  makeFolder(folder: string, typed: string): Promise<Listing | FileFailure>;
}

export type WorldNotice =
  | { readonly kind: "hello" }
  /** The frame has gained or lost the focus, perhaps only to another frame of the page. */
  | { readonly kind: "focus-moved" }
  | { readonly kind: "link"; readonly address: string; readonly apart: boolean }
  | { readonly kind: "chord"; readonly chord: Chord }
  | { readonly kind: "key"; readonly stroke: KeyStroke }
  | { readonly kind: "pointer"; readonly at: Point }
  | { readonly kind: "view-input"; readonly view: number; readonly input: ViewInput }
  | { readonly kind: "picked"; readonly view: number; readonly picked: Picked }
  | { readonly kind: "screen"; readonly pixelRatio: number; readonly visible: boolean }
  | { readonly kind: "bar-chosen"; readonly path: MenuPath }
  | {
      readonly kind: "question";
      readonly id: number;
      readonly question: keyof FileQuestions;
      readonly folder: string;
      readonly typed: string;
    };

/** The global `shellWorld` of the main frame's world. `alone`: the dialog fills a window that is only there for it. */
export interface WorldCalls {
  setState(state: WorldState): void;
  hasFocus(): boolean;
  /** Settles when the page has been drawn in a window of about that height. */
  drawn(height: number): Promise<void>;
  /** Where the engine does not tell a page about its window's focus. */
  announceFocus(focused: boolean): void;
  popup(entries: readonly MenuEntry[], at: Point, leastWidth?: number): Promise<MenuPath | null>;
  message(options: MessageOptions, alone: boolean): Promise<number>;
  files(request: FileDialogRequest, alone: boolean): Promise<string[]>;
  reply(id: number, answer: unknown): void;
  /** Lets the next event of that key reach the page, while keys are held. */
  passKey(stroke: KeyStroke): void;

  /** Makes the view where it is not there yet. */
  showView(view: number, look: ViewLook): void;
  removeView(view: number): void;
  /** `density`: pixels of the frame for one of the window's page. */
  drawView(view: number, jpeg: string, density: number): Promise<void>;
  /** Moves the focus on into the window's page. */
  leaveView(view: number, backwards: boolean): void;
  /** Gives the window's page, and after it the application menu, a chord that the site has left alone. */
  passChord(view: number, chord: Chord): void;
  /** Opens the picker for a field at that place of the window's page. */
  pickInView(view: number, at: Point, field: PickedField): void;
  /** False: no view has the keyboard. */
  editInView(command: EditCommand): boolean;
  askForSite(view: number, question: SiteQuestion): Promise<SiteAnswer>;
  withdrawQuestion(view: number): void;
}
