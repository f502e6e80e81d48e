// Finding and starting the user's external editor.
export { chooseEditor, detectEditors } from "./detect";
export { EDITOR_TARGET_VARIABLE, type EditorLaunch, editorLaunch, editorShellLine, startEditor } from "./launch";
