// The approval of a tool call or of an action that the sandbox blocked.
import type * as agent from "@tolvan-ai/cli";
import { parseUnifiedDiff } from "../../../shared/diff";
import type { Approval, ApprovalScope, ApprovalSubject, DecisionRecord } from "../../../shared/session";
import { approvalRecord } from "../../conversation/decision-records";
import type { DecisionSpec } from "../decisions";
import { TERMINAL_RUN_TOOL_NAME } from "../desktop-tools";
import { feedbackOf, misfit } from "./dialogs";

const INPUT_LIMIT = 2000;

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
  if (request.kind === "sandbox") return { kind: "sandbox", action: request.action };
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

function toSubject(subject: agent.ApprovalSubject): ApprovalSubject {
  if (subject.kind === "command") return subject;
  if (subject.kind === "edit") {
    return {
      ...subject,
      diff: subject.diff === undefined ? null : parseUnifiedDiff(subject.diff),
    };
  }
  const input = JSON.stringify(subject.input, null, 2) ?? "";
  return { kind: "tool", input: input.length > INPUT_LIMIT ? `${input.slice(0, INPUT_LIMIT)}…` : input };
}

function toRemember(scope: agent.ApprovalScope | undefined): ApprovalScope | null {
  return !scope || (scope.kind === "shell" && scope.roots.length === 0) ? null : scope;
}
