export { type CallPermit, type CallScope, ToolCalls } from "./tool-calls";
export {
  declarationOf,
  isReadOnly,
  SCRIPT_TOOL,
  SEARCH_TOOL,
  type Tool,
  Toolbox,
  type ToolChoice,
} from "./toolbox";
