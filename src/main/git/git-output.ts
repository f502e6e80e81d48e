// Git's machine-readable output as records. What cannot be read is skipped; nothing here fails.
import { createHash } from "node:crypto";
import type { FileStatus, Hunk, HunkLine } from "../../shared/changes";

export interface StatusBranch {
  /** Null before the first commit. */
  oid: string | null;
  /** Null on a detached HEAD. */
  head: string | null;
  upstream: string | null;
  ahead: number | null;
}

export type StatusEntry =
  /** `index` and `worktree` are git's status letters; "." is unchanged. */
  | {
      readonly kind: "tracked";
      readonly path: string;
      readonly index: string;
      readonly worktree: string;
      /** Of a submodule: "moved" when another commit is checked out in it than the index names. */
      readonly submodule?: "moved" | "in-place";
    }
  | { readonly kind: "conflicted"; readonly path: string }
  | { readonly kind: "untracked"; readonly path: string };

export interface Status {
  readonly branch: Readonly<StatusBranch>;
  readonly entries: readonly StatusEntry[];
  /** Folders end in "/". */
  readonly ignored: readonly string[];
}

/** Each setting's values in their order. Names are in lower case, but for what stands in quotes in the file. */
export type GitSettings = ReadonlyMap<string, readonly string[]>;

export interface LineCounts {
  readonly additions: number;
  readonly deletions: number;
  readonly binary: boolean;
}

export interface RawHunk {
  readonly fileHeader: readonly string[];
  readonly header: string;
  /** As printed, each with its mark. */
  readonly lines: readonly string[];
}

type HunkText = Pick<RawHunk, "header" | "lines">;

const POSITION = /^@@ -(\d+)(,\d+)? \+(\d+)(,\d+)? @@/;

/** Reads `git config --list -z`. */
export function parseSettings(output: string): GitSettings {
  const settings = new Map<string, string[]>();
  for (const entry of output.split("\0")) {
    const [name = "", ...value] = entry.split("\n");
    const values = settings.get(name) ?? [];
    values.push(value.join("\n"));
    settings.set(name, values);
  }
  return settings;
}

function readBranchLine(branch: StatusBranch, name: string | undefined, value: string): void {
  if (name === "branch.oid") branch.oid = value === "(initial)" ? null : value;
  if (name === "branch.head") branch.head = value === "(detached)" ? null : value;
  if (name === "branch.upstream") branch.upstream = value;
  if (name === "branch.ab") branch.ahead = Number.parseInt(value, 10);
}

function trackedEntry([, letters = "", submodule = ""]: readonly string[], path: string): StatusEntry {
  const entry = { kind: "tracked", path, index: letters[0] ?? ".", worktree: letters[1] ?? "." } as const;
  if (!submodule.startsWith("S")) return entry;
  return { ...entry, submodule: submodule.startsWith("SC") ? "moved" : "in-place" };
}

/** Reads `git status --porcelain=v2 -z`. */
export function parseStatus(output: string): Status {
  const branch: StatusBranch = { oid: null, head: null, upstream: null, ahead: null };
  const entries: StatusEntry[] = [];
  const ignored: string[] = [];
  const records = output.split("\0").values();
  for (const record of records) {
    const fields = record.split(" ");
    const [type, second] = fields;
    const from = (field: number) => fields.slice(field).join(" ");
    if (type === "1" || type === "2") entries.push(trackedEntry(fields, from(type === "1" ? 8 : 9)));
    // A rename is followed by the path that it came from.
    if (type === "2") records.next();
    if (type === "u") entries.push({ kind: "conflicted", path: from(10) });
    if (type === "?") entries.push({ kind: "untracked", path: from(1) });
    if (type === "!") ignored.push(from(1));
    if (type === "#") readBranchLine(branch, second, from(2));
  }
  return { branch, entries, ignored };
}

/** Reads `git diff --numstat -z --no-renames`. */
export function parseNumstat(output: string): Map<string, LineCounts> {
  const counts = new Map<string, LineCounts>();
  for (const record of output.split("\0")) {
    const [, added, deleted, path] = /^(\d+|-)\t(\d+|-)\t(.+)$/s.exec(record) ?? [];
    if (path)
      counts.set(path, { additions: Number(added) || 0, deletions: Number(deleted) || 0, binary: added === "-" });
  }
  return counts;
}

const STATUS_OF_LETTER: Readonly<Record<string, FileStatus>> = { A: "added", D: "deleted", U: "conflicted" };

/** Reads `git diff --name-status -z --no-renames`. */
export function parseNameStatus(output: string): { path: string; status: FileStatus }[] {
  const records = output.split("\0");
  return records.flatMap((letter, index) => {
    const path = records[index + 1];
    return index % 2 === 0 && letter && path ? { path, status: STATUS_OF_LETTER[letter] ?? "modified" } : [];
  });
}

/** Splits one file's patch. */
export function parsePatch(patch: string): { hunks: RawHunk[]; binary: boolean } {
  const hunks: RawHunk[] = [];
  let fileHeader: string[] = [];
  let lines: string[] | null = null;
  let binary = false;
  for (const line of patch.split("\n")) {
    if (line.startsWith("diff --git ")) {
      fileHeader = [line];
      lines = null;
    } else if (line.startsWith("@@ ")) {
      lines = [];
      hunks.push({ fileHeader, header: line, lines });
    } else if (lines) {
      if (/^[ +\\-]/.test(line)) lines.push(line);
    } else if (line !== "") {
      binary ||= line.startsWith("Binary files ") || line === "GIT binary patch";
      fileHeader.push(line);
    }
  }
  return { hunks, binary: binary && hunks.length === 0 };
}

/**
 * Names a hunk. The name changes with its position or lines, but not with the function name that git adds to the
 * header.
 */
export function hunkId({ header, lines }: HunkText): string {
  const position = POSITION.exec(header)?.[0] ?? header;
  return createHash("sha1")
    .update(`${position}\n${lines.join("\n")}`)
    .digest("hex")
    .slice(0, 16);
}

function hunkLines({ header, lines }: HunkText): HunkLine[] {
  const position = POSITION.exec(header);
  let oldNumber = Number(position?.[1] ?? 0);
  let newNumber = Number(position?.[3] ?? 0);
  return lines.flatMap((line): HunkLine | [] => {
    const text = line.slice(1, line.endsWith("\r") ? -1 : undefined);
    if (line.startsWith("+")) return { kind: "add", old: null, new: newNumber++, text };
    if (line.startsWith("-")) return { kind: "del", old: oldNumber++, new: null, text };
    return line.startsWith(" ") ? { kind: "ctx", old: oldNumber++, new: newNumber++, text } : [];
  });
}

/** The hunks that fit into `limit` lines, each whole or not at all. The first is always shown. */
export function showHunks(raw: readonly HunkText[], limit: number): { hunks: Hunk[]; hidden: number } {
  const hunks: Hunk[] = [];
  let shown = 0;
  let hidden = 0;
  for (const hunk of raw) {
    const lines = hunkLines(hunk);
    if (hunks.length > 0 && shown + lines.length > limit) {
      hidden += lines.length;
    } else {
      shown += lines.length;
      hunks.push({ id: hunkId(hunk), header: hunk.header, lines });
    }
  }
  return { hunks, hidden };
}

/** A new file as one hunk of additions. */
export function addedHunk(content: string): Hunk {
  const texts = content === "" ? [] : content.replace(/\n$/, "").split("\n");
  const raw = { header: `@@ -0,0 +1,${texts.length} @@`, lines: texts.map((text) => `+${text}`) };
  return { id: hunkId(raw), header: raw.header, lines: hunkLines(raw) };
}

/**
 * A patch of this hunk alone, for the `side` of the diff that it is applied to. Git looks for a hunk's place from the
 * other side's line number, which counts on the hunks before it; without them, a block that reads the same may be
 * nearer and would be changed instead. So both numbers are those of the side at hand.
 */
export function hunkPatch(hunk: RawHunk, side: "old" | "new"): string {
  const header = hunk.header.replace(POSITION, (position, oldStart, oldCount = "", newStart, newCount = "") => {
    if (oldCount === ",0" || newCount === ",0") return position;
    const start = side === "old" ? oldStart : newStart;
    return `@@ -${start}${oldCount} +${start}${newCount} @@`;
  });
  // A changed mode belongs to the file, not to one of its hunks.
  const fileHeader = hunk.fileHeader.filter((line) => !/^(old|new) mode /.test(line));
  return `${[...fileHeader, header, ...hunk.lines].join("\n")}\n`;
}
