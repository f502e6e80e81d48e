// What every settings page is built from.
export { Choice, TextField, Toggle } from "./Controls";
export { FileErrors, FileErrorsNote } from "./FileErrors";
export type { SettingsPageProps } from "./page-props";
export { FootNote, Page, SettingRow, SettingsSection, SettingsTable } from "./Settings";
export {
  ProjectLine,
  type Scope,
  ScopeControl,
  SharedChoice,
  SharedText,
  SharedToggle,
  scopedValue,
} from "./Shared";
export { useFieldFocus } from "./use-field-focus";
export { usePageData } from "./use-page-data";
