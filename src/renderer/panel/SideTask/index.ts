export { SideTaskPane } from "./SideTask";
