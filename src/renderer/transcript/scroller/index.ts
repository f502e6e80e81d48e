export { type Plan, Scroller } from "./scroller";
