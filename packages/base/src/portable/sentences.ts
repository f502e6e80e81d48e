// What the user is told: in English, and by a key under which the interface has it in its other languages.

export const BASE_SENTENCES = {
  "failure.diskFull": "The disk is full. Free some space, then try again.",
  "failure.permissionDenied": "Permission denied for {path}.",
  "failure.readOnlyDisk": "{path} is on a read-only disk.",
  "failure.inUse": "{path} is in use by another program.",
  "failure.exists": "{path} already exists.",
  "failure.nameTooLong": "The name {path} is too long.",
  "failure.diskFault": "The disk failed to read or write {path}.",
  "failure.tooManyOpen": "Too many files are open on this computer. Close some programs, then try again.",
  "failure.nothingThere": "{path} does not exist.",
  "failure.isFolder": "{path} is a folder, not a file.",
  "failure.notRegular": "{path} is a device or a pipe, not a regular file.",
  "failure.fileTooLarge": "{path} is larger than {limit} bytes.",
  "failure.fileEndless": "{path} does not come to an end.",
  "failure.deadLink": "{path} is a link to {target}, where nothing is.",
  "failure.unread": "{path} cannot be read.",
  "failure.notJson": "{path} is not valid JSON.",
  "failure.notJsonAt": "{path} is not valid JSON (line {line}).",
  "failure.notJsonObject": "{path} is not a JSON object.",
  "failure.jsonTooDeep": "{path} is nested more than {levels} levels deep.",
};

/** English by key: this table, and those of the packages and the interface that have loaded. */
export const ENGLISH: Readonly<Record<string, string>> = { ...BASE_SENTENCES };

/** Adds a table of sentences, whose type its file adds to `Sentences`. Texts that are only for a model belong in none. */
export function addSentences<Table extends Readonly<Record<string, string>>>(table: Table): Table {
  Object.assign(ENGLISH, table);
  return table;
}

type Table = typeof BASE_SENTENCES;
export interface Sentences extends Table {}

export type SentenceKey = keyof Sentences;
export type SentenceValues = Readonly<Record<string, string | number | null | undefined>>;

/** One of those texts, or the words of a program or a provider, which are shown as they came. */
export type Sentence = string | { readonly key: SentenceKey; readonly values?: SentenceValues };
