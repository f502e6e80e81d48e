// Gives this window's drafts into the main process's keeping, and takes over what a window that has gone left there.
import { useEffect, useEffectEvent } from "react";
import type { KeptDraft } from "../../shared/ipc";
import { unreachable } from "../../shared/unreachable";
import type { WindowActions } from "../actions";
import { numbered } from "../composer/attachments";
import { draftOf, onDraftChange, restoreDraft } from "../composer/drafts";
import { keepText } from "../composer/kept-text";
import { adoptEdits, dropDraft, editsOf, moveEdits, onEdits, takeAdopted } from "../files/file-drafts";
import { keepDraft } from "../keep-draft";
import {
  clearPanelDrafts,
  commitMessage,
  designComment,
  designImages,
  lineComments,
  movePanelDrafts,
  sideQuestion,
} from "../panel-drafts";
import { request } from "../request";
import type { Report } from "../ui";

/** A file's edits travel whole, so the pause after each sending grows with the file: a second for two megabytes. */
const CHARACTERS_PER_MS = 2000;

/** From now on, sends every change of a message box or an edited file to the main process. */
export function keepDrafts(): void {
  onDraftChange((sessionId, { text, attachments }, before) => {
    if (text !== before.text) keepText(sessionId);
    if (attachments !== before.attachments && attachments.length + before.attachments.length > 0) {
      keepDraft({ kind: "attachments", sessionId, attachments: [...attachments] });
    }
  });

  const pausing = new Map<string, { due: boolean }>();
  onEdits(function send(sessionId, path) {
    const key = JSON.stringify([sessionId, path]);
    const running = pausing.get(key);
    if (running) {
      running.due = true;
      return;
    }
    const [pause, sent] = [{ due: false }, editsOf(sessionId, path)];
    keepDraft({ kind: "edits", sessionId, path, edits: sent });
    pausing.set(key, pause);
    setTimeout(
      () => {
        pausing.delete(key);
        if (pause.due) send(sessionId, path);
      },
      (sent?.text.length ?? 0) / CHARACTERS_PER_MS,
    );
  });
}

/** Joins what this window has itself. Of two comments on one thing, its own comes first. */
async function adopt(draft: KeptDraft): Promise<void> {
  const joined = (text: string) => (own: string) => [text, own].filter(Boolean).join("\n\n");
  switch (draft.kind) {
    case "text":
      return restoreDraft(draft.sessionId, { text: draft.text, attachments: [] });
    case "attachments":
      return restoreDraft(draft.sessionId, { text: "", attachments: draft.attachments.map(numbered) });
    case "commit-message":
      return commitMessage.update(draft.sessionId, joined(draft.text));
    case "side-question":
      return sideQuestion.update(draft.sessionId, joined(draft.text));
    case "line-comments":
      return lineComments.update(draft.sessionId, (own) => [
        ...own,
        ...draft.comments.filter(({ path }) => !own.some((one) => one.path === path)),
      ]);
    case "design-comment":
      return designComment.update(draft.sessionId, (own) => own ?? draft.comment);
    case "design-images":
      return designImages.update(draft.sessionId, (own) => (own.length > 0 ? own : draft.images.map(numbered)));
    case "edits":
      if (draft.edits) await adoptEdits(draft.sessionId, draft.path, draft.edits);
      return;
    default:
      return unreachable(draft);
  }
}

export async function resume({ openSession, report }: Pick<WindowActions, "openSession" | "report">): Promise<void> {
  const { drafts, sessionId, notices } = await request("window.resume", {});
  const writes = draftOf(null).text !== "";
  await Promise.all(drafts.map(adopt));
  if (notices.length > 0) report(notices.join("\n\n"));
  if (sessionId === null || writes) return;
  // Both may take long, and whoever has begun a new task meanwhile goes on with that.
  const { text } = draftOf(null);
  await request("session.open", { sessionId });
  if (draftOf(null).text === text) openSession(sessionId);
}

export function useResume(actions: WindowActions): void {
  const start = useEffectEvent(() => resume(actions).catch(actions.report));
  useEffect(() => void start(), []);
}

async function takePanel(sessionId: string): Promise<void> {
  const drafts = await request("drafts.takePanel", { sessionId });
  await Promise.all(drafts.map(adopt));
}

/** A panel that gets a window of its own goes on there with what was begun in it. */
export function useDraftsAlong(sessionId: string, report: Report): void {
  useEffect(() => void takePanel(sessionId).catch(report), [sessionId, report]);
}

/** The session goes on under another id, with the panel as it is. */
export function takeAlong(from: string, to: string): void {
  moveEdits(from, to);
  movePanelDrafts(from, to);
}

/** The panel's own window has taken the file's edits, or with null what else was begun. */
export function letGo(sessionId: string, path: string | null): void {
  if (path === null) clearPanelDrafts(sessionId);
  else dropDraft(sessionId, path);
}

/** Opens a session's files with edits from before when it shows: tabs outlast neither the process nor a session's id. */
export function useReopenedEdits(shown: string | null, report: Report): void {
  useEffect(() => {
    if (shown === null) return;
    for (const path of takeAdopted(shown)) request("files.open", { sessionId: shown, path, lines: null }).catch(report);
  }, [shown, report]);
}
