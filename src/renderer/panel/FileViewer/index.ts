export { FileViewer } from "./FileViewer";
