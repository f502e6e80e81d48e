// Every request a page may send: its parameters as a schema, its answer as a type. The page imports only the types.
import type { Static } from "@sinclair/typebox";
import { joinTables } from "../join-tables";
import { appRequests } from "./app";
import { browserRequests } from "./browser";
import { designRequests } from "./design";
import { draftRequests } from "./drafts";
import { extensionRequests } from "./extensions";
import { filesRequests } from "./files";
import { gitRequests } from "./git";
import { modelRequests } from "./models";
import { panelRequests } from "./panel";
import { serverRequests } from "./servers";
import { sessionRequests } from "./session";
import { sessionListRequests } from "./session-list";
import { settingsRequests } from "./settings";
import { terminalRequests } from "./terminal";
import { workspaceRequests } from "./workspace";

export { DesignCommentSchema } from "./design";
export { type KeptDraft, KeptDraftSchema, type KeptEdits, type PanelDraft, type Resumption } from "./drafts";
export { ServerSpecSchema } from "./servers";
export { CommentSchema } from "./session";

/**
 * A request module takes part only once its table is listed here; the names and types below all
 * derive from this value.
 */
export const requestSchemas = joinTables([
  appRequests,
  draftRequests,
  workspaceRequests,
  sessionListRequests,
  sessionRequests,
  panelRequests,
  designRequests,
  terminalRequests,
  browserRequests,
  gitRequests,
  filesRequests,
  modelRequests,
  settingsRequests,
  extensionRequests,
  serverRequests,
]);

/**
 * Taken from the value, so a new entry in a table needs no second declaration.
 */
type Requests = typeof requestSchemas;

export type RequestName = keyof Requests;
/**
 * Derived from the same schema that describes the parameters at run time, so the two cannot drift
 * apart.
 */
export type RequestParams<Name extends RequestName> = Static<Requests[Name]["params"]>;
/**
 * The answer's type sits inside a tuple. NonNullable strips only the outer undefined or null, and
 * `[0]` then takes the type out, so "session.branch" keeps its `string | null`.
 */
export type RequestAnswer<Name extends RequestName> = NonNullable<Requests[Name]["answer"]>[0];
