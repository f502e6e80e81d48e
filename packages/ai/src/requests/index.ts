// Requests to providers: a reply, whole or as events, and the list of models.
export type { Endpoint } from "./http";
export { listModels, listRequest } from "./model-list";
export { type ReplyRequest, requestReply, streamReply } from "./reply";
export { type Outgoing, transportFor } from "./transport";
