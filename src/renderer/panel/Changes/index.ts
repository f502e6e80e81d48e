export { ChangesPane } from "./Changes";
