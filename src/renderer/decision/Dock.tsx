// What all decisions share: the warm band over the message box, and numbered options.
import type { ComponentProps, KeyboardEvent, ReactNode } from "react";
import type { Decision, DecisionAnswer } from "../../shared/session";
import { arrowStep } from "../keys";
import { Column, Mark, stepFocus } from "../ui";
import "./Dock.css";

/** What the decision area gives a dock, which it makes afresh for each decision. */
export interface DockProps<Kind extends Decision["kind"]> {
  readonly sessionId: string;
  readonly decision: Extract<Decision, { kind: Kind }>;
  readonly badges: ReactNode;
  readonly answer: (given: DecisionAnswer) => void;
  /** Another question has come up in it. */
  readonly onTurn: () => void;
}

/** There is one dock in a window. */
export const DOCK_TITLE = "dock-title";

interface DockLook extends Omit<ComponentProps<"section">, "title"> {
  readonly title: string;
  /** The title as it shows, where that is more than words. */
  readonly heading?: ReactNode;
  readonly mark?: ReactNode;
  /** The right end of the header. */
  readonly end: ReactNode;
  /** The main button last. */
  readonly footer?: ReactNode;
}

export function Dock({ title, heading = title, mark, end, footer, children, ...rest }: DockLook) {
  return (
    <section className="dock" aria-label={title} {...rest}>
      <Column>
        <header>
          <Mark>{mark}</Mark>
          <h2 id={DOCK_TITLE}>{heading}</h2>
          <div className="dock-end">{end}</div>
        </header>
        <div className="dock-body">{children}</div>
        {footer && <footer>{footer}</footer>}
      </Column>
    </section>
  );
}

interface OptionsProps {
  readonly label: string;
  /** Told the index of the option whose number was pressed, which may be beyond the last. */
  readonly onNumber: (index: number) => void;
  readonly children: ReactNode;
}

export const OPTION = ".dock-option";

/** `DockOption`s, which the arrows move through, and maybe a `DockField`, which keeps its keys. */
export function DockOptions({ label, onNumber, children }: OptionsProps) {
  function onKey(event: KeyboardEvent<HTMLElement>): void {
    if (event.target instanceof HTMLInputElement || event.ctrlKey || event.metaKey || event.altKey) return;
    const step = arrowStep(event);
    // A held key would answer the next question too.
    const isNumber = /^[1-9]$/.test(event.key) && !event.repeat;
    if (step) stepFocus(event.currentTarget, OPTION, step);
    else if (isNumber) onNumber(Number(event.key) - 1);
    else return;
    event.preventDefault();
  }
  return (
    <fieldset className="dock-options" aria-label={label} onKeyDown={onKey}>
      {children}
    </fieldset>
  );
}

interface OptionProps extends ComponentProps<"button"> {
  /** Its number, or a check box. */
  readonly sign: ReactNode;
  readonly label: string;
  readonly help?: string | null | undefined;
}

export function DockOption({ sign, label, help, children, ...rest }: OptionProps) {
  return (
    <button type="button" className="dock-option" {...rest}>
      <span className="dock-option-sign num faint">{sign}</span>
      <span className="gap">
        <b>{label}</b> {children}
        {help && <small>{help}</small>}
      </span>
    </button>
  );
}

/** The last row of the options: an answer in the user's own words. */
export function DockField({ children }: { children: ReactNode }) {
  return <div className="dock-field">{children}</div>;
}
