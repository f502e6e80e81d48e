export { MATCH_LIMIT } from "./ranges";
export { Search, type Searched } from "./search";
export { copiedText, type Showing } from "./shown-text";
