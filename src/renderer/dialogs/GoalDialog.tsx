/*
 * Takes the objective for a session's goal, either a new one or a change to the current one, and
 * sends it as a command. The budgets are fetched apart and only shown, so the goal can be started
 * before they arrive. Starting needs a trusted folder and an objective that is not blank; without
 * trust, a warning leads to the settings page for it.
 */
import { useEffect, useState } from "react";
import { type GoalBudgets, goalTokens } from "../../shared/goal";
import { useActions } from "../actions";
import { usePasted } from "../composer/pasted";
import { useT } from "../i18n";
import { isModEnter } from "../keys";
import { request } from "../request";
import { Dialog, DialogButtons, Field, Input, Note, TextArea } from "../ui";
import "./GoalDialog.css";

const MAX_OBJECTIVE = 10_000;

interface GoalDialogProps {
  readonly sessionId: string;
  readonly mode: "set" | "edit";
  readonly objective: string | null;
  readonly trusted: boolean;
  readonly onClose: () => void;
}

export function GoalDialog({ sessionId, mode, objective, trusted, onClose }: GoalDialogProps) {
  const t = useT();
  const { navigate, report } = useActions();
  const [text, setText] = useState(objective ?? "");
  const [budgets, setBudgets] = useState<GoalBudgets | null>(null);
  // Until the answer comes budgets is null and the fields are blank. A failure is reported and
  // leaves them so, but does not block the form.
  useEffect(() => void request("session.goalBudgets", { sessionId }).then(setBudgets, report), [sessionId, report]);
  const { onPaste, said } = usePasted();
  const ready = trusted && text.trim() !== "";

  function start(): void {
    // The disabled button does not cover every way in: the text area calls start directly on its
    // key shortcut, so the condition is checked again here.
    if (!ready) return;
    const command = { kind: mode, objective: text.trim() };
    // Not awaited: the dialog closes at once, and a later failure reaches the user through report
    // alone. The command carries the trimmed text, while said gets the text as typed.
    request("session.goal", { sessionId, command, ...said(text) }).catch(report);
    onClose();
  }

  function openTrust(): void {
    onClose();
    navigate({ kind: "settings", page: "trust" });
  }

  function budgetText(kind: keyof GoalBudgets): string {
    if (!budgets) return "";
    // Here null means no limit, unlike a null budgets above, which means not loaded yet. Tokens go
    // through goalTokens; a budget of 20 turns is shown plainly as "20".
    const budget = budgets[kind];
    if (budget === null) return t("goal.noLimit");
    return kind === "tokens" ? goalTokens(budget) : String(budget);
  }

  return (
    <Dialog
      title={t(`goal.${mode}Title`)}
      subtitle={t(`goal.${mode}Subtitle`)}
      footer={
        <DialogButtons submit={t(mode === "set" ? "goal.start" : "common.save")} disabled={!ready} onCancel={onClose} />
      }
      onSubmit={start}
      onClose={onClose}
    >
      <Field label={t("goal.objective")} help={t("goal.objectiveHelp")}>
        <TextArea
          rows={3}
          maxLength={MAX_OBJECTIVE}
          data-autofocus
          value={text}
          onValue={setText}
          onPaste={onPaste}
          onKeyDown={(event) => isModEnter(event) && start()}
        />
      </Field>
      <div className="goal-dialog-budgets">
        {(["tokens", "turns", "minutes"] as const).map((kind) => (
          <Field key={kind} label={t(`goal.${kind}`)}>
            <Input readOnly tabIndex={-1} value={budgetText(kind)} />
          </Field>
        ))}
      </div>
      <p className="help">{t("goal.budgetsHelp")}</p>
      {!trusted && (
        <Note kind="warn">
          {t("goal.untrusted")}
          {t("common.gap")}
          <button type="button" className="link" onClick={openTrust}>
            {t("goal.trustFolder")}
          </button>
        </Note>
      )}
    </Dialog>
  );
}
