// An open session: its messages, decisions, turns, comments, goal and loops.
import { Type } from "@sinclair/typebox";
import { APPROVAL_MODES } from "../decisions";
import type { GoalBudgets, LoopsState } from "../goal";
import {
  AnswerText,
  ApprovalTierSchema,
  Id,
  ImageAttachmentSchema,
  LineNumber,
  list,
  ModelRefSchema,
  oneOf,
  orNull,
  RepoPath,
  request,
  SessionId,
  text,
  variant,
  whole,
  YesNo,
} from "../schema";
import type { Base64Image, SlashCommand, TreeMove, UndoPreview, UndoResult, WrittenMessage } from "../session";

/** `words` is what counts as said by the user, where others wrote some of the text. */
const SessionMessage = {
  ...SessionId,
  text: text(1),
  words: Type.Optional(text()),
  images: list(ImageAttachmentSchema, 20),
};
/**
 * Spread into the variants that turn something down. Null stands for a refusal without a reason,
 * so the key itself is still sent.
 */
const Feedback = { feedback: orNull(AnswerText) };

/**
 * Choosing options takes 1 to 20 labels. An empty list is refused, so a question left without a
 * choice has to be answered with "no-preference".
 */
const QuestionAnswerSchema = Type.Union([
  variant("options", { labels: list(text(), 20, 1) }),
  variant("text", { text: text(1, 100_000) }),
  variant("no-preference", {}),
]);

/**
 * The outer kind tells the sort of decision, and approvals and plans nest a second kind for the
 * outcome: a refusal without a reason is { kind: "approval", answer: { kind: "deny", feedback:
 * null } }. The schema sees only the answer, so whether its kind suits the decision that
 * decisionId names must be checked where that decision is known. "text" keeps its words in `value`
 * here, but in `text` within a question's answer.
 */
const DecisionAnswerSchema = Type.Union([
  variant("dismiss", {}),
  variant("approval", { answer: Type.Union([variant("once", {}), variant("always", {}), variant("deny", Feedback)]) }),
  variant("questions", { answers: list(QuestionAnswerSchema, 20) }),
  variant("plan", {
    answer: Type.Union([
      variant("approve", { mode: oneOf(APPROVAL_MODES), goal: YesNo }),
      variant("keep-planning", Feedback),
    ]),
  }),
  variant("site", { choice: oneOf(["once", "always", "deny"]) }),
  variant("select", { value: text() }),
  variant("confirm", { confirmed: YesNo }),
  variant("text", { value: AnswerText }),
  variant("recommended", { seconds: whole(1, 3600) }),
]);

/**
 * Needs at least one visible character, so an objective of blanks is refused. Surrounding blanks
 * pass and are not trimmed by the pattern.
 */
const Objective = { objective: text(1, 10_000, "\\S") };
/**
 * "set" and "edit" carry the same fields, so the kind alone tells a new goal from a changed one.
 */
const GoalCommandSchema = Type.Union([
  variant("set", Objective),
  variant("edit", Objective),
  variant("pause", {}),
  variant("resume", {}),
  variant("clear", {}),
]);

/**
 * Keep this in step with LoopSchedule in loops.ts, which lists the same kinds. loopMessage
 * shortens a unit to its first letter, so minutes, hours and days become m, h and d; another unit
 * would need an initial of its own.
 */
const LoopScheduleSchema = Type.Union([
  variant("every", { count: whole(1, 100_000), unit: oneOf(["minutes", "hours", "days"]) }),
  variant("self-paced", {}),
  variant("autonomous", {}),
]);

/**
 * Three kinds share one object because they need the same fields. The message is named by its text
 * and `steer`, as no id is sent; "take-all" concerns no single message and carries neither.
 */
const QueueActionSchema = Type.Union([
  Type.Object({ kind: oneOf(["edit", "remove", "send-now"]), steer: YesNo, text: text() }),
  variant("take-all", {}),
]);

/**
 * The quoted code comes as a list of up to 200 strings with at most 2000 characters each. An entry
 * may be empty, so blank lines in a quotation pass, while the comment's own text may not be empty.
 */
export const CommentSchema = Type.Object({
  path: RepoPath,
  side: oneOf(["old", "new"]),
  start: LineNumber,
  end: LineNumber,
  text: text(1, 10_000),
  code: list(text(0, 2000), 200),
});

/**
 * Null instructions still ask for a summary, just without guidance; only "none" goes without one.
 */
const BranchSummarySchema = Type.Union([
  variant("none", {}),
  variant("summarize", { instructions: orNull(AnswerText) }),
]);

const TurnRef = { ...SessionId, turnId: Id };
/**
 * All three image requests name the image in the same way, but only "session.image" declares the
 * image data as its answer.
 */
const ImageRef = { ...SessionId, imageId: Id };

/**
 * The schemas describe what is sent. The type given to `answers` is gone at run time, so a change
 * to an answer's shape is caught by the type checker alone. "session.setApprovalMode" accepts
 * "plan" besides the tiers, unlike its namesake in the settings. "session.loop" allows an empty
 * prompt because an autonomous loop needs none, and canStartLoop holds the rule for each schedule.
 */
export const sessionRequests = {
  "session.prompt": request(SessionMessage),
  "session.followUp": request(SessionMessage),
  "session.abort": request(SessionId),
  /** They come with the session's events, in their place among them. */
  "session.sendOlder": request({ ...SessionId, end: whole(1, 1_000_000) }),
  "session.queue": request({ ...SessionId, action: QueueActionSchema }).answers<readonly WrittenMessage[]>(),
  "session.setModel": request({ ...SessionId, model: ModelRefSchema }),
  "session.commands": request(SessionId).answers<readonly SlashCommand[]>(),
  "session.compact": request({ ...SessionId, instructions: orNull(AnswerText) }),
  "session.cancelActivity": request(SessionId),
  "session.stopCommand": request({ ...SessionId, commandId: Id }),
  "session.stopAgent": request({ ...SessionId, agentId: Id }),
  "session.mention": request({ ...SessionId, text: text(1, 5000) }),

  "session.answerDecision": request({ ...SessionId, decisionId: Id, answer: DecisionAnswerSchema }),
  "session.takeTime": request({ ...SessionId, decisionId: Id }),
  "session.setBegun": request({ ...SessionId, decisionId: Id, begun: YesNo }),
  "session.explainDecision": request({ ...SessionId, decisionId: Id }).answers<string>(),
  "session.openPlanFile": request({ ...SessionId, planId: Id }),
  "session.setApprovalMode": request({ ...SessionId, mode: Type.Union([ApprovalTierSchema, Type.Literal("plan")]) }),
  "session.leavePlanMode": request(SessionId),

  "session.undoTurn": request(TurnRef).answers<UndoResult>(),
  "session.undoPreview": request(TurnRef).answers<UndoPreview>(),
  "session.openTurnFile": request({ ...TurnRef, path: Id }),
  "session.openStepOutput": request({ ...SessionId, stepId: Id }),

  "session.image": request(ImageRef).answers<Base64Image>(),
  "session.copyImage": request(ImageRef),
  "session.saveImage": request(ImageRef),

  "session.addComment": request({ ...SessionId, comment: CommentSchema }),
  "session.removeComment": request({ ...SessionId, commentId: Id }),
  "session.sendComments": request(SessionId),

  "session.setLabel": request({ ...SessionId, entryId: Id, label: orNull(text(1, 200)) }),
  "session.navigateTree": request({ ...SessionId, entryId: Id, summary: BranchSummarySchema }).answers<TreeMove>(),
  "session.doubleEscape": request(SessionId).answers<"tree" | "fork" | "none">(),

  "session.goal": request({ ...SessionId, command: GoalCommandSchema, words: Type.Optional(text()) }),
  "session.dismissGoal": request(SessionId),
  "session.goalBudgets": request(SessionId).answers<GoalBudgets>(),
  "session.loop": request({
    ...SessionId,
    prompt: text(0, 10_000),
    schedule: LoopScheduleSchema,
    words: Type.Optional(text()),
  }),
  "session.loopCommand": request({ ...SessionId, command: oneOf(["list", "clear"]) }),
  "session.loops": request(SessionId).answers<LoopsState | null>(),
};
