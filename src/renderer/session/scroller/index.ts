export { type DrawnRow, type Plan, Scroller } from "./scroller";
