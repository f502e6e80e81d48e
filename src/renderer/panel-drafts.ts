// What the user has begun to write in the panel. It outlasts a look at another tab, and the main process keeps it for when
// the window has gone.
import type { KeptDraft, PanelDraft } from "../shared/ipc";
import { keepDraft } from "./keep-draft";
import { createSessionStore, type SessionStore } from "./session-store";

type Kept<Kind> = Extract<PanelDraft, { kind: Kind }>;
export type LineDraft = Kept<"line-comments">["comments"][number];
export type DesignDraft = NonNullable<Kept<"design-comment">["comment"]>;
type DraftImage = Kept<"design-images">["images"][number] & { readonly id: number };

interface DraftMoves {
  readonly clear: (sessionId: string) => void;
  /** Unless the other session has one of its own. */
  readonly move: (from: string, to: string) => void;
}

function createDraftStore<Value>(
  none: Value,
  keptAs: (sessionId: string, value: Value) => KeptDraft,
): SessionStore<Value> & DraftMoves {
  const { read, update, useValue } = createSessionStore(none);
  function change(sessionId: string, next: (value: Value) => Value): void {
    update(sessionId, next);
    keepDraft(keptAs(sessionId, read(sessionId)));
  }
  const clear = (sessionId: string) => change(sessionId, () => none);
  function move(from: string, to: string): void {
    if (read(from) === none || read(to) !== none) return;
    change(to, () => read(from));
    clear(from);
  }
  return { read, update: change, useValue, clear, move };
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

/** The session goes on under another id. Its designs do not, so what was begun on them stays. */
export function movePanelDrafts(from: string, to: string): void {
  for (const { move } of [commitMessage, sideQuestion, lineComments]) move(from, to);
}
