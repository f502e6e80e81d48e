export { indices } from "./rows";
export { type Plan, Scroller } from "./scroller";
