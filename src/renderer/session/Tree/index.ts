export { TreeTitle } from "./TreeTitle";
export { TreeView } from "./TreeView";
