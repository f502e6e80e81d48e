// Which language the interface speaks.
import type { LanguageSetting } from "../../shared/settings";
import type { Language } from "../../shared/strings";

/**
 * The interface language for a setting. Of the system's preferred languages only the first counts; every Chinese one
 * gets Simplified Chinese.
 */
export function resolveLanguage(setting: LanguageSetting, preferred: readonly string[]): Language {
  if (setting !== "system") return setting;
  return preferred[0]?.toLowerCase().startsWith("zh") ? "zh-CN" : "en";
}
