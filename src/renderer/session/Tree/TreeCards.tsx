// What stands beside the tree: the selected entry, and the question before a move.
import { type FormEvent, useEffect, useRef, useState } from "react";
import type { ListedEntry } from "../../../shared/session-tree";
import type { StringKey } from "../../../shared/strings";
import { useT } from "../../i18n";
import { Badge, Button, Dot, Field, Input, RadioGroup, TextArea } from "../../ui";
import { KIND_KEYS, rowText } from "./row-text";
import type { BranchSummary, useTree } from "./use-tree";
import "./TreeCards.css";

/**
 * The browser counts this in UTF-16 units, so an emoji may use up two or more. It limits what the
 * user types, not a value that is set by code.
 */
const LABEL_LIMIT = 200;

interface SelectedCardProps {
  readonly entry: ListedEntry;
  readonly session: ReturnType<typeof useTree>;
  /**
   * Held by TreeView and not here, because the list's keys open the form as well, Escape closes
   * it, and the list's own keys are off while it is open.
   */
  readonly labeling: boolean;
  readonly onLabeling: (labeling: boolean) => void;
}

export function SelectedCard({ entry, session, labeling, onLabeling }: SelectedCardProps) {
  const t = useT();
  const { role, text } = rowText(entry, t);
  // False while no tree is there, since an entry's id is never undefined.
  const here = entry.id === session.tree?.currentId;
  // A move under way blocks choosing and forking. Copying and labeling stay possible.
  const moving = session.moving !== null;
  // Shown only if the entry is not where the session stands: there the button reads "tree.here"
  // and is disabled, whatever the kind.
  const choice: StringKey = entry.kind === "user" ? "tree.resend" : "tree.continue";
  // The label form is keyed by the entry: if another row is selected while the form is open, it
  // starts again from that entry's label, and a half-typed text cannot end up on the wrong one.
  return (
    <section className="tree-cards-card" aria-label={t("tree.selected")}>
      <h2>
        {t("tree.selectedKind", { kind: t(KIND_KEYS[entry.kind]) })}
        {entry.label !== null && (
          <Badge tone="accent" className="cut">
            {entry.label}
          </Badge>
        )}
      </h2>
      <p className="dim">
        {role}
        {text}
      </p>
      <div className="tree-cards-buttons">
        <Button variant="strong" disabled={here || moving} onClick={() => session.choose(entry)}>
          {t(here ? "tree.here" : choice)}
        </Button>
        <Button disabled={moving} onClick={() => session.fork(entry)}>
          {t("tree.fork")}
        </Button>
        <Button variant="quiet" onClick={() => session.copy(entry)}>
          {t("tree.copy")}
        </Button>
        <Button variant="quiet" onClick={() => onLabeling(true)}>
          {t(entry.label === null ? "tree.addLabel" : "tree.renameLabel")}
        </Button>
      </div>
      {labeling && (
        <LabelForm
          key={entry.id}
          label={entry.label ?? ""}
          onSave={(label) => session.setLabel(entry, label)}
          onClose={() => onLabeling(false)}
        />
      )}
      <p className="help">{t("tree.pickHelp")}</p>
    </section>
  );
}

function LabelForm({
  label,
  onSave,
  onClose,
}: {
  label: string;
  onSave: (label: string) => void;
  onClose: () => void;
}) {
  const t = useT();
  // The label is read on mount only; a later change of it does not overwrite what is being typed.
  const [text, setText] = useState(label);
  // Keeps the browser from submitting the form as a page load, then closes it before saving,
  // without waiting for the result. The text is handed over as typed: a cleared field gives an
  // empty string, and spaces are not trimmed.
  function save(event: FormEvent): void {
    event.preventDefault();
    onClose();
    onSave(text);
  }
  return (
    <form className="tree-cards-label" onSubmit={save}>
      <Field label={t("tree.labelField")}>
        <Input
          autoFocus
          maxLength={LABEL_LIMIT}
          value={text}
          onValue={setText}
          onFocus={({ target }) => target.select()}
        />
      </Field>
      <div className="tree-cards-buttons">
        <Button type="submit">{t("common.save")}</Button>
        <Button variant="quiet" onClick={onClose}>
          {t("common.cancel")}
        </Button>
      </div>
    </form>
  );
}

interface SummaryQuestionProps {
  /** While the move goes on; the answers are still there should it fail. */
  readonly hidden: boolean;
  /**
   * Gets the choice in the form that session.move takes; which entry is meant is known only to the
   * caller.
   */
  readonly onContinue: (summary: BranchSummary) => void;
  readonly onBack: () => void;
}

/**
 * Stays mounted while hidden and draws nothing, so the choice and the instructions outlive a move
 * that fails. The caller keys it by the entry asked about, so a question for another entry starts
 * fresh.
 */
export function SummaryQuestion({ hidden, onContinue, onBack }: SummaryQuestionProps) {
  const t = useT();
  const ref = useRef<HTMLFormElement>(null);
  const [choice, setChoice] = useState<"none" | "summarize" | "instructions">("summarize");
  const [instructions, setInstructions] = useState("");
  // Runs when the question first shows and again when it comes back after a failed move. The focus
  // goes to the checked radio button, so the arrow keys can change the answer and Enter can submit
  // it straight away.
  useEffect(() => {
    if (hidden) return;
    ref.current?.querySelector<HTMLElement>(":checked")?.focus();
    ref.current?.scrollIntoView({ block: "nearest" });
  }, [hidden]);
  // Has to stay below the hooks: React needs the same hooks in the same order on every render,
  // hidden or not.
  if (hidden) return null;

  function submit(event: FormEvent): void {
    event.preventDefault();
    // Trimmed for the test only. Instructions of nothing but spaces become null, which makes the
    // answer the same as a plain "summarize"; " keep the names" is passed on with its leading
    // space. Text typed before switching back to another option is ignored, as choice is tested
    // first.
    const given = choice === "instructions" && instructions.trim() !== "" ? instructions : null;
    onContinue(choice === "none" ? { kind: "none" } : { kind: "summarize", instructions: given });
  }

  return (
    <form ref={ref} className="tree-cards-card" role="dialog" aria-label={t("tree.question")} onSubmit={submit}>
      <h2>
        <Dot tone="yours" />
        {t("tree.question")}
      </h2>
      <RadioGroup
        label={t("tree.question")}
        value={choice}
        options={[
          { value: "none", label: t("tree.noSummary") },
          { value: "summarize", label: t("tree.summarize"), help: t("tree.summarizeHelp") },
          { value: "instructions", label: t("tree.summarizeWith") },
        ]}
        onValue={setChoice}
      />
      {choice === "instructions" && (
        <TextArea
          rows={2}
          aria-label={t("tree.instructions")}
          placeholder={t("tree.instructionsPlaceholder")}
          value={instructions}
          onValue={setInstructions}
        />
      )}
      <div className="tree-cards-buttons">
        <Button type="submit" variant="primary">
          {t("tree.continueButton")}
        </Button>
        <Button onClick={onBack}>{t("tree.backToTree")}</Button>
      </div>
      <p className="help">{t("tree.skipHelp")}</p>
    </form>
  );
}
