export { type CallPermit, type CallScope, ToolCalls } from "./tool-calls";
export {
  declarationOf,
  isReadOnly,
  isScriptable,
  SCRIPT_TOOL,
  SEARCH_TOOL,
  type Tool,
  Toolbox,
  type ToolChoice,
} from "./toolbox";
