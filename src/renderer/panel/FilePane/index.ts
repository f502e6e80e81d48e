export { FilePane } from "./FilePane";
