// What the user has written and not sent or saved yet, as a window gives it into the main process's keeping.
import { type Static, Type } from "@sinclair/typebox";
import { Id, ImageAttachmentSchema, oneOf, orNull, request, SessionId, text, variant, whole } from "../schema";

const AttachmentSchema = Type.Union([
  variant("image", { name: text(), image: ImageAttachmentSchema }),
  variant("file", { name: text(), text: text() }),
  variant("paste", { text: text(), lines: whole(0) }),
]);

const EditsSchema = Type.Object({ text: text(), saved: text(), base: Id, lineBreak: oneOf(["\n", "\r\n"]) });

/** A message box's text and attachments go apart, so that a keystroke does not carry the images again. */
export const KeptDraftSchema = Type.Union([
  variant("text", { sessionId: orNull(Id), text: text() }),
  variant("attachments", { sessionId: orNull(Id), attachments: Type.Array(AttachmentSchema) }),
  variant("commit-message", { ...SessionId, text: Type.String() }),
  variant("edits", { ...SessionId, path: Id, edits: orNull(EditsSchema) }),
]);

export type KeptDraft = Static<typeof KeptDraftSchema>;
export type KeptEdits = Static<typeof EditsSchema>;

/** What a window takes over from one that has gone, or from the app's last run. */
export interface Resumption {
  readonly drafts: readonly KeptDraft[];
  /** The session to show. */
  readonly sessionId: string | null;
  readonly notices: readonly string[];
}

export const draftRequests = {
  /** An empty draft ends the keeping. */
  "drafts.keep": request({ draft: KeptDraftSchema }),
  /** For a panel's own window: the edits of the session's files. The windows that had them let them go. */
  "drafts.takeEdits": request(SessionId).answers<readonly KeptDraft[]>(),
  "window.resume": request({}).answers<Resumption>(),
};
