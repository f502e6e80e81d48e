export { Composer } from "./Composer";
export type { ModelControl } from "./controls";
export { FailureLine, isMessageBox } from "./MessageBox";
