/*
 * Draws the agent's questions as a card, with the answers once there are some. The status sets the
 * badge, and also whether answers and the line on who gave them appear. Answers belong to
 * questions by their place in the list, so both must keep the same order.
 */
import { MessageCircleQuestionMark } from "lucide-react";
import { memo } from "react";
import type { Translate } from "../../shared/strings";
import type { QuestionAnswer, QuestionsItem } from "../../shared/transcript";
import { useT } from "../i18n";
import { Badge } from "../ui";
import { Sheet, SheetRow } from "./Sheet";

/**
 * Has a key for each kind of status. The same kinds end the names of the badge's strings, so a new
 * kind needs a string as well as a tone.
 */
const TONES = { waiting: "warn", answered: "ok", dismissed: undefined } as const;

export const QuestionsCard = memo(function QuestionsCard({ item: { questions, status } }: { item: QuestionsItem }) {
  const t = useT();
  const answered = status.kind === "answered" ? status : null;
  return (
    <Sheet
      label={t("questions.card")}
      mark={<MessageCircleQuestionMark />}
      title={questions.length === 1 ? t("questions.oneAsked") : t("questions.asked", { count: questions.length })}
      detail={answered && <AnsweredBy timedOut={answered.timedOut} />}
      end={<Badge tone={TONES[status.kind]}>{t(`questions.${status.kind}`)}</Badge>}
    >
      {questions.map(({ header, question }, index) => {
        // Undefined before the questions are answered, or if the list has nothing at this place;
        // the question then stands alone.
        const answer = answered?.answers[index];
        return (
          <SheetRow key={index} className="sheet-question">
            <span className="sheet-topic small faint">{header}</span>
            <span>{question}</span>
            {answer && <b className="sheet-answer">{answerText(answer, t)}</b>}
          </SheetRow>
        );
      })}
    </Sheet>
  );
});

function AnsweredBy({ timedOut }: { timedOut: number | null }) {
  const t = useT();
  // Compared with null, so that a timeout of 0 seconds would still count as a timeout.
  if (timedOut === null) return t("questions.byUser");
  return <span className="warn">{t("questions.byTimeout", { seconds: timedOut })}</span>;
}

/**
 * Several chosen labels become one text, joined by the comma of the reader's language.
 */
function answerText(answer: QuestionAnswer, t: Translate): string {
  if (answer.kind === "no-preference") return t("questions.noPreference");
  return answer.kind === "text" ? answer.text : answer.labels.join(t("common.comma"));
}
