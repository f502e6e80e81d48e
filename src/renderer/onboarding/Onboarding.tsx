// The first-run setup: its steps beside the current one. It keeps nothing beyond the page.
import { Check } from "lucide-react";
import { useEffect, useState } from "react";
import { doneSteps, nextStep, ONBOARDING_STEPS, type OnboardingStep, previousStep } from "../../shared/onboarding";
import type { TrustChoice, TrustPrompt } from "../../shared/settings";
import type { StringKey } from "../../shared/strings";
import { unreachable } from "../../shared/unreachable";
import { useT } from "../i18n";
import { same } from "../models/model-text";
import { request } from "../request";
import { useModels, useWorkspaces } from "../streams";
import { LogoSymbol, Row, useAction, useReport } from "../ui";
import { type Way, WayContext } from "./StepFrame";
import { LanguageStep, LookStep, ModelStep, SignInStep, TrustStep } from "./Steps";
import { ToolsStep } from "./ToolsStep";
import { WorkspaceStep } from "./WorkspaceStep";
import "./Onboarding.css";

const STEP_NAMES: Readonly<Record<OnboardingStep, StringKey>> = {
  language: "onboarding.language",
  "sign-in": "onboarding.signIn",
  model: "onboarding.model",
  workspace: "onboarding.workspace",
  trust: "onboarding.trust",
  look: "onboarding.look",
  tools: "onboarding.tools",
};

export function Onboarding({ onFinish }: { onFinish: (workspaceId: string | null) => void }) {
  const report = useReport();
  const catalog = useModels();
  const [step, setStep] = useState<OnboardingStep>("language");
  // Steps completed with their own button in this visit. Skipping does not add to it.
  const [passed, setPassed] = useState<readonly OnboardingStep[]>([]);
  const [chosen, setChosen] = useState<string | null>(null);
  // Until a workspace is chosen here, the first one that is neither the default nor archived
  // stands in. Afterwards only the chosen id counts, and there is no workspace until the list
  // contains it.
  const workspace = useWorkspaces()?.workspaces.find(({ id, isDefault, archivedAt }) =>
    chosen === null ? !isDefault && archivedAt === null : id === chosen,
  );
  const workspaceId = workspace?.id ?? null;
  const trust = useTrustCheck(workspace?.folder);
  // By workspace, and kept here: coming back to the step must not turn a refusal into trust.
  const [choices, setChoices] = useState<ReadonlyMap<string | null, TrustChoice>>(new Map());
  const { busy, run } = useAction();

  // Worked out anew at each render, so a step can become done from outside, for instance when
  // signing in brings models into the catalog. Trust counts as settled only at null: undefined
  // means that the check is still open.
  const done = doneSteps({
    passed,
    signedIn: (catalog?.models.length ?? 0) > 0,
    defaultModel: catalog?.models.some((model) => same(model, catalog.defaults.model)) ?? false,
    workspace: workspaceId,
    trustSettled: trust === null,
  });

  /** Goes by what was done when the button was pressed: the step's own work does not count yet. */
  async function leave(made: string | null = workspaceId): Promise<void> {
    // With no step left, the setup is finished first and the page left after that. If the request
    // fails, `onFinish` is not called and the user stays on the step.
    const next = nextStep(step, done);
    if (next) return setStep(next);
    await request("onboarding.finish", {});
    onFinish(made);
  }

  // Does the step's own work first; if it throws, the step is neither passed nor left, and the
  // error is reported. A workspace made by the work is handed straight to `leave`, because
  // `setChosen` does not change the `workspaceId` that this call already sees. Without one, the
  // default of `leave` applies.
  async function pass(work: Parameters<Way["pass"]>[0]): Promise<void> {
    const made = (await work?.())?.workspaceId;
    if (made) setChosen(made);
    setPassed([...passed, step]);
    await leave(made);
  }

  const previous = previousStep(step);
  // What the steps get through the context. `back` is undefined on the first step. Both ways
  // forward catch their errors inside `run` and pass them to `report`.
  const way: Way = {
    step,
    busy,
    back: previous ? () => setStep(previous) : undefined,
    skip: () => run(() => leave().catch(report)),
    pass: (work) => run(() => pass(work).catch(report)),
  };

  function view() {
    switch (step) {
      case "language":
        return <LanguageStep />;
      case "sign-in":
        return <SignInStep catalog={catalog} />;
      case "model":
        return <ModelStep catalog={catalog} done={done.has("model")} />;
      case "workspace":
        return <WorkspaceStep workspaceId={workspaceId} />;
      case "trust":
        // The choice is "trust" until the user picks another for this workspace. Each change makes
        // a new map, because React would not see a change made in the old one.
        return (
          <TrustStep
            workspace={workspace}
            prompt={trust}
            choice={choices.get(workspaceId) ?? "trust"}
            onChoice={(choice) => setChoices(new Map(choices).set(workspaceId, choice))}
          />
        );
      case "look":
        return <LookStep />;
      case "tools":
        return <ToolsStep />;
      default:
        return unreachable(step);
    }
  }

  return (
    <>
      <StepList current={step} done={done} onStep={setStep} />
      <main className="frame-card">
        <WayContext value={way}>{view()}</WayContext>
      </main>
    </>
  );
}

/** The folder's question; null when there is nothing to ask, undefined until that is known. */
function useTrustCheck(folder: string | undefined): TrustPrompt | null | undefined {
  const report = useReport();
  // The answer keeps the folder it was given for, so that it can be matched with the present one.
  const [answer, setAnswer] = useState<{ folder: string; prompt: TrustPrompt | null }>();
  useEffect(() => {
    // Without a workspace there is no folder to ask about, and the result stays undefined.
    if (folder === undefined) return;
    let wanted = true;
    // A failed check is reported and sets no answer, so the result stays undefined and trust does
    // not count as settled.
    request("trust.check", { folder }).then((prompt) => wanted && setAnswer({ folder, prompt }), report);
    return () => {
      wanted = false;
    };
  }, [folder, report]);
  // When the folder changes, the old answer stops counting in the same render, before the new
  // request has even started. Otherwise the previous folder's question would show for a moment
  // under the new workspace.
  return answer?.folder === folder ? answer?.prompt : undefined;
}

interface StepListProps {
  readonly current: OnboardingStep;
  readonly done: ReadonlySet<OnboardingStep>;
  readonly onStep: (step: OnboardingStep) => void;
}

/**
 * Every step can be opened directly, in any order, whether or not those before it are done. The
 * current step shows its number even when it is done; the tick appears once the user is on another
 * step.
 */
function StepList({ current, done, onStep }: StepListProps) {
  const t = useT();
  const tick = <Check className="ok" role="img" aria-label={t("onboarding.done")} />;
  return (
    <nav className="frame-side onboarding-nav" aria-label={t("onboarding.nav")}>
      <p className="onboarding-welcome">
        <LogoSymbol size={22} />
        {t("onboarding.welcome")}
      </p>
      <div className="scrolls">
        {ONBOARDING_STEPS.map((step, place) => (
          <Row
            key={step}
            aria-current={step === current ? "step" : undefined}
            mark={done.has(step) && step !== current ? tick : place + 1}
            onClick={() => onStep(step)}
          >
            {t(STEP_NAMES[step])}
          </Row>
        ))}
      </div>
      <p className="help">{t("onboarding.cliNote")}</p>
    </nav>
  );
}
