// What the user has begun to write in the panel. It outlasts a look at another tab, and the main process keeps it for when
// the window has gone.
import type { KeptDraft, PanelDraft } from "../shared/ipc";
import { keepDraft } from "./keep-draft";
import { createSessionStore, type SessionStore } from "./session-store";

type Kept<Kind> = Extract<PanelDraft, { kind: Kind }>;
export type LineDraft = Kept<"line-comments">["comments"][number];
export type DesignDraft = NonNullable<Kept<"design-comment">["comment"]>;
type DraftImage = Kept<"design-images">["images"][number] & { readonly id: number };

function createDraftStore<Value>(
  none: Value,
  keptAs: (sessionId: string, value: Value) => KeptDraft,
): SessionStore<Value> & { readonly clear: (sessionId: string) => void } {
  const { read, update, useValue } = createSessionStore(none);
  function change(sessionId: string, next: (value: Value) => Value): void {
    update(sessionId, next);
    keepDraft(keptAs(sessionId, read(sessionId)));
  }
  return { read, update: change, useValue, clear: (sessionId) => change(sessionId, () => none) };
}

export const commitMessage = createDraftStore("", (sessionId, text) => ({ kind: "commit-message", sessionId, text }));

export const sideQuestion = createDraftStore("", (sessionId, text) => ({ kind: "side-question", sessionId, text }));

/** One for each file. */
export const lineComments = createDraftStore<readonly LineDraft[]>([], (sessionId, comments) => ({
  kind: "line-comments",
  sessionId,
  comments: [...comments],
}));

export const designComment = createDraftStore<DesignDraft | null>(null, (sessionId, comment) => ({
  kind: "design-comment",
  sessionId,
  comment,
}));

export const designImages = createDraftStore<readonly DraftImage[]>([], (sessionId, images) => ({
  kind: "design-images",
  sessionId,
  images: [...images],
}));

export function clearPanelDrafts(sessionId: string): void {
  for (const { clear } of [commitMessage, sideQuestion, lineComments, designComment, designImages]) clear(sessionId);
}
