// The decisions that leave no record: extensions' dialogs, a plan, and a site that the browser wants to open.
import type { PlanAnswer, PlanRequest } from "@tolvan-ai/cli";
import type { DecisionAnswer, DecisionRequest, SiteChoice } from "../../../shared/session";
import type { DecisionSpec } from "../decisions";

export function misfit(answer: DecisionAnswer): never {
  throw new Error(`This answer (${answer.kind}) does not fit the decision.`);
}

/** The user's feedback as the field that the runtime takes: absent when nothing was written. */
export function feedbackOf(text: string | null): { feedback?: string } {
  const feedback = text?.trim();
  return feedback ? { feedback } : {};
}

export function selectSpec(title: string, options: readonly string[]): DecisionSpec<string | undefined> {
  return {
    request: { kind: "select", title, options },
    dismissed: undefined,
    settle: (answer) => (answer.kind === "select" && options.includes(answer.value) ? answer.value : misfit(answer)),
  };
}

export function confirmSpec(title: string, message: string): DecisionSpec<boolean> {
  return {
    request: { kind: "confirm", title, message },
    dismissed: false,
    settle: (answer) => (answer.kind === "confirm" ? answer.confirmed : misfit(answer)),
  };
}

export function textSpec(
  request: Extract<DecisionRequest, { kind: "input" | "editor" }>,
): DecisionSpec<string | undefined> {
  return {
    request,
    dismissed: undefined,
    settle: (answer) => (answer.kind === "text" ? answer.value : misfit(answer)),
  };
}

export function siteSpec(url: string, site: string): DecisionSpec<SiteChoice> {
  return {
    request: { kind: "site", url, site },
    dismissed: "deny",
    settle: (answer) => (answer.kind === "site" ? answer.choice : misfit(answer)),
  };
}

/**
 * The decision that asks to approve a plan. Trust is asked at the answer: a plan may wait for long, and trust can be
 * withdrawn meanwhile.
 */
export function planSpec(request: PlanRequest, trusted: () => boolean): DecisionSpec<PlanAnswer | undefined> {
  const { toolCallId, plan, previousMode, canRunAsGoal } = request;
  return {
    request: { kind: "plan", toolCallId, plan, planFile: request.planFile ?? null, previousMode, canRunAsGoal },
    dismissed: undefined,
    settle(given) {
      if (given.kind !== "plan") return misfit(given);
      if (given.answer.kind === "keep-planning") return { kind: "keep-planning", ...feedbackOf(given.answer.feedback) };
      const { mode, goal } = given.answer;
      const offered = [previousMode, "default", "auto", ...(trusted() ? ["yolo"] : [])];
      if (mode === "plan" || !offered.includes(mode) || (goal && !canRunAsGoal)) return misfit(given);
      return { kind: "approve", mode: mode === "yolo" && !trusted() ? "default" : mode, goal };
    },
  };
}
