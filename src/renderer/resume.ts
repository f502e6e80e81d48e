// Gives this window's drafts into the main process's keeping, and takes over what a window that has gone left there.
import { useEffect, useEffectEvent } from "react";
import type { KeptDraft } from "../shared/ipc";
import { unreachable } from "../shared/unreachable";
import type { Report, WindowActions } from "./actions";
import { updateChangesView } from "./panel/changes-view";
import { adoptEdits, editsOf, onEdits, takeAdopted } from "./panel/file-drafts";
import { request } from "./request";
import { numbered } from "./session/attachments";
import { type DraftKey, draftOf, onDraftChange, restoreDraft } from "./session/drafts";

/** A file's edits travel whole, so the pause after each sending grows with the file: a second for two megabytes. */
const CHARACTERS_PER_MS = 2000;

function keep(draft: KeptDraft): void {
  request("drafts.keep", { draft }).catch((error: unknown) => console.error("A draft was not kept", error));
}

const onTheWay = new Set<{ readonly key: DraftKey; readonly text: string }>();

function keepText(key: DraftKey): void {
  const texts = [...[...onTheWay].filter((message) => message.key === key), draftOf(key)].map(({ text }) => text);
  keep({ kind: "text", sessionId: key, text: texts.filter(Boolean).join("\n\n") });
}

/** A message that has left its box may wait long, as for a question of trust. Gives the function for when it is over. */
export function keepOnTheWay(key: DraftKey, text: string): () => void {
  const message = { key, text };
  onTheWay.add(message);
  return () => {
    onTheWay.delete(message);
    keepText(key);
  };
}

/** For as long as its dialog is open. */
export function useKeptCommitMessage(sessionId: string, text: string): void {
  useEffect(() => keep({ kind: "commit-message", sessionId, text }), [sessionId, text]);
  useEffect(() => () => keep({ kind: "commit-message", sessionId, text: "" }), [sessionId]);
}

export function keepDrafts(): void {
  onDraftChange((sessionId, { text, attachments }, before) => {
    if (text !== before.text) keepText(sessionId);
    if (attachments !== before.attachments && attachments.length + before.attachments.length > 0) {
      keep({ kind: "attachments", sessionId, attachments: [...attachments] });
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
    keep({ kind: "edits", sessionId, path, edits: sent });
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

async function adopt(draft: KeptDraft): Promise<void> {
  switch (draft.kind) {
    case "text":
      return restoreDraft(draft.sessionId, { text: draft.text, attachments: [] });
    case "attachments":
      return restoreDraft(draft.sessionId, { text: "", attachments: draft.attachments.map(numbered) });
    case "commit-message":
      return updateChangesView(draft.sessionId, (view) => ({ ...view, refusedMessage: draft.text }));
    case "edits":
      if (draft.edits) await adoptEdits(draft.sessionId, draft.path, draft.edits);
      return;
    default:
      return unreachable(draft);
  }
}

export async function resume({ openSession, report }: WindowActions): Promise<void> {
  const { drafts, sessionId, notices } = await request("window.resume", {});
  await Promise.all(drafts.map(adopt));
  if (notices.length > 0) report(notices.join("\n\n"));
  if (sessionId !== null) openSession(sessionId);
}

export function useResume(actions: WindowActions): void {
  const start = useEffectEvent(() => resume(actions).catch(actions.report));
  useEffect(() => void start(), []);
}

/** Tabs outlast neither the process nor a session's id, so files with edits from before open again when it shows. */
export function useReopenedEdits(shown: string | null, report: Report): void {
  useEffect(() => {
    if (shown === null) return;
    for (const path of takeAdopted(shown)) request("files.open", { sessionId: shown, path, lines: null }).catch(report);
  }, [shown, report]);
}
