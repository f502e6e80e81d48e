// Lets the agent put questions with options to the user.
import { Type } from "@sinclair/typebox";
import type { QuestionAnswer, UserQuestion } from "../api/decisions";
import type { ExtensionFactory } from "../api/extension-api";
import { defineTool, textResult } from "../api/tool-definition";

export const ASK_USER_QUESTION_TOOL_NAME = "ask_user_question";

// The user picks with the keys 1 to 9.
const MOST_QUESTIONS = 8;
const MOST_OPTIONS = 9;
/** A label that is chosen counts as the user's own words, so they must see all of it at a glance. */
const LONGEST_LABEL = 120;
/** What does not show, except the signs that some scripts and emoji are joined by. */
const HIDDEN = /(?!\p{Join_C}|\ufe0e|\ufe0f)[\p{Cc}\p{Cf}\p{Zl}\p{Zp}\p{Default_Ignorable_Code_Point}\u2800]/u;

/**
 * Leads the whole result as soon as one chosen option has timedOut set, even if other questions in
 * the call were answered in time.
 */
const TIMED_OUT =
  "The user did not answer in time. What you recommended stands as a guess of yours, and allows nothing that needs their word:";

/**
 * The schema sets no upper length for a label. That is left to requireSound, whose error tells the
 * model how to word it instead.
 */
const Option = Type.Object({
  label: Type.String({
    minLength: 1,
    description: 'The choice in a few words that say it all: "Push main", not "Yes"',
  }),
  description: Type.Optional(Type.String({ description: "What follows from it" })),
});

const Question = Type.Object({
  question: Type.String({ minLength: 1, description: "The whole question" }),
  header: Type.String({ minLength: 1, description: 'Its topic in a word or two, such as "Database"' }),
  options: Type.Array(Option, { minItems: 1, maxItems: MOST_OPTIONS }),
  multiSelect: Type.Optional(Type.Boolean({ description: "Several options may be chosen" })),
  recommended: Type.Optional(Type.Integer({ minimum: 0, description: "The index of the option you advise, from 0" })),
});

/**
 * Checks what the schema does not, and throws at the first fault. It runs before the user is
 * asked, so one unsound question refuses the whole call. A missing recommended counts as 0, which
 * passes because the schema demands at least one option.
 */
function requireSound({ header, options, recommended = 0 }: UserQuestion): void {
  // The length counts UTF-16 units, so one emoji may take several. HIDDEN must stay without the g
  // flag, or test would carry its position from one label to the next.
  if (options.some(({ label }) => label.length > LONGEST_LABEL || HIDDEN.test(label))) {
    throw new Error(
      `A label of the question "${header}" does not show whole. Give each one line of at most ${LONGEST_LABEL} plain characters, and say more in its description.`,
    );
  }
  // Answers name options by their labels, so twins could not be told apart. Two times "SQL" makes
  // a set of 1, less than the 2 options; "SQL" and "sql" both pass.
  if (new Set(options.map((option) => option.label)).size < options.length) {
    throw new Error(`Two options of the question "${header}" have the same label.`);
  }
  // With two options, 1 is the last valid index and 2 throws.
  if (recommended >= options.length)
    throw new Error(`The question "${header}" has no option ${recommended} to recommend.`);
}

/**
 * Several chosen labels are joined by "; ". Any other kind, and a question that has no answer at
 * its index, reads as no preference.
 */
function answerText(answer: QuestionAnswer | undefined): string {
  if (answer?.kind === "options") return answer.labels.join("; ");
  return answer?.kind === "text" ? answer.text : "No preference: decide yourself.";
}

const askUserQuestion = defineTool({
  name: ASK_USER_QUESTION_TOOL_NAME,
  label: "Questions",
  description:
    'Asks the user questions with options, and waits for the answers. The user can always type an answer of their own, so add no "Other" option. Put related questions into one call.',
  promptGuidelines: [
    "Use ask_user_question for choices that are the user's and that change the work, not for what you can find out yourself, and not to ask whether to go on.",
  ],
  parameters: Type.Object({ questions: Type.Array(Question, { minItems: 1, maxItems: MOST_QUESTIONS }) }),
  annotations: { readOnlyHint: true },
  reservedFor: "models",
  executionMode: "sequential",
  async execute(toolCallId, { questions }, signal, _onUpdate, { ui }) {
    questions.forEach(requireSound);
    const answers = await ui.askQuestions({ toolCallId, questions }, { signal });
    // Closing the questions is a normal result and no error, so the model reads how to go on.
    if (!answers) {
      const text = "The user closed the questions without answering. Do not ask them again; go on as best you can.";
      return textResult(text, { answered: false });
    }
    // Answers belong to questions by position alone, so both lists must keep the same order.
    const lines = questions.map(({ question }, index) => `${question}\n→ ${answerText(answers[index])}`);
    const lead = answers.some((answer) => answer.kind === "options" && answer.timedOut)
      ? TIMED_OUT
      : "The user answered:";
    return textResult(`${lead}\n\n${lines.join("\n\n")}`, { answered: true, answers });
  },
});

export const questionsExtension: ExtensionFactory = (api) => api.registerTool(askUserQuestion);
