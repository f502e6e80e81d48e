export { CodeEditor, diskText } from "./CodeEditor";
