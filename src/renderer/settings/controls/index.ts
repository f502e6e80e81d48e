// What every settings page is built from.
export { Choice, type ChoiceOption, TextField, Toggle } from "./Controls";
export { FootNote, Page, SettingRow, SettingsSection, SettingsTable } from "./Settings";
export {
  Inherits,
  ProjectLine,
  type Scope,
  ScopeControl,
  SharedChoice,
  SharedText,
  SharedToggle,
  scopedValue,
} from "./Shared";
export { useFieldFocus } from "./use-field-focus";
export { type PageData, usePageData } from "./use-page-data";
