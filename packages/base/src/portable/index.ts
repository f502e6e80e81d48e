export { isThisComputer, namesUser } from "./addresses";
export { parseJson, readableJson, tryParseJson } from "./json";
export { MAKER, type Maker } from "./maker";
export { withFewMarks } from "./marks";
export { addSentences, BASE_SENTENCES, type Sentence, type SentenceKey, type Sentences } from "./sentences";
export { TaskQueue, TaskQueues } from "./task-queue";
export {
  errorMessage,
  fillText,
  type InWords,
  inEnglish,
  isSentence,
  joinSentences,
  sentencesOf,
  UserError,
} from "./user-error";
export { errorCode, isMissing, isRecord, once, ownValue, setOwnValue, startOf } from "./values";
export { limitedSignal, MAX_TIMER_MS, rejectOnAbort, unlessAborted, within } from "./waiting";
