export { Composer } from "./Composer";
export type { ComposerProps, ModelControl, QueueAction, RunControls } from "./controls";
export { FailureLine } from "./MessageBox";
