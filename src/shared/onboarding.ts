// The steps of the first-run setup, and the way through them.
import { initialOf, WORKSPACE_COLORS, type WorkspaceLook } from "./workspace-look";

export const ONBOARDING_STEPS = ["language", "sign-in", "model", "workspace", "trust", "look", "tools"] as const;

export type OnboardingStep = (typeof ONBOARDING_STEPS)[number];

export interface OnboardingProgress {
  /** Those that were left through their primary button. */
  readonly passed: readonly OnboardingStep[];
  readonly signedIn: boolean;
  /** The default model is one of those listed. */
  readonly defaultModel: boolean;
  readonly workspace: string | null;
  readonly trustSettled: boolean;
}

export interface FolderChoice {
  readonly folder: string;
  readonly name: string;
  /** Null for a folder that is no workspace yet. */
  readonly workspaceId: string | null;
  readonly branch: string | null;
}

/** What was set up before counts as done, too. */
export function doneSteps(progress: OnboardingProgress): ReadonlySet<OnboardingStep> {
  const done = new Set(progress.passed);
  if (progress.signedIn) done.add("sign-in");
  if (progress.signedIn && progress.defaultModel) done.add("model");
  if (progress.workspace !== null) done.add("workspace");
  if (progress.workspace !== null && progress.trustSettled) done.add("trust");
  return done;
}

/** Null when every later step is done. */
export function nextStep(step: OnboardingStep, done: ReadonlySet<OnboardingStep>): OnboardingStep | null {
  return ONBOARDING_STEPS.slice(ONBOARDING_STEPS.indexOf(step) + 1).find((later) => !done.has(later)) ?? null;
}

export function previousStep(step: OnboardingStep): OnboardingStep | null {
  return ONBOARDING_STEPS[ONBOARDING_STEPS.indexOf(step) - 1] ?? null;
}

export function workspaceLook(name: string): Pick<WorkspaceLook, "icon" | "color"> {
  const shown = name.trim() || "?";
  const sum = [...shown].reduce((total, character) => total + (character.codePointAt(0) ?? 0), 0);
  return { icon: initialOf(shown), color: WORKSPACE_COLORS[sum % WORKSPACE_COLORS.length] ?? WORKSPACE_COLORS[0] };
}
