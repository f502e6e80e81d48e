// The messages that wait for the agent.
import { withoutFiles } from "@tolvan-ai/cli/attached-files";
import { CornerDownRight, Pencil, SendHorizontal, X } from "lucide-react";
import type { RequestParams } from "../../shared/ipc";
import { takeBack } from "../composer/drafts";
import { useT } from "../i18n";
import { request } from "../request";
import { useSession } from "../streams";
import { Badge, Button, Column, IconButton, Mark, useReport } from "../ui";
import "./WaitingMessages.css";

/**
 * Draws nothing until the session's snapshot is there, and nothing while both queues are empty.
 */
export function WaitingMessages({ sessionId }: { sessionId: string }) {
  const t = useT();
  const report = useReport();
  const snapshot = useSession(sessionId);
  if (!snapshot) return null;
  const { queue, activity } = snapshot;
  // Steering messages come first, and place counts on through both lists. With two steering and
  // one follow-up, places 0 and 1 are steering and place 2 is not.
  const messages = [...queue.steering, ...queue.followUp].map((text, place) => ({
    text,
    place,
    steer: place < queue.steering.length,
  }));
  if (messages.length === 0) return null;
  // Every action takes this path: the queue answers with the texts it gave up, and takeBack puts
  // them into the session's box ahead of what is already there. A failure is only reported.
  const take = (action: RequestParams<"session.queue">["action"]) =>
    void request("session.queue", { sessionId, action }).then((taken) => takeBack(sessionId, taken), report);
  // A lone message gets its own buttons. From two on the rows have none, and the one offer is to
  // take all of them back together.
  return (
    <div className="queue">
      <Column>
        <ul aria-label={t("composer.queueLabel")}>
          {messages.map(({ text, place, steer }) => (
            <li key={place} className="queue-row">
              <Mark className="dim">
                <CornerDownRight />
              </Mark>
              <Badge>{t(steer ? "composer.steering" : "composer.queued")}</Badge>
              <span className="gap cut">{summary(text)}</span>
              {messages.length === 1 && (
                <RowActions
                  // During a compaction it would only wait again.
                  sendable={!steer && activity.kind !== "compacting"}
                  onAct={(kind) => take({ kind, steer, text })}
                />
              )}
            </li>
          ))}
        </ul>
        {messages.length > 1 && (
          <div className="queue-row queue-together">
            <span className="gap cut faint">{t("composer.queueTogether")}</span>
            <Button small variant="quiet" onClick={() => take({ kind: "take-all" })}>
              {t("composer.queueTakeAll")}
            </Button>
          </div>
        )}
      </Column>
    </div>
  );
}

/** The user's own words, then the names of what is attached. */
function summary(message: string): string {
  // The attachments are written into the message itself, so they are split off before it is shown.
  const { text, files } = withoutFiles(message);
  // Empty parts are dropped, so no separator is left dangling: "look " with a.ts and b.ts gives
  // "look · a.ts · b.ts", and files without words give "a.ts · b.ts".
  return [text.trim(), ...files.map(({ name }) => name)].filter(Boolean).join(" · ");
}

interface RowActionsProps {
  /**
   * Hides only the send button; editing and removing stay on offer.
   */
  readonly sendable: boolean;
  /**
   * The names are the queue's own action kinds, and the parent passes them on unchanged.
   */
  readonly onAct: (kind: "edit" | "remove" | "send-now") => void;
}

function RowActions({ sendable, onAct }: RowActionsProps) {
  const t = useT();
  return (
    <>
      <IconButton small label={t("composer.queueEdit")} icon={<Pencil />} onClick={() => onAct("edit")} />
      <IconButton small label={t("composer.queueRemove")} icon={<X />} onClick={() => onAct("remove")} />
      {sendable && (
        <IconButton
          small
          label={t("composer.queueSendNow")}
          icon={<SendHorizontal />}
          onClick={() => onAct("send-now")}
        />
      )}
    </>
  );
}
