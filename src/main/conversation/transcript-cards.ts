// The three tools whose calls show as cards instead of rows: questions, a plan, a visual page.
import { type Static, Type } from "@sinclair/typebox";
import { Value } from "@sinclair/typebox/value";
import { ASK_USER_QUESTION_TOOL_NAME, EXIT_PLAN_MODE_TOOL_NAME } from "@tolvan-ai/cli";
import { APPROVAL_MODES } from "../../shared/decisions";
import type { CardItem, Question } from "../../shared/transcript";
import { unreachable } from "../../shared/unreachable";
import { VISUAL_HTML_LIMIT } from "../../shared/visual";

export const SHOW_VISUAL_TOOL_NAME = "show_visual";

const QuestionShape = Type.Object({
  question: Type.String(),
  header: Type.String(),
  options: Type.Array(Type.Object({ label: Type.String(), description: Type.Optional(Type.String()) })),
  multiSelect: Type.Optional(Type.Boolean()),
  recommended: Type.Optional(Type.Integer({ minimum: 0 })),
});
const QuestionsArgs = Type.Object({ questions: Type.Array(QuestionShape) });
const PlanArgs = Type.Object({ plan: Type.String() });
const VisualArgs = Type.Object({
  title: Type.String(),
  html: Type.String({ minLength: 1, maxLength: VISUAL_HTML_LIMIT }),
});

const Answer = Type.Union([
  Type.Object({ kind: Type.Literal("options"), labels: Type.Array(Type.String()) }),
  Type.Object({ kind: Type.Literal("text"), text: Type.String() }),
  Type.Object({ kind: Type.Literal("no-preference") }),
]);
const QuestionsDetails = Type.Object({ answered: Type.Boolean(), answers: Type.Optional(Type.Array(Answer)) });
const PlanDetails = Type.Union([
  Type.Object({
    approved: Type.Literal(true),
    mode: Type.Union(APPROVAL_MODES.map((mode) => Type.Literal(mode))),
    goal: Type.Boolean(),
  }),
  Type.Object({ approved: Type.Literal(false) }),
]);
const VisualDetails = Type.Object({ shown: Type.Literal(true) });

/**
 * The card that a tool call shows as when it starts. Nothing for a call that shows as a row, which a card's call does
 * too when its arguments do not fit.
 */
export function startCard(id: string, toolName: string, args: unknown): CardItem | undefined {
  if (toolName === ASK_USER_QUESTION_TOOL_NAME && Value.Check(QuestionsArgs, args)) {
    return { kind: "questions", id, questions: args.questions.map(toQuestion), status: { kind: "waiting" } };
  }
  if (toolName === EXIT_PLAN_MODE_TOOL_NAME && Value.Check(PlanArgs, args)) {
    return { kind: "plan", id, plan: args.plan, status: { kind: "waiting" }, file: null };
  }
  const visual = visualOf(toolName, args);
  return visual && { kind: "visual", id, title: visual.title };
}

export function toQuestion(shape: Static<typeof QuestionShape>): Question {
  const { question, header, options, multiSelect, recommended } = shape;
  return {
    question,
    header,
    options: options.map(({ label, description }) => ({ label, description: description ?? null })),
    multiSelect: multiSelect === true,
    recommended: recommended !== undefined && recommended < options.length ? recommended : null,
  };
}

export function visualOf(toolName: string, args: unknown): { title: string; html: string } | undefined {
  if (toolName !== SHOW_VISUAL_TOOL_NAME || !Value.Check(VisualArgs, args)) return undefined;
  return { title: args.title, html: args.html };
}

/** The card in its final state; nothing when the result's details leave open how it ended. */
export function endCard(card: CardItem, details: unknown, timedOut: number | null): CardItem | undefined {
  switch (card.kind) {
    case "visual":
      return Value.Check(VisualDetails, details) ? card : undefined;
    case "questions":
      if (!Value.Check(QuestionsDetails, details)) return undefined;
      if (!details.answered) return unansweredCard(card);
      return details.answers && { ...card, status: { kind: "answered", answers: details.answers, timedOut } };
    case "plan":
      if (!Value.Check(PlanDetails, details)) return undefined;
      if (!details.approved) return unansweredCard(card);
      return { ...card, status: { kind: "approved", mode: details.mode, goal: details.goal } };
    default:
      return unreachable(card);
  }
}

/** The card of a call without a result, such as a plan that waited when the app was killed. */
export function unansweredCard(card: CardItem): CardItem | undefined {
  if (card.kind === "plan") return { ...card, status: { kind: "kept" } };
  return card.kind === "questions" ? { ...card, status: { kind: "dismissed" } } : undefined;
}

export function cardTool(card: CardItem): string {
  const tools = {
    questions: ASK_USER_QUESTION_TOOL_NAME,
    plan: EXIT_PLAN_MODE_TOOL_NAME,
    visual: SHOW_VISUAL_TOOL_NAME,
  };
  return tools[card.kind];
}
