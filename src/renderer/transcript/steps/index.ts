export { groupLine, groupRows, hasFailed, isRunning, type Step, type StepGroupRow, sameSteps, toolsOf } from "./group";
export { StepGroup } from "./StepGroup";
export { StatusMark } from "./StepLine";
export { StepRow } from "./StepRow";
export { StepOutputs } from "./step-outputs";
export {
  changeOf,
  editsText,
  firstLine,
  lineFacts,
  NOTABLE_MS,
  type StepText,
  shownOutput,
  stepText,
  thinkingTitle,
  thoughtLine,
} from "./step-text";
export { ThinkingBlock } from "./Thought";
export { toolLabel } from "./tool-label";
export { useAtEnd } from "./use-at-end";
