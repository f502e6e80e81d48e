export { DesignPane } from "./Design";
