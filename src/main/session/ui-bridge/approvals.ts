// The approval of a tool call or of an action that the sandbox blocked.
import { isRecord } from "@tolvan-ai/base";
import type * as agent from "@tolvan-ai/cli";
import { parseUnifiedDiff } from "../../../shared/diff";
import type { Approval, ApprovalScope, ApprovalSubject, DecisionRecord } from "../../../shared/session";
import { approvalRecord } from "../../conversation/decision-records";
import type { DecisionSpec } from "../decisions";
import { TERMINAL_RUN_TOOL_NAME } from "../desktop-tools";
import { feedbackOf, misfit } from "./dialogs";

/** What shows at a glance. */
const GLANCE = 2000;
const INPUT_LIMIT = 100_000;

export function approvalSpec(
  request: agent.ApprovalRequest,
  decided: (record: DecisionRecord) => void,
): DecisionSpec<agent.ApprovalAnswer | undefined> {
  const approval = toApproval(request);
  const canRemember = approval.kind === "tool-call" && approval.remember !== null;
  return {
    request: { kind: "approval", approval },
    dismissed: undefined,
    settle(given) {
      if (given.kind !== "approval" || (given.answer.kind === "always" && !canRemember)) return misfit(given);
      const { answer } = given;
      return answer.kind === "deny" ? { kind: "deny", ...feedbackOf(answer.feedback) } : { kind: answer.kind };
    },
    ...(request.kind === "tool-call" && { explain: (language, signal) => request.explain(language, signal) }),
    ended(end) {
      if (end.kind === "dropped") return;
      const record =
        end.kind === "answered" ? approvalRecord(approval, end.answer, 0) : approvalRecord(approval, null, end.seconds);
      decided(
        request.kind === "sandbox"
          ? { kind: "sandbox", record }
          : { kind: "approval", callId: request.toolCallId, record },
      );
    },
  };
}

function toApproval(request: agent.ApprovalRequest): Approval {
  if (request.kind === "sandbox") {
    const { action } = request;
    return { kind: "sandbox", action: action.kind === "command" ? toCommand(action) : action };
  }
  const { toolName, cause } = request;
  return {
    kind: "tool-call",
    toolName,
    subject: toSubject(request.subject),
    cause: cause.kind === "hook" ? { kind: "hook", reason: cause.reason ?? null } : cause,
    // What is typed into a terminal goes to whichever program runs there, so no rule about commands can cover it.
    remember: toolName === TERMINAL_RUN_TOOL_NAME ? null : toRemember(request.remember),
  };
}

function toCommand({ command }: { command: string }): { kind: "command"; command: string } {
  return { kind: "command", command: revealed(command) };
}

function toSubject(subject: agent.ApprovalSubject): ApprovalSubject {
  if (subject.kind === "command") return toCommand(subject);
  if (subject.kind === "tool") return { kind: "tool", input: revealed(inputText(subject.input)) };
  return {
    kind: "edit",
    path: revealed(subject.path),
    ...(subject.target && { target: revealed(subject.target) }),
    diff: subject.diff === undefined ? null : parseUnifiedDiff(revealed(subject.diff)),
  };
}

/** Marks that turn the direction of text make it read otherwise than it runs, and control characters do not show. */
function revealed(text: string): string {
  const code = (sign: string) => `\\u${(sign.codePointAt(0) ?? 0).toString(16).padStart(4, "0")}`;
  return text.replace(/(?![\t\n\r])[\p{Cc}\p{Bidi_Control}]/gu, code);
}

/** Of a long input the short arguments come first: a file's content must not push its path out of sight. */
function inputText(input: unknown): string {
  const text = (value: unknown) => JSON.stringify(value, null, 2) ?? "";
  let shown = text(input);
  if (shown.length > GLANCE && isRecord(input))
    shown = text(Object.fromEntries(Object.entries(input).sort(([, a], [, b]) => text(a).length - text(b).length)));
  return shown.length > INPUT_LIMIT ? `${shown.slice(0, INPUT_LIMIT)}…` : shown;
}

function toRemember(scope: agent.ApprovalScope | undefined): ApprovalScope | null {
  return !scope || (scope.kind === "shell" && scope.roots.length === 0) ? null : scope;
}
