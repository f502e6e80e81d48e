// The records of the files pane, and the rules by which a step, a link or a search result names a file.
import type { FileStatus } from "./changes";
import type { TranscriptStep } from "./transcript";

/** The most characters that one save carries. */
export const SAVE_LIMIT = 4_194_304;
/** The lines shown of a file that is too large to show whole. */
export const PREVIEW_LINES = 2_000;

export interface LineRange {
  readonly start: number;
  readonly end: number;
}

export interface FileTarget {
  readonly path: string;
  readonly lines: LineRange | null;
}

export interface FolderEntry {
  readonly name: string;
  /** Relative to the session's folder, with "/" between parts. */
  readonly path: string;
  readonly kind: "folder" | "file";
  readonly status: FileStatus | null;
  readonly ignored: boolean;
  /** A link whose target lies outside the session's folder. */
  readonly outside: boolean;
}

export interface FolderListing {
  readonly entries: readonly FolderEntry[];
  readonly more: number;
}

export interface Sheet {
  readonly name: string;
  readonly truncated: boolean;
  readonly rows: readonly (readonly string[])[];
}

export type FileView =
  | { readonly kind: "missing" }
  | { readonly kind: "image"; readonly size: number; readonly mimeType: string; readonly data: string }
  | { readonly kind: "pdf"; readonly size: number; readonly data: string }
  /** `cut`: its text is too long to show whole. */
  | { readonly kind: "document"; readonly size: number; readonly html: string; readonly cut: boolean }
  | { readonly kind: "sheets"; readonly size: number; readonly sheets: readonly Sheet[]; readonly cut: boolean }
  | { readonly kind: "binary"; readonly size: number }
  | { readonly kind: "large"; readonly size: number }
  | {
      readonly kind: "text";
      readonly size: number;
      readonly text: string;
      /** Only the first lines. */
      readonly head: boolean;
      /** Null for a text that cannot be saved: first lines, or bytes that are not UTF-8. */
      readonly hash: string | null;
    };

export type SaveResult = { readonly kind: "saved"; readonly hash: string } | { readonly kind: "changed" };

export interface FolderWatchState {
  readonly folder: string;
  readonly watching: boolean;
}

export type FolderChange =
  | { readonly kind: "changed"; readonly paths: readonly string[] }
  /** Only git's status of the files may differ. */
  | { readonly kind: "status" }
  /** Anything may differ: read everything again. */
  | { readonly kind: "reset" };

export interface CompletionHit {
  /** A folder's path ends with "/". */
  readonly path: string;
  readonly folder: boolean;
}

export interface EditorInfo {
  readonly command: string;
  readonly terminal: boolean;
}

export interface EditorCandidate extends EditorInfo {
  readonly name: string;
}

export interface EditorsView {
  readonly candidates: readonly EditorCandidate[];
  readonly chosen: string;
  readonly resolved: string;
}

/** Whether a path that a turn or a step recorded points into the session's folder. */
export function insideFolder(path: string): boolean {
  return path !== "" && path !== "." && !/^(?:[A-Za-z]:)?[\\/]|^\.\.(?:$|[\\/])/.test(path);
}

function range(start: number, end: number): LineRange | null {
  return start > 0 ? { start, end: Math.max(start, end || start) } : null;
}

/** Reads "19" or "19-25". */
function lineRange(text: string): LineRange | null {
  const [start = 0, end = start] = text.split("-").map(Number);
  return range(start, end);
}

/** The file that a step read, wrote or edited, at the lines that it touched first. */
export function stepFile(step: TranscriptStep): FileTarget | null {
  if (step.kind !== "read" && step.kind !== "write" && step.kind !== "edit") return null;
  const { path } = step;
  if (!insideFolder(path)) return null;
  if (step.kind === "write") return { path, lines: null };
  if (step.kind === "read") return { path, lines: step.lines === null ? null : lineRange(step.lines) };
  const first = step.change?.diff.lines.find((line) => line.kind === "add" || line.kind === "del");
  return { path, lines: first && first.kind !== "gap" ? range(first.number, first.number) : null };
}

function safeDecode(path: string): string {
  try {
    return decodeURIComponent(path);
  } catch {
    return path;
  }
}

/** A digit after the colon is a line number ("notes.md:19"), and one letter before it is a drive. */
const WEB_ADDRESS = /^[A-Za-z][A-Za-z0-9+.-]+:(?!\d)/;
/** A pattern, or a place that only a shell knows. */
const NO_FILE = /\*|^(?:~|\$[A-Z_]+)\//;
/** A compiler names the column too. */
const LINE_SUFFIX = /(?::(\d+)(?:-(\d+)|:\d+)?|#L(\d+)(?:-L?(\d+))?)$/;

/** The file that a link or a piece of inline code in a reply names. */
export function fileReference(text: string, source: "link" | "code"): FileTarget | null {
  const trimmed = text.trim();
  if (trimmed.startsWith("#") || /\s/.test(trimmed) || WEB_ADDRESS.test(trimmed)) return null;
  const suffix = LINE_SUFFIX.exec(trimmed);
  const path = trimmed.slice(0, suffix?.index).replace(/^\.\//, "");
  if (path === "") return null;
  // Without a folder and an extension, inline code is far more often a name in prose or a version number.
  const namesFile = /[\\/]/.test(path) && /\.[A-Za-z][A-Za-z0-9]*$/.test(path) && !NO_FILE.test(path);
  if (source === "code" && !namesFile) return null;
  const start = Number(suffix?.[1] ?? suffix?.[3] ?? 0);
  return { path: safeDecode(path), lines: range(start, Number(suffix?.[2] ?? suffix?.[4] ?? start)) };
}

interface ListedSession {
  readonly id: string;
  readonly workspaceId: string;
  readonly archivedAt: number | null;
  readonly modified: number;
}

/** The session in which a file that the search palette found in a workspace opens. */
export function paletteSession(
  sessions: readonly ListedSession[],
  workspaceId: string,
  shown: string | null,
): string | null {
  const own = sessions.filter((session) => session.workspaceId === workspaceId);
  if (own.some((session) => session.id === shown)) return shown;
  const newestFirst = own.filter((session) => session.archivedAt === null).sort((a, b) => b.modified - a.modified);
  return newestFirst[0]?.id ?? null;
}

/** How a message names a file: "@" and its path, in quotes where that has blanks. */
export function fileMention(path: string): string {
  return /\s/.test(path) ? `@"${path}"` : `@${path}`;
}
