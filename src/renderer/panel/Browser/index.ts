export { BrowserPane } from "./Browser";
