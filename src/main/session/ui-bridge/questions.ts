// The agent's questions to the user.
import type * as agent from "@tolvan-ai/cli";
import type { DecisionAnswer, DecisionRecord } from "../../../shared/session";
import type { Question, QuestionAnswer } from "../../../shared/transcript";
import { toQuestion } from "../../conversation/transcript-cards";
import type { DecisionSpec } from "../decisions";
import { misfit } from "./dialogs";

/**
 * Converts the questions once and closes over the result, so that the list shown to the user and
 * the list the answers are checked against are the same and share their order.
 */
export function questionsSpec(
  request: agent.QuestionsRequest,
  decided: (record: DecisionRecord) => void,
): DecisionSpec<agent.QuestionAnswer[] | undefined> {
  const questions = request.questions.map(toQuestion);
  return {
    request: { kind: "questions", questions },
    dismissed: undefined,
    settle(given) {
      // Answers stand or fall together. If one of two questions gets a blank text, one answer is
      // left for two questions and the whole reply goes to misfit.
      const answers = answersTo(questions, given).filter((answer) => answer !== undefined);
      return answers.length === questions.length ? answers : misfit(given);
    },
    ended(end) {
      // A choice made by the user leaves no record here; only answering with the recommendations
      // does.
      if (end.kind !== "answered" || end.answer.kind !== "recommended") return;
      decided({ kind: "questions", callId: request.toolCallId, seconds: end.answer.seconds });
    },
  };
}

/** With a gap for each question that has no answer that fits. */
function answersTo(questions: readonly Question[], given: DecisionAnswer): (agent.QuestionAnswer | undefined)[] {
  if (given.kind === "recommended") return questions.map(recommendedAnswer);
  if (given.kind !== "questions" || given.answers.length !== questions.length) return misfit(given);
  return questions.map((question, index) => fitting(question, given.answers[index]));
}

function recommendedAnswer({ options, recommended }: Question): agent.QuestionAnswer | undefined {
  // An index past the options finds nothing, such as 2 with two options, and leaves a gap just as
  // a missing recommendation does.
  const option = recommended === null ? undefined : options[recommended];
  return option && { kind: "options", labels: [option.label], timedOut: true };
}

function fitting(question: Question, answer: QuestionAnswer | undefined): agent.QuestionAnswer | undefined {
  // No preference counts as an answer and passes unchanged, while a missing answer stays a gap.
  if (!answer || answer.kind === "no-preference") return answer;
  if (answer.kind === "text") return answer.text.trim() ? { kind: "text", text: answer.text.trim() } : undefined;
  const labels = [...new Set(answer.labels)];
  const offered = labels.every((label) => question.options.some((option) => option.label === label));
  // The set drops repeats, so ["A", "A"] shrinks from two labels to one and is refused even where
  // several may be chosen. A multi-select question does accept an empty list.
  const counted = labels.length === answer.labels.length && (question.multiSelect || labels.length === 1);
  return offered && counted ? { kind: "options", labels } : undefined;
}
