// The interface's texts in both languages.
import { fillText, joinSentences, type Sentence } from "@tolvan-ai/base/portable";
import { en } from "./en";
import { zhCN } from "./zh-CN";

export { joinSentences } from "@tolvan-ai/base/portable";

export type Language = "en" | "zh-CN";
export type StringKey = keyof typeof en;
export type StringValues = Readonly<Record<string, string | number | null | undefined>>;
export type Translate = (key: StringKey, values?: StringValues) => string;

export const tables: Readonly<Record<Language, Readonly<Record<StringKey, string>>>> = { en, "zh-CN": zhCN };

/** The key's text with its placeholders filled; one without a value stays as written. */
export function translate(language: Language, key: StringKey, values?: StringValues): string {
  const text: string | undefined = tables[language][key];
  if (text === undefined) throw new Error(`The ${language} texts have no "${key}".`);
  return values ? fillText(text, values) : text;
}

/** Things in a row, as they stand within a sentence. */
export function listInWords(things: readonly Sentence[], t: Translate): string {
  return things.map((each) => inWords([each], t)).join(t("common.comma"));
}

/** Users' own titles in a row, each marked off from the sentence that they stand in. */
export function listTitles(titles: readonly string[], t: Translate): string {
  return titles.map((title) => `“${title}”`).join(t("common.comma"));
}

/** What an error or a failed reply tells the user, in the language of `t`. */
export function inWords(sentences: readonly Sentence[], t: Translate): string {
  return joinSentences(sentences.map((each) => (typeof each === "string" ? each : t(each.key, each.values))));
}
