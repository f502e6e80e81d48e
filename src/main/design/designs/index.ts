// A session's designs. They have no files: they are replayed from the tool calls and entries of the current branch.
export { applyEdits, boardOf, slideCount, summarize } from "./html";
export {
  type DesignReplay,
  designsState,
  replayBranch,
  undoBlockers,
} from "./replay";
export {
  ARTBOARD_KEY_LIMIT,
  DESIGN_CALL_ENTRY,
  DESIGN_EDIT_TOOL_NAME,
  DESIGN_HEAD,
  DESIGN_LAYOUT_ENTRY,
  DESIGN_READ_TOOL_NAME,
  DESIGN_SCREENSHOT_TOOL_NAME,
  DESIGN_SNAPSHOT_ENTRY,
  DESIGN_UNDO_ENTRY,
  DESIGN_WRITE_TOOL_NAME,
  DesignName,
  designViewports,
  EditArgs,
  MAX_DESIGNS,
  readEditArgs,
  readWriteArgs,
  TITLE_LIMIT,
  WriteArgs,
} from "./shapes";
export { DesignStore } from "./store";
