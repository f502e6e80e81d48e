// What the user has written and not sent or saved yet, as a window gives it into the main process's keeping.
import { type Static, Type } from "@sinclair/typebox";
import {
  Id,
  ImageAttachmentSchema,
  LineNumber,
  oneOf,
  orNull,
  request,
  SessionId,
  text,
  variant,
  whole,
} from "../schema";
import { DesignBoard } from "./design";

const AttachedImage = variant("image", { name: text(), image: ImageAttachmentSchema });
const AttachmentSchema = Type.Union([
  AttachedImage,
  variant("file", { name: text(), text: text() }),
  variant("paste", { text: text(), lines: whole(0) }),
]);

const EditsSchema = Type.Object({ text: text(), saved: text(), base: Id, lineBreak: oneOf(["\n", "\r\n"]) });

const LineCommentSchema = Type.Object({
  path: Id,
  span: Type.Object({ side: oneOf(["old", "new"]), start: LineNumber, end: LineNumber }),
  /** As it was when the user picked it: the agent may change the file while they write. */
  code: Type.Array(text()),
  text: text(),
});

const DesignCommentSchema = Type.Object({
  design: Id,
  title: text(),
  board: DesignBoard,
  element: Type.Object({
    selector: text(),
    html: text(),
    /** In its page's pixels. */
    box: Type.Object({ x: Type.Number(), y: Type.Number(), width: Type.Number(), height: Type.Number() }),
  }),
  text: text(),
});

/** A box's text and its images go apart, so that a keystroke does not carry the images again. */
export const KeptDraftSchema = Type.Union([
  variant("text", { sessionId: orNull(Id), text: text() }),
  variant("attachments", { sessionId: orNull(Id), attachments: Type.Array(AttachmentSchema) }),
  variant("commit-message", { ...SessionId, text: text() }),
  variant("side-question", { ...SessionId, text: text() }),
  variant("line-comments", { ...SessionId, comments: Type.Array(LineCommentSchema) }),
  variant("design-comment", { ...SessionId, comment: orNull(DesignCommentSchema) }),
  variant("design-images", { ...SessionId, images: Type.Array(AttachedImage) }),
  variant("edits", { ...SessionId, path: Id, edits: orNull(EditsSchema) }),
]);

export type KeptDraft = Static<typeof KeptDraftSchema>;
/** What was begun in a session's panel. */
export type PanelDraft = Exclude<KeptDraft, { kind: "text" | "attachments" }>;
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
  /** For a panel's own window: what was begun in the session's panel. The windows that had it let it go. */
  "drafts.takePanel": request(SessionId).answers<readonly KeptDraft[]>(),
  /** The session's files with unsaved edits, in whichever window. */
  "drafts.editedPaths": request(SessionId).answers<readonly string[]>(),
  "window.resume": request({}).answers<Resumption>(),
};
