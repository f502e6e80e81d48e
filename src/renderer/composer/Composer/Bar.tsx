// The row of controls under the text.
import { ArrowUp, ListTodo, X } from "lucide-react";
import { type MouseEvent, type ReactNode, useRef } from "react";
import { ApprovalControl } from "../../approval/ApprovalControl";
import { useT } from "../../i18n";
import { anchorAbove, Busy, Button, IconButton, useChord } from "../../ui";
import type { BoxProps, ModelControl } from "./controls";
import "./Bar.css";

/**
 * MessageBox spreads its whole props into the bar; these are the ones read here.
 */
interface BarProps extends Pick<BoxProps, "approval" | "where" | "starting" | "model" | "run"> {
  readonly plus: ReactNode;
  /** Null while nothing can be sent. */
  readonly onSubmit: (() => void) | null;
}

/**
 * The last button is Stop while there is a run and Send otherwise, and both call press. The note
 * shown while starting and the empty span in its place share the "gap" class.
 */
export function Bar({ plus, approval, where, starting, model, run, onSubmit }: BarProps) {
  const t = useT();
  /** Send and Stop take each other's place, so the second half of a double click would press the other. */
  function press({ detail }: MouseEvent): void {
    // The detail of a click counts presses in a row: 1 for the first, 2 for the second half of a
    // double click. A press from the keyboard has 0 and passes.
    if (detail > 1) return;
    // Asks for the run first, as the choice of button below does, so what happens matches the
    // button that is shown. Without a run and with nothing to send, a press does nothing.
    if (run) run.onStop();
    else onSubmit?.();
  }
  return (
    <div className="bar">
      {plus}
      {approval?.state.mode === "plan" && (
        <Button
          variant="quiet"
          className="bar-plan"
          icon={<ListTodo />}
          aria-label={t("composer.leavePlan")}
          onClick={approval.leavePlan}
        >
          {t("mode.plan")}
          <X size={12} className="faint" />
        </Button>
      )}
      {approval && <ApprovalControl controls={approval} />}
      {where}
      {starting ? <Busy className="bar-note gap cut small">{t("composer.starting")}</Busy> : <span className="gap" />}
      {model && <ModelButton model={model} />}
      {run ? (
        <IconButton className="bar-stop" label={t("composer.stop")} icon={<i />} onClick={press} />
      ) : (
        <IconButton
          className="bar-send"
          label={t("composer.send")}
          icon={<ArrowUp />}
          disabled={!onSubmit}
          onClick={press}
        />
      )}
    </div>
  );
}

/**
 * A component of its own because hooks cannot be called conditionally: this way the chord is
 * registered only while there is a model to show.
 */
function ModelButton({ model }: { model: ModelControl }) {
  const t = useT();
  const button = useRef<HTMLButtonElement>(null);
  // Click and chord share this, so both anchor the menu to the button. Before the button is
  // mounted the ref is null and nothing opens.
  const open = () => button.current && model.open(anchorAbove(button.current, "end"));
  useChord("L", open);
  return (
    <Button
      ref={button}
      variant="quiet"
      aria-label={t("composer.model", { model: model.text })}
      aria-haspopup="dialog"
      onClick={open}
    >
      <span className="cut">{model.text}</span>
    </Button>
  );
}
