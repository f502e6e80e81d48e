export { detectEditors, editorCommand } from "./detect";
export { EDITOR_TARGET_VARIABLE, type EditorLaunch, editorLaunch, editorShellLine, startEditor } from "./launch";
