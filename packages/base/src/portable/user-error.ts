// Errors that tell the user something, and how their sentences become text.
import { ENGLISH, type Sentence, type SentenceKey, type SentenceValues } from "./sentences";
import { isRecord } from "./values";

/** Also of what a session file or an extension gives. */
export function isSentence(value: unknown): value is Sentence {
  if (!isRecord(value)) return typeof value === "string";
  const { key, values = {} } = value;
  if (typeof key !== "string" || !Object.hasOwn(ENGLISH, key) || !isRecord(values)) return false;
  return Object.values(values).every((each) => each == null || ["string", "number"].includes(typeof each));
}

/** Fills placeholders once, from left to right; one without a value stays as written. */
export function fillText(text: string, values: SentenceValues): string {
  return text.replace(/\{(\w+)\}/g, (written, name: string) =>
    String((Object.hasOwn(values, name) ? values[name] : null) ?? written),
  );
}

/** Sentences one after the other. A Chinese full stop brings its own space, so no blank follows it. */
export function joinSentences(sentences: readonly (string | false | null)[]): string {
  return sentences.reduce<string>((text, next) => {
    if (!next) return text;
    if (text === "" || /[。！？：]$/.test(text)) return text + next;
    return `${text}${/[.!?:…]$/.test(text) ? "" : "."} ${next}`;
  }, "");
}

/** Puts sentences into the words of one language. */
export type InWords = (sentences: readonly Sentence[]) => string;

/** The sentences in English. */
export function inEnglish(sentences: readonly Sentence[]): string {
  return joinSentences(
    sentences.map((each) =>
      typeof each === "string" ? each : fillText(ENGLISH[each.key] ?? each.key, each.values ?? {}),
    ),
  );
}

/** An error for the user. Its message is English; by its sentences it can be told in each language of the interface. */
export class UserError extends Error {
  readonly sentences: readonly Sentence[];

  constructor(...sentences: readonly Sentence[]) {
    super(inEnglish(sentences));
    this.sentences = sentences;
  }
}

/** Not by its code: the system also says ENOSPC when it has run out of file watchers. */
const DISK_FULL = /^(ENOSPC: no space|EDQUOT)/;

const SYSTEM_FAILURES: ReadonlyMap<string, SentenceKey> = new Map([
  ["EACCES", "failure.permissionDenied"],
  ["EPERM", "failure.permissionDenied"],
  ["EROFS", "failure.readOnlyDisk"],
  ["EBUSY", "failure.inUse"],
  ["ETXTBSY", "failure.inUse"],
  ["EEXIST", "failure.exists"],
  ["ENOENT", "failure.nothingThere"],
  ["ENAMETOOLONG", "failure.nameTooLong"],
  ["EIO", "failure.diskFault"],
]);

/** What a failed call of the file system tells the user; undefined for any other error. */
function systemSentence(error: Error): Sentence | undefined {
  if (DISK_FULL.test(error.message)) return { key: "failure.diskFull" };
  const [, code = "", path] = /^(E[A-Z]+): [^,]+, \w+(?: '(.+?)'(?: -> '.+')?)?$/s.exec(error.message) ?? [];
  if (code === "EMFILE" || code === "ENFILE") return { key: "failure.tooManyOpen" };
  const key = SYSTEM_FAILURES.get(code);
  return key && path !== undefined ? { key, values: { path } } : undefined;
}

/** What anything that was thrown tells the user. */
export function sentencesOf(error: unknown): readonly Sentence[] {
  if (error instanceof UserError) return error.sentences;
  if (!(error instanceof Error)) return [String(error)];
  return [systemSentence(error) ?? error.message];
}

/** The sentence of anything that was thrown, in English. Logs and models get the system's own words. */
export function errorMessage(error: unknown): string {
  const isRaw = error instanceof Error && !(error instanceof UserError) && !DISK_FULL.test(error.message);
  return isRaw ? error.message : inEnglish(sentencesOf(error));
}
