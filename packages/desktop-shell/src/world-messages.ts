// What the main process and the shell's isolated world of a page say to each other.
import type { ShellTexts } from "./texts";
import type { FileFilter, MessageOptions, Point } from "./types";

export const WORLD_NAME = "desktop-shell";
export const WORLD_BINDING = "tellShell";
/** Raised on `window` by the page's own world in place of opening one. */
export const NEW_WINDOW_EVENT = "desktop-shell:new-window";
export const MENU_BAR_HEIGHT = 28;

export type MenuEntry =
  | { readonly kind: "separator" }
  | {
      readonly kind: "item";
      readonly label: string;
      readonly keys: string;
      readonly enabled: boolean;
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

export interface WorldState {
  readonly title: string;
  readonly background: string;
  readonly texts: ShellTexts;
  readonly menuBar: readonly MenuEntry[] | null;
}

export interface Place {
  readonly kind: "home" | "documents" | "downloads" | "drive";
  readonly name: string;
  readonly path: string;
}

export interface FileDialogRequest {
  readonly mode: "folder" | "file" | "save";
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
  | { readonly kind: "link"; readonly address: string; readonly apart: boolean }
  | { readonly kind: "chord"; readonly chord: Chord }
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
  /** Where the engine does not tell a page about its window's focus. */
  announceFocus(focused: boolean): void;
  popup(entries: readonly MenuEntry[], at: Point): Promise<MenuPath | null>;
  message(options: MessageOptions, alone: boolean): Promise<number>;
  files(request: FileDialogRequest, alone: boolean): Promise<string[]>;
  reply(id: number, answer: unknown): void;
}
