export { type CallPermit, type CallScope, ToolCalls } from "./tool-calls";
export { declarationOf, isReadOnly, type Tool, Toolbox, type ToolChoice } from "./toolbox";
