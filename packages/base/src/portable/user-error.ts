// Errors that tell the user something, and how their sentences become text.
import { SENTENCES, type Sentence, type SentenceValues } from "./sentences";
import { isRecord } from "./values";

/** Also of what a session file or an extension gives. */
export function isSentence(value: unknown): value is Sentence {
  if (!isRecord(value)) return typeof value === "string";
  const { key, values = {} } = value;
  if (typeof key !== "string" || !Object.hasOwn(SENTENCES, key) || !isRecord(values)) return false;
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

/** The sentences in English. */
export function inEnglish(sentences: readonly Sentence[]): string {
  return joinSentences(
    sentences.map((each) => (typeof each === "string" ? each : fillText(SENTENCES[each.key], each.values ?? {}))),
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

/** What anything that was thrown tells the user. */
export function sentencesOf(error: unknown): readonly Sentence[] {
  if (error instanceof UserError) return error.sentences;
  if (!(error instanceof Error)) return [String(error)];
  // Not by its code: the system also says ENOSPC when it has run out of file watchers.
  return /^(ENOSPC: no space|EDQUOT)/.test(error.message) ? [{ key: "failure.diskFull" }] : [error.message];
}

/** The sentence of anything that was thrown, in English. */
export function errorMessage(error: unknown): string {
  return inEnglish(sentencesOf(error));
}
