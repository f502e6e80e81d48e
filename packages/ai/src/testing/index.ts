export { playKorrin, playOpenRouter } from "./accounts";
export {
  type InstallOptions,
  type ModelServer,
  type Responder,
  type ScriptedModel,
  startModelServer,
} from "./model-server";
export {
  contextTooLong,
  createHold,
  type Hold,
  type RecordedMessage,
  type RecordedRequest,
  type Reply,
  type ReplyScript,
  rateLimited,
  type ScriptedApi,
  type ScriptedCall,
  toolCall,
} from "./script";
