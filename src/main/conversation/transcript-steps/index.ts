// What a tool call's row says: the step it is, and what it keeps of the output.
export { withoutScheme } from "./browser";
export { endStep } from "./end";
export { contentText, fullOutputPath, isOutputFile, outputCut, tail } from "./output";
export { callTarget, firstLine, startStep } from "./start";
