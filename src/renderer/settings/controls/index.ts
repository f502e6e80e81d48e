// What every settings page is built from.
export { Choice, TextField, Toggle } from "./Controls";
export { Disclosure } from "./Disclosure";
export { FileErrors, FileErrorsNote } from "./FileErrors";
export { PickList, PickRow } from "./PickList";
export type { SettingsPageProps } from "./page-props";
export {
  Figure,
  Figures,
  FootNote,
  Page,
  PathList,
  SettingRow,
  SettingsSection,
  SettingsTable,
  TextBlock,
} from "./Settings";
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
