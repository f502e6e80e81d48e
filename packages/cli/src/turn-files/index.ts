export { TurnFiles } from "./turn-files";
