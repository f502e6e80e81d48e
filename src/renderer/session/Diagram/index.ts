export { DiagramBlock } from "./DiagramBlock";
