export { indices } from "./rows";
export { type Bookmark, type Plan, Scroller } from "./scroller";
