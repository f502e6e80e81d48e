// Shows a JSON object while its text arrives. Each character is looked at once, however often the value is asked for.
import { isRecord, setOwnValue } from "@tolvan-ai/base";

interface Open {
  container: unknown[] | Record<string, unknown>;
  /** In an object, the key that waits for its value. */
  key?: string | undefined;
}

const ESCAPES: Record<string, string> = { n: "\n", t: "\t", r: "\r", b: "\b", f: "\f" };
const STRING_BREAK = /["\\]/g;

/** Deeper values fit neither the stack of `JSON.stringify` nor that of `structuredClone`. */
export const MAX_DEPTH = 1000;
/** Members and characters beyond which nobody needs a preview. */
const MAX_PREVIEW = 5000;

function put({ container, key }: Open, value: unknown): void {
  if (Array.isArray(container)) container.push(value);
  else if (key !== undefined) setOwnValue(container, key, value);
}

/** Forgiving, as it serves only a preview: whether the whole text is JSON is for `JSON.parse` to say. */
export class PartialJson {
  private readonly open: Open[] = [];
  private finished: unknown;
  /** The string being read, if any, and an escape in it that is not complete yet. */
  private text: string | undefined;
  private escape = "";
  /** The number, true, false or null being read. */
  private word = "";
  private shown: Record<string, unknown> = {};
  /** The members that were copied for `shown`, less the characters that have come since. */
  private debt = 0;

  get isWhole(): boolean {
    return this.open.length === 0 && this.finished !== undefined;
  }

  get isTooDeep(): boolean {
    return this.open.length > MAX_DEPTH;
  }

  add(piece: string): void {
    this.debt -= piece.length;
    for (let at = 0; at < piece.length && !this.isTooDeep; at++) {
      if (this.text === undefined) this.readOutsideString(piece.charAt(at));
      else if (this.escape) this.readEscape(piece.charAt(at));
      else at = this.readString(piece, at);
    }
  }

  /**
   * Open containers are copied, so a value that was given out never changes. It is given again until as many characters
   * have come as members were copied, and for good once it is large: else wide arguments would hold up everything.
   */
  value(): Record<string, unknown> {
    if (this.open.length === 0) return isRecord(this.finished) ? this.finished : {};
    if (this.debt > 0) return this.shown;
    let inner: unknown = this.text;
    let copied = 0;
    for (const { container, key } of this.open.toReversed()) {
      const copy = Array.isArray(container) ? [...container] : { ...container };
      if (inner !== undefined) put({ container: copy, key }, inner);
      copied += Object.keys(copy).length;
      inner = copy;
    }
    this.debt = copied + (this.text ?? "").length > MAX_PREVIEW ? Infinity : copied;
    this.shown = isRecord(inner) ? inner : {};
    return this.shown;
  }

  /** Gives the place of the last character that it took. */
  private readString(piece: string, from: number): number {
    STRING_BREAK.lastIndex = from;
    const end = STRING_BREAK.exec(piece)?.index ?? piece.length;
    const text = this.text + piece.slice(from, end);
    this.text = piece[end] === '"' ? undefined : text;
    if (piece[end] === '"') this.complete(text);
    else if (piece[end] === "\\") this.escape = "\\";
    return end;
  }

  private readEscape(character: string): void {
    this.escape += character;
    const isUnicode = this.escape[1] === "u";
    if (isUnicode && this.escape.length < "\\u0000".length) return;
    this.text += isUnicode
      ? String.fromCharCode(Number.parseInt(this.escape.slice(2), 16))
      : (ESCAPES[character] ?? character);
    this.escape = "";
  }

  private readOutsideString(character: string): void {
    if (/[\w.+-]/.test(character)) {
      this.word += character;
      return;
    }
    if (this.word) this.complete(wordValue(this.word));
    this.word = "";
    if (character === '"') this.text = "";
    else if (character === "{" || character === "[") this.open.push({ container: character === "{" ? {} : [] });
    else if (character === "}" || character === "]") this.complete(this.open.pop()?.container);
  }

  private complete(value: unknown): void {
    const top = this.open.at(-1);
    if (!top) {
      this.finished ??= value;
    } else if (!Array.isArray(top.container) && top.key === undefined) {
      top.key = String(value);
    } else {
      put(top, value);
      top.key = undefined;
    }
  }
}

function wordValue(word: string): unknown {
  if (word === "true" || word === "false") return word === "true";
  return Number.isFinite(Number(word)) ? Number(word) : null;
}
