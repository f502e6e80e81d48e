// A quick question beside the conversation, which the agent's run never hears of.
import { type KeyboardEvent, memo, useEffect, useRef, useState } from "react";
import { allItems, itemCount, type SideTaskSnapshot } from "../../../shared/session";
import { ConversationImages } from "../../content/Images";
import { forward } from "../../forward";
import { useT } from "../../i18n";
import { isEnter } from "../../keys";
import { sideQuestion } from "../../panel-drafts";
import { request } from "../../request";
import { useSideTask } from "../../streams";
import { Item, Said } from "../../transcript/Item";
import { StepRow, useAtEnd } from "../../transcript/steps";
import { TranscriptRow } from "../../transcript/TranscriptRow";
import { Button, Mark, Spinner, useCopy, useReport } from "../../ui";
import { PaneBar } from "../PaneBar";
import type { PaneProps } from "../panes";
import { type Answer, blocks, type ShownItem } from "./blocks";
import "./SideTask.css";

interface SideProps {
  readonly sessionId: string;
}

/**
 * The key mounts everything anew for another session, so a pending send or a "copied" note does
 * not carry over.
 */
export function SideTaskPane({ sessionId }: PaneProps) {
  return <SideTask key={sessionId} sessionId={sessionId} />;
}

/**
 * Its one prop is the session id, so memo keeps new session snapshots from drawing it again; its
 * own data comes through useSideTask.
 */
const SideTask = memo(function SideTask({ sessionId }: SideProps) {
  const t = useT();
  const report = useReport();
  const side = useSideTask(sessionId);
  return (
    <>
      <PaneBar>
        <span className="gap cut dim" data-tip={t("side.intro")}>
          {t("side.intro")}
        </span>
        <Button
          variant="quiet"
          disabled={!side || itemCount(side.items) === 0}
          onClick={() => request("side.clear", { sessionId }).catch(report)}
        >
          {t("side.clear")}
        </Button>
      </PaneBar>
      <ConversationImages value={sessionId}>
        <Log sessionId={sessionId} side={side} />
      </ConversationImages>
      <QuestionBox sessionId={sessionId} side={side} />
    </>
  );
});

/**
 * Draws the rows that blocks makes of the items, and a spinner row while a reply is running. Until
 * the side task has arrived, side is null and the log is empty.
 */
function Log({ side, ...pane }: SideProps & { readonly side: SideTaskSnapshot | null }) {
  const t = useT();
  const rows = side ? blocks(allItems(side.items)) : [];
  const running = side?.running ?? false;
  // Only the last row can still be growing, and only while a reply runs. It also tells the spinner
  // row what it follows.
  const last = rows.at(-1);
  // The id of the newest question serves as the signal to scroll down.
  const { scroller, log, onScroll } = useFollowedEnd(rows.findLast(({ kind }) => kind === "user")?.id);
  return (
    <div ref={scroller} className="side-task-log" onScroll={onScroll}>
      <div ref={log} className="transcript" role="log" aria-label={t("side.label")} aria-busy={running}>
        {rows.map((row, place) => (
          <TranscriptRow key={row.id} kind={row.kind} after={rows[place - 1]?.kind ?? null}>
            {row.kind === "actions" ? (
              <AnswerRow answer={row} {...pane} />
            ) : (
              <SideItem item={row} growing={running && row === last} />
            )}
          </TranscriptRow>
        ))}
        {running && (
          <TranscriptRow kind="activity" after={last?.kind ?? null}>
            <div className="side-task-answering">
              <Mark>
                <Spinner label={t("side.answering")} />
              </Mark>
            </div>
          </TranscriptRow>
        )}
      </div>
    </div>
  );
}

/** The log follows its end until the reader scrolls away from it, and again with every new question. */
function useFollowedEnd(question: string | undefined) {
  const scroller = useRef<HTMLDivElement>(null);
  const log = useRef<HTMLDivElement>(null);
  const { keepEnd, onScroll } = useAtEnd(scroller);
  // Watches the content rather than the scroller, because a streaming reply changes the height of
  // the content. The observer also reports once when it starts.
  useEffect(() => {
    const growth = new ResizeObserver(keepEnd);
    if (log.current) growth.observe(log.current);
    return () => growth.disconnect();
  }, [keepEnd]);
  // Scrolls down wherever the reader is, but only when the id changes: a reply growing under the
  // same question does not get here. It also runs on mounting, if there is a question already.
  useEffect(() => {
    if (question !== undefined) scroller.current?.scrollTo({ top: scroller.current.scrollHeight });
  }, [question]);
  return { scroller, log, onScroll };
}

/**
 * Tool steps and questions have their own looks here; texts and notices are left to Item.
 */
function SideItem({ item, growing }: { item: ShownItem; growing: boolean }) {
  if (item.kind === "tool") return <StepRow tool={item} opened={false} />;
  if (item.kind !== "user") return <Item item={item} growing={growing} streaming={growing} />;
  return <Said text={item.text} />;
}

function AnswerRow({ answer: { question, answer }, sessionId }: SideProps & { readonly answer: Answer }) {
  const t = useT();
  const report = useReport();
  const { copied, copy } = useCopy();
  // The callback wraps the text it is given in a message that also names the question, so the
  // conversation gets both.
  const send = () => forward(sessionId, answer, (text) => t("side.forward", { question, answer: text })).catch(report);
  return (
    <div className="side-task-answer">
      <Button small variant="quiet" onClick={() => copy(answer)}>
        {t("side.copy")}
      </Button>
      <Button small variant="quiet" onClick={send}>
        {t("side.toMain")}
      </Button>
      <span className="fig" role="status">
        {copied && t("actions.copied")}
      </span>
    </div>
  );
}

function QuestionBox({ sessionId, side }: SideProps & { readonly side: SideTaskSnapshot | null }) {
  const t = useT();
  const report = useReport();
  // The draft is held by session id outside this component's state, so the key that remounts the
  // pane does not clear it.
  const text = sideQuestion.useValue(sessionId);
  const [sending, setSending] = useState(false);
  const question = text.trim();
  // Closed for a blank question, during a send and while a reply runs. A side that is still null
  // does not block the first question.
  const ready = question !== "" && !sending && !side?.running;

  // The draft is cut only after the request has succeeded, so a failed question stays in the box.
  // Only the part that was sent goes: with "Why? " in the box, "Why?" is sent, and if the draft
  // has become "Why? And" by then, "And" remains. A draft whose beginning was changed stays whole.
  async function send(): Promise<void> {
    if (!ready) return;
    setSending(true);
    try {
      await request("side.send", { sessionId, text: question });
      // The first question takes a moment, in which the next one may have been begun.
      sideQuestion.update(sessionId, (now) => (now.startsWith(text) ? now.slice(text.length) : now));
    } catch (error) {
      report(error);
    } finally {
      // Also after a failure, or the box could not send again.
      setSending(false);
    }
  }

  function onKeyDown(event: KeyboardEvent): void {
    // Shift and Enter keep their default, a new line. Enter alone never adds one, even when send
    // returns at once because the box is not ready.
    if (!isEnter(event) || event.shiftKey) return;
    event.preventDefault();
    void send();
  }

  return (
    <div className="side-task-box">
      <textarea
        rows={1}
        data-pane-keyboard
        aria-label={t("side.message")}
        placeholder={t("side.placeholder")}
        value={text}
        onChange={({ target }) => sideQuestion.update(sessionId, () => target.value)}
        onKeyDown={onKeyDown}
      />
      <div className="small faint">
        <span className="cut">{t("side.tools")}</span>
        <span className="gap cut">{side?.model}</span>
        <Button variant="strong" disabled={!ready} onClick={send}>
          {t("side.send")}
        </Button>
      </div>
    </div>
  );
}
