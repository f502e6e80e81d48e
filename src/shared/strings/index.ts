// The interface's texts in both languages.
import { en } from "./en";
import { zhCN } from "./zh-CN";

export type Language = "en" | "zh-CN";
export type StringKey = keyof typeof en;
export type StringValues = Readonly<Record<string, string | number | null | undefined>>;
export type Translate = (key: StringKey, values?: StringValues) => string;

export const tables: Readonly<Record<Language, Readonly<Record<StringKey, string>>>> = { en, "zh-CN": zhCN };

/** The key's text with its placeholders filled; one without a value stays as written. */
export function translate(language: Language, key: StringKey, values?: StringValues): string {
  const text: string | undefined = tables[language][key];
  if (text === undefined) throw new Error(`The ${language} texts have no "${key}".`);
  if (!values) return text;
  return text.replace(/\{(\w+)\}/g, (written, name: string) =>
    String((Object.hasOwn(values, name) ? values[name] : null) ?? written),
  );
}

/** Sentences one after the other. A Chinese full stop brings its own space, so no blank follows it. */
export function joinSentences(sentences: readonly (string | false | null)[]): string {
  return sentences.reduce<string>((text, next) => {
    if (!next) return text;
    return text === "" || /[。！？]$/.test(text) ? text + next : `${text} ${next}`;
  }, "");
}
