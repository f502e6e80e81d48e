// What an answered decision leaves in the session file, so that the transcript can show it again.

import { Type } from "@sinclair/typebox";
import { TypeCompiler } from "@sinclair/typebox/compiler";
import type { ApprovalRecord } from "../../shared/decisions";
import type { Approval, DecisionAnswer, DecisionRecord } from "../../shared/session";
import { cutText, leadingLine } from "./message-text";

export const DECISION_ENTRY = "tolvan-desktop.decision";
const SUBJECT_LIMIT = 120;

/**
 * A denial's note must be present even when empty: null passes, a missing key fails the check.
 */
const RecordSchema = Type.Object({
  subject: Type.String(),
  answer: Type.Union([
    Type.Object({ kind: Type.Literal("once") }),
    Type.Object({ kind: Type.Literal("always") }),
    Type.Object({ kind: Type.Literal("deny"), note: Type.Union([Type.String(), Type.Null()]) }),
    Type.Object({ kind: Type.Literal("timed-out"), seconds: Type.Number() }),
  ]),
});

/**
 * Compiled once, when the module loads. The kind settles what else is required: a sandbox decision
 * has no callId, and questions keep their seconds in place of a record.
 */
const DecisionData = TypeCompiler.Compile(
  Type.Union([
    Type.Object({ kind: Type.Literal("approval"), callId: Type.String(), record: RecordSchema }),
    Type.Object({ kind: Type.Literal("sandbox"), record: RecordSchema }),
    Type.Object({ kind: Type.Literal("questions"), callId: Type.String(), seconds: Type.Number() }),
  ]),
);

/**
 * Hands back the same object, not a copy. Extra properties do not fail the check and stay on it.
 */
export function readDecision(data: unknown): DecisionRecord | undefined {
  return DecisionData.Check(data) ? data : undefined;
}

/**
 * What the session file keeps of an answered approval. `answer` is null for an approval that timed out after `seconds`.
 */
export function approvalRecord(approval: Approval, answer: DecisionAnswer | null, seconds: number): ApprovalRecord {
  const subject = approvalSubject(approval);
  if (answer === null) return { subject, answer: { kind: "timed-out", seconds } };
  // An answer of another kind than "approval" is kept as a denial without a note.
  if (answer.kind !== "approval") return { subject, answer: { kind: "deny", note: null } };
  // Copies the kind alone, so nothing else that the answer holds gets into the record.
  if (answer.answer.kind !== "deny") return { subject, answer: { kind: answer.answer.kind } };
  // Feedback of spaces alone trims to an empty text, which becomes null here.
  return { subject, answer: { kind: "deny", note: answer.answer.feedback?.trim() || null } };
}

/**
 * Commands are shortened to one line, but paths stay whole. A tool call that is neither a command
 * nor an edit goes by its tool's name.
 */
function approvalSubject(approval: Approval): string {
  if (approval.kind === "sandbox") {
    return approval.action.kind === "command" ? commandLine(approval.action.command) : approval.action.path;
  }
  const { subject, toolName } = approval;
  if (subject.kind === "command") return commandLine(subject.command);
  return subject.kind === "edit" ? subject.path : toolName;
}

/**
 * Takes the leading line before cutting, so the limit is spent on that line alone.
 */
function commandLine(command: string): string {
  return cutText(leadingLine(command), SUBJECT_LIMIT);
}
