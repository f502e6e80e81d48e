// The grep tool's search on a machine: with ripgrep where it has that, else with grep.
import { posix } from "node:path";
import { recordSplitter, tryParseJson } from "@tolvan-ai/base";
import {
  DEFAULT_MAX_BYTES,
  GREP_LIMIT,
  type GrepArguments,
  type GrepHit,
  grepResult,
  type ToolResult,
  truncateLine,
} from "@tolvan-ai/cli";
import { field, numberField, stringField } from "../../base/fields";
import { Disconnected, follow, MAX_PATH_LENGTH, type Machine, shellQuote } from "../machine";
import { globMatcher } from "./glob";

/**
 * Standard error is cut to this length from its beginning on, so the first complaint is the one
 * that survives.
 */
const MAX_ERROR_CHARACTERS = 2_000;

/**
 * The form that both parsers give, so that filtering and counting need not know which program ran.
 * `match` is false for a line of context.
 */
interface SearchLine {
  readonly file: string;
  readonly line: number;
  readonly text: string;
  readonly match: boolean;
}

/** A glob that matches folders would bring back those that git ignores, so it is applied here alone. */
const MATCHES_FOLDERS = /^[*/]*$|^[^!].*\/\*\*(\/\*)?$/;

/**
 * Options that do not apply come out as false, undefined, 0 or "", which `remoteGrep` drops before
 * it joins the parts with spaces. In rg a later `--glob` wins over an earlier one, so the one
 * against `.git` has to follow the model's.
 */
function rgCommand({ pattern, glob, ignoreCase, literal, context }: GrepArguments, name: string) {
  return [
    "rg --no-config --json --line-number --color=never --hidden",
    ignoreCase && "--ignore-case",
    literal && "--fixed-strings",
    glob && !MATCHES_FOLDERS.test(glob) && `--glob ${shellQuote(glob.replace(/^(!?)(\.\/)+/, "$1"))}`,
    "--glob '!.git'",
    context && `--context ${context}`,
    `-- ${shellQuote(pattern)} ${shellQuote(name)}`,
  ];
}

/**
 * `grepLines` depends on these flags: `-H` prints the name even when a single file is searched,
 * `-n` adds the line number, and `--null` ends the name with a NUL, so a colon in a name cannot be
 * taken for the separator.
 */
function grepCommand({ pattern, glob, ignoreCase, literal, context }: GrepArguments, name: string) {
  return [
    "grep -rnIH --null --exclude-dir=.git --exclude-dir=node_modules",
    ignoreCase && "-i",
    literal ? "-F" : "-E",
    // It knows neither folders, alternatives nor negation; those are filtered here.
    glob && !/^!|[/{]/.test(glob) && `--include=${shellQuote(glob)}`,
    context && `-C ${context}`,
    `-e ${shellQuote(pattern)} -- ${shellQuote(name)}`,
  ];
}

/** What is not UTF-8 comes as bytes. */
function rgText(value: unknown): string {
  return stringField(value, "text") ?? Buffer.from(stringField(value, "bytes") ?? "", "base64").toString();
}

/**
 * Yields one line for a match or context event and an empty list for anything else, so `flatMap`
 * drops the events that only frame a file.
 */
function rgLine(record: string): SearchLine[] {
  const event = tryParseJson(record);
  const [type, data] = [field(event, "type"), field(event, "data")];
  const [file, line] = [rgText(field(data, "path")), numberField(data, "line_number")];
  if ((type !== "match" && type !== "context") || file === "" || typeof line !== "number") return [];
  return [{ file, line, text: rgText(field(data, "lines")), match: type === "match" }];
}

/** Keeps a record without a NUL for the next: it is the start of a name with a line break in it. */
function grepLines(): (record: string) => SearchLine[] {
  let start = "";
  return (record) => {
    const [, file, line, mark, text = ""] = /^([^\0]*)\0(\d+)([:-])(.*)$/s.exec(start + record) ?? [];
    // Every name starts with "./" because `remoteGrep` searches "." or "./name". The length check
    // keeps output that never brings a NUL from piling up.
    const isName = file === undefined && (start + record).startsWith("./") && start.length < MAX_PATH_LENGTH;
    start = isName ? `${start}${record}\n` : "";
    return file === undefined ? [] : [{ file, line: Number(line), text, match: mark === ":" }];
  };
}

/**
 * Comparing with `startsWith("!")` turns the result round for a negated glob: with "!*.ts" the
 * matcher gets "*.ts", and the lines whose file did not match stay.
 */
function pathFilter(glob: string | undefined): (lines: SearchLine[]) => SearchLine[] {
  if (!glob) return (lines) => lines;
  const matcher = globMatcher(glob.replace(/^!/, ""));
  return (lines) => {
    const matches = matcher(lines.map(({ file }) => file));
    return lines.filter((_, at) => matches[at] !== glob.startsWith("!"));
  };
}

/** Takes lines until the limit of matches or of bytes is passed. */
class Hits {
  readonly kept: GrepHit[] = [];
  matches = 0;
  private characters = 0;

  constructor(readonly limit: number) {}

  /**
   * The count has to go one past the limit, since only that shows there was more: with a limit of
   * 100 the 101st match fills it, while `kept` holds 100.
   */
  get isFull(): boolean {
    return this.matches > this.limit || this.characters > DEFAULT_MAX_BYTES;
  }

  take({ file, line, text, match }: SearchLine): void {
    // `matches` rises only for a matching line, and no further once it has passed the limit.
    // Context lines count towards the size alone.
    if (this.isFull || (match && ++this.matches > this.limit)) return;
    const cut = truncateLine(text.replace(/\r?\n?$/, ""));
    const mark = match ? ":" : "-";
    const shown = `${file}${mark}${line}${mark} ${cut.text}`;
    this.characters += shown.length;
    this.kept.push({ file, text: shown, isMatch: match, isCut: cut.truncated });
  }
}

/** `target` is the machine's path of what the model named. */
export async function remoteGrep(
  machine: Machine,
  target: string,
  args: GrepArguments,
  signal: AbortSignal,
): Promise<ToolResult> {
  const [found, hasRg] = await Promise.all([follow(machine, target), machine.hasCommand("rg")]);
  if (!found) throw new Error(`Path not found: ${args.path ?? "."}`);
  // For the file "/srv/a.txt" the search runs in "/srv" on "./a.txt"; for a folder it runs inside
  // it on ".". Names thus come back relative, as the glob needs them.
  const [cwd, name] =
    found.kind === "directory" ? [target, "."] : [posix.dirname(target), `./${posix.basename(target)}`];
  // `grepLines` is called anew for each search because its parser carries an unfinished name from
  // record to record.
  const parse = hasRg ? rgLine : grepLines();
  // rg has applied a glob without "/" itself. One with "/" is tested here against the path below
  // the searched folder, and after grep every glob is.
  const filter = pathFilter(!hasRg || args.glob?.includes("/") ? args.glob : undefined);
  const hits = new Hits(args.limit ?? GREP_LIMIT);
  const enough = new AbortController();
  let errors = "";
  let refusal: unknown;

  const output = recordSplitter("\n", (records) => {
    // Output already under way can still arrive after the abort.
    if (enough.signal.aborted) return;
    try {
      const lines = records.flatMap(parse).map((line) => ({ ...line, file: line.file.replace(/^\.\//, "") }));
      for (const line of filter(lines)) hits.take(line);
    } catch (error) {
      // A glob that takes too long throws in here, in the middle of the output. The error is kept
      // and thrown once the run has ended.
      refusal = error;
    }
    if (hits.isFull || refusal) enough.abort();
  });
  const end = await machine.run((hasRg ? rgCommand : grepCommand)(args, name).filter(Boolean).join(" "), {
    cwd,
    signal: AbortSignal.any([signal, enough.signal]),
    onData(chunk, stream) {
      if (stream === "stdout") output.write(chunk);
      else errors = (errors + chunk.toString()).slice(0, MAX_ERROR_CHARACTERS);
    },
  });
  output.end();

  if (end.kind === "disconnected") throw new Disconnected(end.reason);
  // Only the caller's signal counts as an abort. A search that `enough` stopped because the hits
  // were full goes on to its result.
  if (signal.aborted) throw new Error("Operation aborted");
  if (refusal) throw refusal;
  if (end.kind === "signal") throw new Error(`The search failed (signal ${end.signal}).`);
  // Exit code 1 means that nothing matched, which is a result. With a higher code, as after an
  // unreadable folder, matches already found are still returned.
  if (end.kind === "exit" && end.code > 1 && hits.matches === 0) {
    // A grep that lacks an option goes on with its whole usage.
    const reason = hasRg ? errors.trim() : errors.trim().split("\n", 1)[0];
    throw new Error(reason || `The search failed (exit code ${end.code}).`);
  }
  return grepResult(hits.kept, hits.matches > hits.limit ? hits.limit : undefined);
}
