export { TerminalPane } from "./Terminal";
