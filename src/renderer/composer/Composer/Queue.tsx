// The messages that wait for the agent.
import { withoutFiles } from "@tolvan-ai/cli/attached-files";
import { CornerDownRight, Pencil, SendHorizontal, X } from "lucide-react";
import type { QueueState } from "../../../shared/session";
import { useT } from "../../i18n";
import { Badge, Button, Column, IconButton, Mark, useReport } from "../../ui";
import { type DraftKey, takeBack } from "../drafts";
import type { QueueAction, TakeQueue } from "./controls";
import "./Queue.css";

/**
 * Lists the steering messages and then the follow-ups as one queue, and renders nothing when both
 * are empty. A single message can be edited, removed or sent by its own buttons, while several can
 * only be taken back together. Either way the action goes to `takeQueue`, whose result is handed
 * to `takeBack` for the session's draft, and a rejection goes to `report`.
 */
interface QueueProps {
  readonly sessionId: DraftKey;
  readonly queue: QueueState;
  readonly takeQueue: TakeQueue;
}

export function Queue({ sessionId, queue, takeQueue }: QueueProps) {
  const t = useT();
  const report = useReport();
  // The place in the joined list tells the two kinds apart: with two steering messages and one
  // follow-up, places 0 and 1 steer and place 2 does not. It also serves as the row's key, since
  // two messages may have the same text.
  const messages = [...queue.steering, ...queue.followUp].map((text, place) => ({
    text,
    place,
    steer: place < queue.steering.length,
  }));
  if (messages.length === 0) return null;
  const take = (action: QueueAction) => void takeQueue(action).then((taken) => takeBack(sessionId, taken), report);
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
              {messages.length === 1 && <RowActions steer={steer} onAct={(kind) => take({ kind, steer, text })} />}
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
  const { text, files } = withoutFiles(message);
  // Empty parts are dropped, so a message of files alone does not begin with a separator. "Look"
  // with a.png and b.txt gives "Look · a.png · b.txt".
  return [text.trim(), ...files.map(({ name }) => name)].filter(Boolean).join(" · ");
}

/**
 * Reports only which button was pressed; `Queue` adds the text and the kind of message. A steering
 * message has no button for sending now.
 */
function RowActions({ steer, onAct }: { steer: boolean; onAct: (kind: "edit" | "remove" | "send-now") => void }) {
  const t = useT();
  return (
    <>
      <IconButton small label={t("composer.queueEdit")} icon={<Pencil />} onClick={() => onAct("edit")} />
      <IconButton small label={t("composer.queueRemove")} icon={<X />} onClick={() => onAct("remove")} />
      {!steer && (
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
