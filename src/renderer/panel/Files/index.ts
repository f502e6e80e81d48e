export { FilesPane } from "./Files";
