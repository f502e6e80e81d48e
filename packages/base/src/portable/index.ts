export { parseJson, tryParseJson } from "./json";
export { MAKER, type Maker } from "./maker";
export { TaskQueue, TaskQueues } from "./task-queue";
export { errorCode, errorMessage, isMissing, isRecord, once, ownValue, setOwnValue } from "./values";
export { rejectOnAbort, unlessAborted, within } from "./waiting";
