// Replaces texts in a file's bytes. Every byte outside the replaced places stays as it was.
import { isUtf8 } from "node:buffer";

export interface Edit {
  readonly oldText: string;
  readonly newText: string;
}

export interface EditedFile {
  readonly before: string;
  readonly after: string;
  /** Text where the file is UTF-8. */
  readonly content: string | Buffer;
}

interface Place {
  readonly start: number;
  readonly end: number;
  readonly newText: string;
  readonly number: number;
}

const MAX_NAMED_LINES = 8;
const MAX_QUOTED_LINES = 30;
const MAX_QUOTED_CHARACTERS = 3000;
/** For so many edits that fail, the closest text is looked for, which takes a while in a large file. */
const MAX_ADVICE = 5;

const withLineFeeds = (text: string) => text.replaceAll("\r\n", "\n");
const lineAt = (text: string, offset: number) => text.slice(0, offset).split("\n").length;

/** Latin-1 maps each byte to one character and back, so it carries any other encoding through unharmed. */
function encodingOf(bytes: Buffer): "utf8" | "utf16le" | "latin1" {
  if (bytes[0] === 0xff && bytes[1] === 0xfe && bytes.length % 2 === 0) return "utf16le";
  return isUtf8(bytes) ? "utf8" : "latin1";
}

/** Quotes the lines that the model most likely meant, which spares it a read. */
function nearMiss(text: string, oldText: string): string {
  const squeeze = (line: string) => line.replace(/\s+/g, "");
  const lines = text.split("\n");
  const wanted = oldText.trim().split("\n").slice(0, MAX_QUOTED_LINES).map(squeeze);
  // For each place where the text could begin; the first of these lies before the file, by all but its last line.
  const votes = new Float64Array(lines.length + wanted.length);
  lines.map(squeeze).forEach((line, at) => {
    wanted.forEach((each, index) => {
      if (line === each) votes[at - index + wanted.length] = (votes[at - index + wanted.length] ?? 0) + line.length;
    });
  });
  const weight = votes.reduce((most, vote) => Math.max(most, vote));
  const start = votes.indexOf(weight) - wanted.length;
  if (weight === 0 || weight < wanted.join("").length / 3) return "Read the file again and copy the text exactly.";
  const first = Math.max(0, start);
  const quote = lines.slice(first, start + wanted.length).join("\n");
  if (quote.length > MAX_QUOTED_CHARACTERS) return `The closest text begins at line ${first + 1}; read it again.`;
  return `It must match exactly, white space included. The closest text, from line ${first + 1}, is:\n${quote}`;
}

/** Where the text stands, at most as often as lines can be named. */
function startsOf(text: string, oldText: string): number[] {
  const starts: number[] = [];
  for (let at = text.indexOf(oldText); at >= 0 && starts.length < MAX_NAMED_LINES; at = text.indexOf(oldText, at + 1)) {
    starts.push(at);
  }
  return starts;
}

/** From an offset in the text with line feeds only to the one in the text as it is. */
function originalOffset(original: string, offset: number): number {
  let shifted = offset;
  for (let at = original.indexOf("\r\n"); at >= 0 && at < shifted; at = original.indexOf("\r\n", at + 2)) shifted++;
  return shifted;
}

function lineEndingAt(text: string, offset: number): string {
  const next = text.indexOf("\n", offset);
  return text[(next < 0 ? text.lastIndexOf("\n") : next) - 1] === "\r" ? "\r\n" : "\n";
}

function placesOf(original: string, edits: readonly Edit[], path: string): Place[] {
  const text = withLineFeeds(original);
  const problems: string[] = [];
  const places = edits.flatMap((edit, index) => {
    const oldText = withLineFeeds(edit.oldText);
    const name = edits.length === 1 ? "oldText" : `the oldText of edit ${index + 1}`;
    const [at, ...others] = startsOf(text, oldText);
    if (at === undefined) {
      const advice = problems.length < MAX_ADVICE ? ` ${nearMiss(text, oldText)}` : "";
      problems.push(`${name} is not in ${path}.${advice}`);
      return [];
    }
    if (others.length > 0) {
      const lines = [at, ...others].map((each) => lineAt(text, each)).join(", ");
      problems.push(`${name} is in ${path} more than once (lines ${lines}). Add neighbouring lines to make it unique.`);
      return [];
    }
    const [start, end] = [originalOffset(original, at), originalOffset(original, at + oldText.length)];
    const newText = withLineFeeds(edit.newText).replaceAll("\n", lineEndingAt(original, start));
    return [{ start, end, newText, number: index + 1 }];
  });
  if (problems.length > 0) throw new Error(`Nothing was changed: ${problems.join("\n")}`);
  return places.sort((a, b) => a.start - b.start);
}

/**
 * Applies edits to a file's text. All edits or none; each is looked for in the file as it was. Throws what the model
 * needs to do better.
 */
export function applyEdits(bytes: Buffer, edits: readonly Edit[], path: string): EditedFile {
  const encoding = encodingOf(bytes);
  if (encoding === "latin1" && edits.some((edit) => /\P{ASCII}/u.test(edit.oldText + edit.newText))) {
    throw new Error(
      `Nothing was changed: ${path} is not UTF-8, so oldText and newText may hold only ASCII characters. ` +
        "Edit around the other characters, or use a command that knows the file's encoding.",
    );
  }
  const before = bytes.toString(encoding);
  let after = "";
  let previous: Place | undefined;
  for (const place of placesOf(before, edits, path)) {
    if (previous && place.start < previous.end) {
      throw new Error(`Nothing was changed: edits ${previous.number} and ${place.number} overlap. Join them into one.`);
    }
    after += before.slice(previous?.end ?? 0, place.start) + place.newText;
    previous = place;
  }
  after += before.slice(previous?.end ?? 0);
  if (after === before) throw new Error("Nothing was changed: newText is the same as oldText.");
  return { before, after, content: encoding === "utf8" ? after : Buffer.from(after, encoding) };
}
