export { Composer } from "./Composer";
export type { ModelControl, QueueAction } from "./controls";
export { FailureLine } from "./MessageBox";
