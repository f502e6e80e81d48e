export { Extensions } from "./extensions";
