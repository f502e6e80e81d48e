export { ChangesDiff, type HunkAction, type LineComment } from "./ChangesDiff";
