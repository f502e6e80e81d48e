/*
 * Lists the messages at which a session can be forked and opens the new session once one is
 * clicked. The points come from a request made when the dialog opens; until they arrive, neither
 * the list nor the empty text shows. Each button shows just the first line of its message, after
 * leading blanks are cut.
 */
import { useCallback } from "react";
import type { SessionSummary } from "../../shared/workspaces";
import { useActions } from "../actions";
import { useT } from "../i18n";
import { request } from "../request";
import { forkSession } from "../transcript/fork";
import { Button, Dialog, Lines, useAction } from "../ui";
import { useAnswer } from "./use-answer";

export function ForkDialog({ session: { id: sessionId }, onClose }: { session: SessionSummary; onClose: () => void }) {
  const t = useT();
  const { openSession, report } = useActions();
  const { run, busy } = useAction();
  // Stays the same function until sessionId changes, so a render does not hand useAnswer a new
  // loader.
  const load = useCallback(() => request("session.forkPoints", { sessionId }), [sessionId]);
  const points = useAnswer(load, onClose);

  async function fork(entryId: string): Promise<void> {
    // When this rejects, the two steps below are skipped: the caller's catch reports it and the
    // list stays open.
    const forked = await forkSession({ sessionId, entryId, position: "before" });

    onClose();
    openSession(forked);
  }

  return (
    <Dialog
      wide
      title={t("fork.title")}
      subtitle={t("fork.subtitle")}
      footer={<Button onClick={onClose}>{t("common.cancel")}</Button>}
      onClose={onClose}
    >
      {points?.length === 0 && <p className="dim">{t("fork.empty")}</p>}
      {points && points.length > 0 && (
        <Lines role="group" aria-label={t("fork.messages")}>
          {points.map(({ entryId, text }) => (
            <button key={entryId} type="button" disabled={busy} onClick={() => run(() => fork(entryId).catch(report))}>
              <span className="cut">{text.trimStart().split("\n", 1)[0]}</span>
            </button>
          ))}
        </Lines>
      )}
    </Dialog>
  );
}
