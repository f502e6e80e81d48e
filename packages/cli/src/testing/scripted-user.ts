// A user for tests: answers as told, and remembers what was asked and shown.

import { inEnglish, unlessAborted } from "@tolvan-ai/base";
import type {
  ApprovalAnswer,
  ApprovalRequest,
  PlanAnswer,
  PlanRequest,
  QuestionAnswer,
  QuestionsRequest,
} from "../api/decisions";
import type { NoticeLevel } from "../api/records";
import { absentUser, type DialogOptions, type UIContext } from "../api/ui-context";

/** Undefined closes the question unanswered; a promise that never settles leaves it open until the run stops. */
type Answerer<Request, Answer> = (request: Request) => Answer | undefined | Promise<Answer | undefined>;

export class ScriptedUser {
  onApproval: Answerer<ApprovalRequest, ApprovalAnswer> = () => ({ kind: "once" });
  onQuestions: Answerer<QuestionsRequest, QuestionAnswer[]> = () => undefined;
  onPlan: Answerer<PlanRequest, PlanAnswer> = () => undefined;
  onInput: Answerer<string, string> = () => undefined;

  readonly approvals: ApprovalRequest[] = [];
  readonly notices: { message: string; type: NoticeLevel }[] = [];
  /** Every change of a status line, in order; no text is a removal. */
  readonly statusChanges: { key: string; text: string | undefined }[] = [];

  readonly ui: UIContext = {
    ...absentUser,
    approve: (request, options) => {
      this.approvals.push(request);
      return answer(this.onApproval(request), options);
    },
    askQuestions: (request, options) => answer(this.onQuestions(request), options),
    approvePlan: (request, options) => answer(this.onPlan(request), options),
    input: (title, _placeholder, options) => answer(this.onInput(title), options),
    notify: (message, type = "info") =>
      void this.notices.push({ message: typeof message === "string" ? message : inEnglish(message), type }),
    setStatus: (key, text) => void this.statusChanges.push({ key, text }),
  };

  status(key: string): string | undefined {
    return this.statusChanges.findLast((change) => change.key === key)?.text;
  }
}

async function answer<Answer>(
  given: Answer | Promise<Answer>,
  { signal }: DialogOptions = {},
): Promise<Answer | undefined> {
  return signal ? unlessAborted(Promise.resolve(given), signal) : given;
}
