// The approval of a tool call or of an action that the sandbox blocked.
import { isRecord } from "@tolvan-ai/base";
import type * as agent from "@tolvan-ai/cli";
import { parseUnifiedDiff } from "../../../shared/diff";
import { revealed, revealedCommand, revealedPath } from "../../../shared/revealed";
import type { Approval, ApprovalScope, ApprovalSubject, DecisionRecord } from "../../../shared/session";
import { approvalRecord } from "../../conversation/decision-records";
import type { DecisionSpec } from "../decisions";
import { TERMINAL_RUN_TOOL_NAME } from "../desktop-tools";
import { feedbackOf, misfit } from "./dialogs";

const INPUT_LIMIT = 100_000;
/** What is kept of each text once others have used that up. */
const GLANCE = 2000;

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
    const shown = action.kind === "command" ? toCommand(action) : { ...action, path: revealedPath(action.path) };
    return { kind: "sandbox", action: shown };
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
  return { kind: "command", command: revealedCommand(command) };
}

function toSubject(subject: agent.ApprovalSubject): ApprovalSubject {
  if (subject.kind === "command") {
    const { terminal, runsProgram = false } = subject;
    return { ...toCommand(subject), ...(terminal && { terminal: revealed(terminal), runsProgram }) };
  }
  if (subject.kind === "tool") return { kind: "tool", input: inputText(subject.input) };
  return {
    kind: "edit",
    path: revealedPath(subject.path),
    ...(subject.target && { target: revealedPath(subject.target) }),
    diff: subject.diff === undefined ? null : parseUnifiedDiff(revealed(subject.diff)),
  };
}

/** Of a long input the short arguments come first: a file's content must not push its path out of sight. */
function inputText(input: unknown): string {
  const size = (value: unknown) => JSON.stringify(value)?.length ?? 0;
  const shown =
    isRecord(input) && size(input) > GLANCE
      ? Object.fromEntries(Object.entries(input).sort(([, a], [, b]) => size(a) - size(b)))
      : input;
  // Texts are cut, not the JSON: the window takes that apart.
  let room = INPUT_LIMIT;
  const text = JSON.stringify(
    shown,
    (_name, value: unknown) => {
      if (isRecord(value))
        return Object.fromEntries(Object.entries(value).map(([name, each]) => [revealed(name), each]));
      if (typeof value !== "string") return value;
      // Also after a long text each shows its ends: of several files, the first must not hide the others' paths.
      const end = Math.floor(Math.max(room, GLANCE) / 2);
      const left = value.length - 2 * end;
      room -= Math.min(value.length, 2 * end);
      return left > 0
        ? `${revealed(value.slice(0, end))} … +${left} … ${revealed(value.slice(-end))}`
        : revealed(value);
    },
    2,
  );
  return text ?? "";
}

function toRemember(scope: agent.ApprovalScope | undefined): ApprovalScope | null {
  return !scope || (scope.kind === "shell" && scope.roots.length === 0) ? null : scope;
}
