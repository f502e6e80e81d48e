export { MATCH_LIMIT } from "./ranges";
export { Search, type Searched } from "./search";
