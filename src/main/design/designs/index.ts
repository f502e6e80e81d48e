// A session's designs. They have no files: they are replayed from the tool calls and entries of the current branch.
export { applyEdits, slideCount, summarize } from "./html";
export {
  type DesignReplay,
  designsState,
  replayBranch,
  replayCall,
  replayFrom,
  undoBlockers,
} from "./replay";
export {
  DESIGN_CHANGES,
  DESIGN_EDIT_TOOL_NAME,
  DESIGN_LAYOUT_ENTRY,
  DESIGN_READ_TOOL_NAME,
  DESIGN_SCREENSHOT_TOOL_NAME,
  DESIGN_SNAPSHOT_ENTRY,
  DESIGN_UNDO_ENTRY,
  DESIGN_WRITE_TOOL_NAME,
  designViewports,
  readEditArgs,
  readSnapshot,
  readWriteArgs,
} from "./shapes";
export { DesignStore } from "./store";
