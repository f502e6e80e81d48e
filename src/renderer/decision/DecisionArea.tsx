// Shows the oldest open decision over the message box, and sends its answer.
import { type KeyboardEvent, memo, useLayoutEffect, useRef, useState } from "react";
import type { Decision, DecisionAnswer } from "../../shared/session";
import { isMessageBox, type ModelControl } from "../composer/Composer";
import { draftOf, focusMessageBox } from "../composer/drafts";
import { useT } from "../i18n";
import { isWritten, usePageKeys } from "../keys";
import { keepsKeys } from "../pane-keyboard";
import { request } from "../request";
import { useNow } from "../time";
import {
  Badge,
  Boundary,
  Button,
  guardPress,
  isField,
  markedForFocus,
  useFirstLook,
  useOverlayOpen,
  useReport,
} from "../ui";
import { ApprovalDock } from "./ApprovalDock";
import { DialogDock } from "./DialogDock";
import { DOCK_TITLE, Dock, type DockProps } from "./Dock";
import { PlanPanel } from "./PlanPanel";
import { QuestionPanel } from "./QuestionPanel";
import { SiteDock } from "./SiteDock";
import "./DecisionArea.css";

interface DecisionAreaProps {
  readonly sessionId: string;
  readonly decisions: readonly Decision[];
  readonly model: ModelControl | null;
}

/** Not drawn again for every word that streams beside it: a diff may be long. */
export const DecisionArea = memo(function DecisionArea(props: DecisionAreaProps) {
  const [decision] = props.decisions;
  return decision ? <ShownDecision key={decision.id} {...props} decision={decision} /> : null;
});

/** Gives the keyboard to what the agent asks, else to the message box. Where neither shows, Tab goes on from here. */
export function focusConversation(sessionId: string): void {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  const area = document.querySelector<HTMLElement>(".decision-area");
  if (area) (markedForFocus(area) ?? area).focus({ preventScroll: true });
  else focusMessageBox(sessionId);
}

function ShownDecision({ sessionId, decisions, decision, model }: DecisionAreaProps & { decision: Decision }) {
  const t = useT();
  const area = useRef<HTMLDivElement>(null);
  const answer = useAnswer(sessionId, decision.id);
  const covered = useOverlayOpen();
  /** A menu of the message box goes with it, and the next key may be meant for that. */
  const [interrupts] = useState(covered);
  const [turns, setTurns] = useState(0);
  const fresh = useFirstLook(turns);

  useLayoutEffect(() => {
    const { activeElement } = document;
    if (!area.current || activeElement?.closest("dialog, [role=dialog]") || keepsKeys(activeElement)) return;
    const drafted = draftOf(sessionId).text !== "";
    const inBox = area.current.parentElement?.contains(activeElement);
    // Only an empty message box gives the keyboard away: the user goes on writing.
    if (inBox ? drafted : isField(activeElement)) return;
    // Somebody who is in the middle of a sentence, walks by keyboard or reads further up would answer with their next
    // space or Enter.
    const elsewhere =
      !inBox && activeElement?.matches(":focus-visible, .panel-body *, [data-reading], [data-reading] *");
    const first = interrupts || drafted || elsewhere ? null : markedForFocus(area.current);
    (first ?? area.current).focus({ preventScroll: true });
  }, [sessionId, interrupts]);

  // A menu that closes cannot give the keyboard back to a button that is disabled while this waits.
  useLayoutEffect(() => {
    if (!covered && document.activeElement === document.body) area.current?.focus({ preventScroll: true });
  }, [covered]);

  usePageKeys((event) => {
    if (event.defaultPrevented || covered || keepsKeys(event.target)) return;
    if (event.key === "Escape") {
      if (!event.repeat && !fresh) answer({ kind: "dismiss" });
    }
    // It may be meant for the planning mode: on the last button, the blank that follows would allow the call.
    else if (event.key === "Tab" && event.shiftKey && isMessageBox(event.target)) area.current?.focus();
    else return;
    event.preventDefault();
  });

  /** Whoever began to write as the question came has not read it. Their words go on in the message box. */
  function guardKey(event: KeyboardEvent): void {
    const mayAnswer = !fresh && (isField(event.target) || /^[ \d]$/.test(event.key));
    if (mayAnswer || !isWritten(event.nativeEvent)) {
      guardPress(event, fresh);
      return;
    }
    event.stopPropagation();
    // Where there is no message box, the next blank at least presses nothing.
    area.current?.focus();
    focusMessageBox(sessionId);
  }

  const badges = (
    <>
      {decisions.length > 1 && <Badge>{t("decision.position", { count: decisions.length })}</Badge>}
      {decision.closesAt !== null && <Countdown closesAt={decision.closesAt} />}
    </>
  );
  const dismiss = <Button onClick={() => answer({ kind: "dismiss" })}>{t("common.cancel")}</Button>;
  return (
    // The focus comes here whenever somebody was writing, so it needs a name. The dock in it is the landmark.
    // biome-ignore lint/a11y/useSemanticElements: see above
    <div
      ref={area}
      className="decision-area"
      role="group"
      aria-labelledby={DOCK_TITLE}
      tabIndex={-1}
      data-fresh={fresh || undefined}
      onKeyDownCapture={guardKey}
    >
      <Boundary fallback={<Dock title={t("decision.notShown")} end={badges} footer={dismiss} />}>
        <DockOf
          sessionId={sessionId}
          decision={decision}
          badges={badges}
          answer={answer}
          onTurn={() => setTurns(turns + 1)}
          model={model}
        />
      </Boundary>
    </div>
  );
}

/** One answer goes out; another only when that one was refused. */
function useAnswer(sessionId: string, decisionId: string): (given: DecisionAnswer) => void {
  const report = useReport();
  const sent = useRef(false);
  return (answer) => {
    if (sent.current) return;
    sent.current = true;
    request("session.answerDecision", { sessionId, decisionId, answer }).catch((failure: unknown) => {
      sent.current = false;
      report(failure);
    });
  };
}

function DockOf({ decision, model, ...dock }: DockProps<Decision["kind"]> & Pick<DecisionAreaProps, "model">) {
  switch (decision.kind) {
    case "approval":
      return <ApprovalDock {...dock} decision={decision} />;
    case "questions":
      return <QuestionPanel {...dock} decision={decision} />;
    case "plan":
      return <PlanPanel {...dock} decision={decision} model={model} />;
    case "site":
      return <SiteDock {...dock} decision={decision} />;
    default:
      return <DialogDock {...dock} decision={decision} />;
  }
}

function Countdown({ closesAt }: { closesAt: number }) {
  const t = useT();
  const seconds = Math.max(0, Math.ceil((closesAt - useNow(true)) / 1000));
  return <Badge className="num">{t("decision.closesIn", { seconds })}</Badge>;
}
