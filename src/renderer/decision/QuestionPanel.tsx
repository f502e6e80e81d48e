// The agent's questions, one at a time; the answers go together.
import { Check, ChevronLeft, ChevronRight, Timer } from "lucide-react";
import { useEffect, useRef } from "react";
import { flushSync } from "react-dom";
import type { Question, QuestionAnswer } from "../../shared/transcript";
import { useT } from "../i18n";
import { isEnter } from "../keys";
import { request } from "../request";
import { useDesktopSettings } from "../streams";
import { Badge, Button, IconButton, Input, Mark, useReport } from "../ui";
import { createBegunAnswer } from "./begun-answer";
import { Dock, DockField, DockOption, DockOptions, type DockProps, OPTION } from "./Dock";
import { isUntouched, type Sheet, sheetAt, tickedAnswer, turnedTo, withAnswer, withToggled } from "./question-sheet";
import { useCountdown } from "./use-countdown";
import "./QuestionPanel.css";

/**
 * Two stores, because asking for time is not an answer: it must stop the countdown for good
 * without making the sheet count as begun.
 */
const useSheet = createBegunAnswer<Sheet>();
const usePatience = createBegunAnswer<boolean>();

export function QuestionPanel({ sessionId, decision, badges, answer, onTurn }: DockProps<"questions">) {
  const { questions } = decision;
  const t = useT();
  const report = useReport();
  const ref = useRef<HTMLElement>(null);
  // As long as there are no settings the timeout is "off", so no countdown starts before they are
  // known.
  const timeout = useDesktopSettings()?.questionTimeout ?? "off";
  const unanswered = Array.from(questions, () => null);
  const [sheet, setSheet] = useSheet(sessionId, decision, sheetAt(0, unanswered));
  const [patient, setPatient] = usePatience(sessionId, decision, false);
  // Turns false again when everything is taken back, for instance when the only tick is removed
  // and the field is blank.
  const begun = !isUntouched(sheet);
  const ids = { sessionId, decisionId: decision.id };
  // The countdown ends in the recommended answers, so each question must have one; a single null
  // rules it out. The comparison is with null because `recommended` is an index, and 0 is a valid
  // one.
  const armed = timeout !== "off" && !patient && !begun && questions.every(({ recommended }) => recommended !== null);
  // The questions themselves are the name, so windows that show the same ones meet at the same
  // lock. The promise is handed back without a catch, since its rejection is what restarts the
  // count.
  const countdown = useCountdown(JSON.stringify(questions), armed ? Number(timeout) : null, (seconds) =>
    request("session.answerDecision", { ...ids, answer: { kind: "recommended", seconds } }),
  );
  // Runs when the panel appears and whenever `begun` flips, not at each key typed.
  useEffect(() => {
    // Else another window answers, or the main process once none shows the questions.
    request("session.setBegun", { sessionId, decisionId: decision.id, begun }).catch(console.warn);
  }, [begun, sessionId, decision.id]);
  const question = questions[sheet.page];
  // Stands after the hooks, which must run in the same order on every render.
  if (!question) return null;

  /** For changes that take away or disable the control that was used. */
  function thenFocusOptions(change: () => void): void {
    // React would otherwise render later, and the query would still find the options as they were
    // before the change.
    flushSync(change);
    ref.current?.querySelector<HTMLElement>(OPTION)?.focus();
  }

  // Stores the answer, moves on, and sends all of them once none is null. With three questions,
  // the third answer makes 3 of 3 and goes out; a lone question stays on its page, so `onTurn` is
  // not called, and is sent at once.
  function give(given: QuestionAnswer): void {
    const next = withAnswer(sheet, given);
    thenFocusOptions(() => setSheet(next));
    if (next.page !== sheet.page) onTurn();
    const answers = next.answers.filter((each) => each !== null);
    if (answers.length === questions.length) answer({ kind: "questions", answers });
  }

  // True when this page is the only one without an answer: [given, null, given] on page 1 is the
  // last, [given, null, null] is not. It picks the label of the button only; `give` does its own
  // count.
  const isLast = sheet.answers.every((given, page) => (given === null) === (page === sheet.page));
  const footer = (countdown.left !== null || question.multiSelect) && (
    <>
      {countdown.left !== null && (
        <CountdownLine
          seconds={countdown.left}
          paused={countdown.paused}
          onStop={() => {
            // Setting `patient` disarms the countdown, which removes the very button that was
            // pressed, hence the move of the focus. The clock here stays stopped even if the
            // request fails.
            thenFocusOptions(() => setPatient(true));
            request("session.takeTime", ids).catch(report);
          }}
        />
      )}
      {question.multiSelect && (
        <>
          <span className="gap help">{t("questions.multi")}</span>
          <Button variant="primary" disabled={sheet.picked.length === 0} onClick={() => give(tickedAnswer(sheet))}>
            {t(isLast ? "questions.send" : "questions.nextQuestion")}
          </Button>
        </>
      )}
    </>
  );
  // The handlers in `countdown.panel` go on the whole section, so a pointer or the focus anywhere
  // in the dock holds the clock.
  return (
    <Dock
      ref={ref}
      {...countdown.panel}
      title={question.question}
      heading={
        <>
          {question.header && <Badge className="question-panel-topic">{question.header}</Badge>}
          {question.question}
        </>
      }
      end={
        <>
          {badges}
          <Pager sheet={sheet} onTurn={(page) => thenFocusOptions(() => setSheet(turnedTo(sheet, page)))} />
        </>
      }
      footer={footer}
    >
      {/* While it counts down the focus stays outside, where it does not hold the clock. */}
      <Answers question={question} sheet={sheet} takesFocus={!armed} onSheet={setSheet} onGive={give} />
    </Dock>
  );
}

/**
 * Needs no answer before turning, as `turnedTo` keeps what was begun. Pages count from 0 in the
 * sheet and from 1 on the screen, and a single question gets no pager.
 */
function Pager({ sheet: { page, answers }, onTurn }: { sheet: Sheet; onTurn: (page: number) => void }) {
  const t = useT();
  const count = answers.length;
  if (count < 2) return null;
  return (
    <>
      <IconButton
        small
        label={t("questions.previous")}
        icon={<ChevronLeft />}
        disabled={page === 0}
        onClick={() => onTurn(page - 1)}
      />
      <span className="fig">{t("questions.page", { page: page + 1, count })}</span>
      <IconButton
        small
        label={t("questions.next")}
        icon={<ChevronRight />}
        disabled={page === count - 1}
        onClick={() => onTurn(page + 1)}
      />
    </>
  );
}

interface AnswersProps {
  readonly question: Question;
  readonly sheet: Sheet;
  readonly takesFocus: boolean;
  readonly onSheet: (sheet: Sheet) => void;
  readonly onGive: (given: QuestionAnswer) => void;
}

function Answers({ question, sheet, takesFocus, onSheet, onGive }: AnswersProps) {
  const t = useT();
  // Trimmed for the test and for sending only. The field keeps the raw text, or a space at its end
  // could not be typed.
  const own = sheet.own.trim();

  // Serves clicks and number keys alike. Ticking changes the sheet and waits for the button; a
  // single choice is given at once. An index without an option is ignored.
  function choose(index: number): void {
    const label = question.options[index]?.label;
    if (label === undefined) return;
    if (question.multiSelect) onSheet(withToggled(sheet, label));
    else onGive({ kind: "options", labels: [label] });
  }

  return (
    <DockOptions label={question.question} onNumber={choose}>
      {[...question.options.entries()].map(([index, { label, description }]) => {
        // Answers hold labels, not indexes, so a tick is looked up by label, and the labels of a
        // question have to differ for that.
        const chosen = sheet.picked.includes(label);
        const box = <span className="question-panel-box">{chosen && <Check size={11} />}</span>;
        return (
          <DockOption
            key={index}
            sign={question.multiSelect ? box : index + 1}
            label={label}
            help={description}
            aria-pressed={chosen}
            data-autofocus={takesFocus || undefined}
            // The second half of a double click would land on the next question.
            onClick={({ detail }) => (question.multiSelect || detail < 2) && choose(index)}
          >
            {index === question.recommended && <Badge>{t("questions.recommended")}</Badge>}
          </DockOption>
        );
      })}
      <DockField>
        <Input
          className="gap"
          aria-label={t("questions.own")}
          placeholder={t("questions.own")}
          value={sheet.own}
          onValue={(text) => onSheet({ ...sheet, own: text })}
          onKeyDown={(event) => {
            // Enter in a blank field sends nothing, even with options ticked; those go by the
            // button in the footer.
            if (!isEnter(event) || !own) return;
            // Or the same key would press the option that takes the focus.
            event.preventDefault();
            // With several choices allowed the ticks go along: "a" and "c" ticked beside "mine"
            // give the text "a; c; mine".
            onGive(question.multiSelect ? tickedAnswer(sheet) : { kind: "text", text: own });
          }}
        />
        <Button
          variant={sheet.answers[sheet.page]?.kind === "no-preference" ? "primary" : "plain"}
          onClick={() => onGive({ kind: "no-preference" })}
        >
          {t("questions.noPreference")}
        </Button>
      </DockField>
    </DockOptions>
  );
}

/**
 * While paused it still shows the seconds that are left, in other words.
 */
function CountdownLine({ seconds, paused, onStop }: { seconds: number; paused: boolean; onStop: () => void }) {
  const t = useT();
  return (
    <div className="question-panel-countdown">
      <Mark className="faint">
        <Timer />
      </Mark>
      <span className="gap help num" role="timer">
        {t(paused ? "questions.countdownPaused" : "questions.countdown", { seconds })}
      </span>
      <Button variant="quiet" onClick={onStop}>
        {t("questions.takeTime")}
      </Button>
    </div>
  );
}
