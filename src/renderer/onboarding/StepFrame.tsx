// The frame that every step of the setup stands in.
import { createContext, type ReactNode, use, useEffect, useRef } from "react";
import { ONBOARDING_STEPS, type OnboardingStep } from "../../shared/onboarding";
import { useT } from "../i18n";
import { Button } from "../ui";
import "./StepFrame.css";

/** What a step does when it is passed. It may name the setup's workspace. */
type Work = () => Promise<{ readonly workspaceId: string } | null>;

/** The ways out of the current step. While `busy`, `skip` and `pass` do nothing. */
export interface Way {
  readonly step: OnboardingStep;
  readonly busy: boolean;
  readonly back: (() => void) | undefined;
  readonly skip: () => void;
  readonly pass: (work?: Work) => void;
}

export const WayContext = createContext<Way | null>(null);

export function useWay(): Way {
  const way = use(WayContext);
  if (!way) throw new Error("A step needs the setup around it.");
  return way;
}

interface StepFrameProps {
  readonly title: string;
  readonly body: string;
  readonly ready?: boolean;
  readonly work?: Work | undefined;
  /** Stands in the primary button's place. */
  readonly instead?: { readonly label: string; readonly run: () => void } | null;
  readonly children: ReactNode;
}

export function StepFrame({ title, body, ready = true, work, instead, children }: StepFrameProps) {
  const t = useT();
  const { step, busy, back, skip, pass } = useWay();
  const heading = useRef<HTMLHeadingElement>(null);
  // The question has the keyboard, not an answer: the Enter that left the last step may still be held down.
  useEffect(() => heading.current?.focus(), []);

  return (
    <>
      <div className="step-frame scrolls">
        <div className="step-frame-content">
          <header>
            <p className="fig">{t("onboarding.step", { number: ONBOARDING_STEPS.indexOf(step) + 1 })}</p>
            <h1 ref={heading} tabIndex={-1}>
              {title}
            </h1>
            <p className="dim">{body}</p>
          </header>
          {children}
        </div>
      </div>
      {/* Truly disabled while they work, the buttons would lose the focus. */}
      <footer className="step-frame-buttons">
        <Button disabled={!back} onClick={back}>
          {t("common.back")}
        </Button>
        <Button variant="quiet" aria-disabled={busy} onClick={skip}>
          {t("onboarding.skip")}
        </Button>
        <span className="gap" />
        <Button
          variant="primary"
          disabled={!instead && !ready}
          aria-disabled={busy}
          onClick={instead?.run ?? (() => pass(work))}
        >
          {instead?.label ?? t(step === "tools" ? "onboarding.finish" : "common.continue")}
        </Button>
      </footer>
    </>
  );
}
