import { createContext, type ReactNode, use, useMemo } from "react";
import { type Language, type Translate, translate } from "../shared/strings";

const LanguageContext = createContext<Language>("en");

export function LanguageProvider({ language, children }: { language: Language; children: ReactNode }) {
  return <LanguageContext value={language}>{children}</LanguageContext>;
}

/** The lookup of the window's language; its identity changes only with the language. */
export function useT(): Translate {
  const language = use(LanguageContext);
  return useMemo<Translate>(() => (key, values) => translate(language, key, values), [language]);
}
