// Asks before a folder's own settings, hooks and extensions are loaded for the first time.
import { useState } from "react";
import type { TrustChoice, TrustPrompt } from "../../shared/settings";
import { listInWords } from "../../shared/strings";
import { useT } from "../i18n";
import { Button, Dialog, RadioGroup, type RadioOption } from "../ui";
import "./TrustDialog.css";

export interface TrustDialogProps {
  readonly prompt: TrustPrompt;
  /** The shell closes the dialog and sends the choice. Closing it unanswered is "deny-session". */
  readonly onAnswer: (choice: TrustChoice) => void;
}

export function TrustDialog({ prompt, onAnswer }: TrustDialogProps) {
  const t = useT();
  const [choice, setChoice] = useState<TrustChoice>("trust");
  return (
    <Dialog
      asks
      title={t("trust.title")}
      subtitle={<span className="mono">{prompt.folder}</span>}
      onSubmit={() => onAnswer(choice)}
      onClose={() => onAnswer("deny-session")}
      footer={
        <Button type="submit" variant="primary">
          {t("common.continue")}
        </Button>
      }
    >
      {/* The question has the focus, not an answer: the Enter that sent the message may still be held down. */}
      <p className="dim trust-dialog-question" tabIndex={-1} data-autofocus>
        {t("trust.body", { resources: listInWords(prompt.resources, t) })}
      </p>
      <TrustOptions prompt={prompt} value={choice} onValue={setChoice} />
    </Dialog>
  );
}

interface TrustOptionsProps {
  readonly prompt: TrustPrompt;
  readonly value: TrustChoice;
  readonly onValue: (choice: TrustChoice) => void;
}

export function TrustOptions({ prompt: { parent }, value, onValue }: TrustOptionsProps) {
  const t = useT();
  const viaParent = (
    <>
      {t("trust.trustParent")} <span className="mono small faint">{parent}</span>
    </>
  );
  const options: RadioOption<TrustChoice>[] = [
    { value: "trust", label: t("trust.trust") },
    ...(parent === null ? [] : [{ value: "trust-parent" as const, label: viaParent }]),
    { value: "session", label: t("trust.session") },
    { value: "deny", label: t("trust.deny") },
  ];
  return <RadioGroup label={t("trust.title")} value={value} options={options} onValue={onValue} />;
}
