// Whether, and in which mode, the agent implements its plan. The plan itself stands in the conversation.
import { type KeyboardEvent, useRef, useState } from "react";
import type { ApprovalMode } from "../../shared/decisions";
import type { PlanAnswer } from "../../shared/session";
import type { Translate } from "../../shared/strings";
import { MODE_KEYS } from "../approval/approval-text";
import type { ModelControl } from "../composer/Composer";
import { useT } from "../i18n";
import { isEnter } from "../keys";
import { request } from "../request";
import { anchorBelow, Button, Input, useReport } from "../ui";
import { createBegunAnswer } from "./begun-answer";
import { Dock, DockField, DockOption, DockOptions, type DockProps, OPTION } from "./Dock";

interface Choice {
  readonly label: string;
  readonly help?: string;
  readonly answer: PlanAnswer;
}

interface PlanPanelProps extends DockProps<"plan"> {
  readonly model: ModelControl | null;
}

/**
 * Keeps a half-written note per session, so it is there again when the same plan is shown again.
 */
const useNote = createBegunAnswer<string>();

export function PlanPanel({ sessionId, decision, badges, answer, model }: PlanPanelProps) {
  const t = useT();
  const report = useReport();
  const ref = useRef<HTMLElement>(null);
  const [note, setNote] = useNote(sessionId, decision, "");
  // Built anew on each render, so it carries the note as it stands now. A note of only spaces
  // becomes null, which means no feedback.
  const keep: Choice = { label: t("plan.keep"), answer: { kind: "keep-planning", feedback: note.trim() || null } };
  // Keep planning has to stay last, since `keeping` is worked out from the length: two approvals
  // put it at index 2, three at index 3.
  const choices = [...approvals(decision, t), keep];
  const keeping = choices.length - 1;
  // Read on the first render only. A note that was begun earlier brings the dock back with keep
  // planning selected; otherwise the first approval is.
  const [selected, setSelected] = useState(note ? keeping : 0);
  // Taken from this render's own list, so that the comparisons by identity below (`chosen ===
  // keep`, `choice === chosen`) hold.
  const chosen = choices[selected] ?? keep;
  const pick = (choice: Choice) => answer({ kind: "plan", answer: choice.answer });
  const openFile = () => request("session.openPlanFile", { sessionId, planId: decision.toolCallId }).catch(report);

  // A click on an option only selects it, while Enter on it answers. Without `preventDefault` the
  // browser would also turn that Enter into a click on the button.
  function onOptionKey(event: KeyboardEvent): void {
    if (!isEnter(event)) return;
    event.preventDefault();
    pick(chosen);
  }

  const footer = (
    <>
      <span className="gap help">{t(decision.planFile ? "plan.hintFile" : "plan.hint")}</span>
      {decision.planFile && (
        <Button variant="quiet" data-tip={decision.planFile} onClick={openFile}>
          {t("plan.editFile")}
        </Button>
      )}
      <Button variant="primary" onClick={() => pick(chosen)}>
        {t(chosen === keep ? "plan.keepButton" : "plan.implement")}
      </Button>
    </>
  );
  const end = (
    <>
      {model && <Implementer model={model} />}
      {badges}
    </>
  );
  // A number key only moves the focus, and the focus selects through `onFocus`; nothing is
  // answered yet, unlike in a plain choice. A number beyond the last option finds no element and
  // does nothing.
  return (
    <Dock ref={ref} title={t("plan.title")} end={end} footer={footer}>
      <DockOptions
        label={t("plan.title")}
        onNumber={(index) => ref.current?.querySelectorAll<HTMLElement>(OPTION)[index]?.focus()}
      >
        {[...choices.entries()].map(([index, choice]) => (
          <DockOption
            key={index}
            sign={index + 1}
            label={choice.label}
            help={choice.help}
            aria-pressed={choice === chosen}
            data-autofocus={index === selected || undefined}
            onFocus={() => setSelected(index)}
            onClick={() => setSelected(index)}
            onDoubleClick={() => pick(chosen)}
            onKeyDown={onOptionKey}
          />
        ))}
        <DockField>
          <Input
            className="gap"
            aria-label={t("plan.feedback")}
            placeholder={t("plan.feedback")}
            value={note}
            onValue={(text) => {
              // Any change of the text selects keep planning, even one that empties the field, so
              // the main button then sends the note as well.
              setNote(text);
              // An approval cannot take the note along. One that the user chooses after this is meant.
              setSelected(keeping);
            }}
            onKeyDown={(event) => isEnter(event) && note.trim() && pick(keep)}
          />
          <Button disabled={!note.trim()} onClick={() => pick(keep)}>
            {t("plan.send")}
          </Button>
        </DockField>
      </DockOptions>
    </Dock>
  );
}

/**
 * Gives two or three approvals, the mode from before the plan first. The second offers "auto", or
 * "default" where the mode was "auto" already. The goal is added only if the decision allows it:
 * from "auto" with a goal the list is auto, default, auto as a goal.
 */
function approvals({ previousMode, canRunAsGoal }: PlanPanelProps["decision"], t: Translate): Choice[] {
  const approve = (mode: ApprovalMode, goal = false): PlanAnswer => ({ kind: "approve", mode, goal });
  const back = t("plan.backTo", { mode: t(MODE_KEYS[previousMode]) });
  return [
    { label: back, help: t("plan.backToHelp"), answer: approve(previousMode) },
    previousMode === "auto"
      ? { label: t("plan.withAsk"), help: t("plan.withAskHelp"), answer: approve("default") }
      : { label: t("plan.withAuto"), help: t("plan.withAutoHelp"), answer: approve("auto") },
    ...(canRunAsGoal ? [{ label: t("plan.goal"), help: t("plan.goalHelp"), answer: approve(previousMode, true) }] : []),
  ];
}

/**
 * Names the model beside the plan and opens its menu below the button, aligned to the button's
 * end.
 */
function Implementer({ model }: { model: ModelControl }) {
  const t = useT();
  return (
    <>
      <span className="small faint">{t("plan.with")}</span>
      <Button
        variant="quiet"
        menu
        aria-label={t("composer.model", { model: model.text })}
        onClick={({ currentTarget }) => model.open(anchorBelow(currentTarget, "end"))}
      >
        {model.text}
      </Button>
    </>
  );
}
