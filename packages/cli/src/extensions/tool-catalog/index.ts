// The tools that are not declared with each request: how they are found, written down and told to the model.
export { type Note, noteMessage, tellAgain, toldNotes } from "./notes";
export { findTools, NOTHING_FOUND, outagesOf } from "./search";
export { signatureOf } from "./signature";
