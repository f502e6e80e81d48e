export { shownLines } from "./copying";
export { Markdown } from "./Markdown";
export { plainText } from "./plain-text";
