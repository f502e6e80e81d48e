// Adds a model to a custom provider, or changes what models.json says about one.
import { useState } from "react";
import { type CustomModelView, type CustomProviderView, THINKING_LEVELS } from "../../shared/models";
import { useT } from "../i18n";
import { request } from "../request";
import {
  Beside,
  Dialog,
  DialogButtons,
  ErrorLine,
  Field,
  FieldGroup,
  Fold,
  FoldArrow,
  Input,
  Segments,
  Switch,
  useAction,
} from "../ui";
import {
  entryOf,
  formOf,
  type ModelForm,
  type ModelProblems,
  problemsOf,
  RATE_FIELDS,
  withLevelToggled,
  withReasoning,
} from "./custom-model-form";
import { Levels } from "./Levels";
import { contextText } from "./model-text";
import "./CustomModelDialog.css";

/**
 * In tokens. The field beside these choices still takes other figures.
 */
const CONTEXT_CHOICES = [8000, 32_000, 128_000, 200_000, 1_000_000];

export interface EditedModel {
  readonly provider: CustomProviderView;
  /** Null adds one. */
  readonly model: CustomModelView | null;
}

/**
 * The sections keep no form state of their own: each change hands a whole new form up to the
 * dialog, which passes it down again.
 */
interface SectionProps {
  readonly form: ModelForm;
  readonly problems: ModelProblems;
  readonly onForm: (form: ModelForm) => void;
}

/**
 * One `form` state feeds all sections, and the problems are worked out anew from it on each draw.
 * Saving goes by the full `problems`, while the sections get `shown`, which may hold one back.
 */
export function CustomModelDialog({ provider, model, onClose }: EditedModel & { readonly onClose: () => void }) {
  const t = useT();
  const action = useAction();
  // Read from `model` on the first draw only; a different `model` passed to the same mounted
  // dialog would not refill the form.
  const [form, setForm] = useState(() => formOf(model));
  const [tried, setTried] = useState(false);
  const [priceOpen, setPriceOpen] = useState(false);
  // The edited model's own id is left out, so that it is not compared with itself. When adding,
  // there is no such id and the whole list stays.
  const otherIds = provider.models.map(({ id }) => id).filter((id) => id !== model?.id);
  const problems = problemsOf(form, otherIds);

  function save(): void {
    // From now on a missing id is shown as well, even if the save stops below.
    setTried(true);
    // The message about prices stands inside the fold and would go unseen while that is closed.
    if (problems.price) setPriceOpen(true);
    if (Object.values(problems).some(Boolean)) return;
    // `originalId` is the id from before the edit, as the form may hold a new one: renaming "a" to
    // "b" sends "a" here and "b" within `model`. Null stands for an added model.
    const change = { providerId: provider.id, originalId: model?.id ?? null, model: entryOf(form) };
    // Closing waits for the request to succeed; a rejected one skips `onClose`, and what was typed
    // stays in the dialog.
    action.run(() => request("providers.saveCustomModel", change).then(onClose));
  }

  // A new form starts without an id, which is no mistake yet, so that one message waits for the
  // first try to save. Other problems show at once.
  const shown = tried || problems.id !== "customModel.idRequired" ? problems : { ...problems, id: null };
  const section = { form, problems: shown, onForm: setForm };
  return (
    <Dialog
      eyebrow={provider.id}
      title={model ? t("customModel.editTitle", { id: model.id }) : t("customModel.addTitle")}
      onSubmit={save}
      onClose={onClose}
      footer={<DialogButtons submit={t("common.save")} disabled={action.busy} onCancel={onClose} />}
    >
      <Basics {...section} />
      <Abilities {...section} />
      <div>
        <button
          type="button"
          className="custom-model-dialog-head"
          aria-expanded={priceOpen}
          onClick={() => setPriceOpen(!priceOpen)}
        >
          {t("customModel.price")}
          <FoldArrow />
        </button>
        <Fold open={priceOpen}>
          <Prices {...section} />
        </Fold>
      </div>
      <ErrorLine text={action.error} />
    </Dialog>
  );
}

/**
 * The context field and the segments edit the same string. Picking 32,000 writes "32000" into the
 * field, and typing "32000" yields the number of that choice; a figure such as "50000" equals none
 * of them.
 */
function Basics({ form, problems, onForm }: SectionProps) {
  const t = useT();
  return (
    <section className="custom-model-dialog-section">
      <h3 className="custom-model-dialog-head">{t("customModel.basic")}</h3>
      <Field
        label={t("customModel.id")}
        help={t("customModel.idHint")}
        error={problems.id && t(problems.id, { id: form.id.trim() })}
      >
        <Input
          mono
          maxLength={300}
          placeholder="qwen3-coder"
          value={form.id}
          onValue={(id) => onForm({ ...form, id })}
        />
      </Field>
      <Field label={t("customModel.displayName")}>
        <Input
          maxLength={200}
          placeholder={t("customModel.displayNameHint")}
          value={form.name}
          onValue={(name) => onForm({ ...form, name })}
        />
      </Field>
      <div className="custom-model-dialog-pairs">
        {(["contextWindow", "maxTokens"] as const).map((size) => (
          <Field key={size} label={t(`customModel.${size}`)} error={problems[size] && t(problems[size])}>
            <Figure
              unit={t("customModel.tokens")}
              value={form[size]}
              onValue={(text) => onForm({ ...form, [size]: text })}
            />
          </Field>
        ))}
      </div>
      <Segments
        label={t("models.context")}
        value={Number(form.contextWindow)}
        options={CONTEXT_CHOICES.map((value) => ({ value, label: contextText(value) }))}
        onValue={(tokens) => onForm({ ...form, contextWindow: String(tokens) })}
      />
    </section>
  );
}

/**
 * Reasoning and its levels change through helpers that return a whole form, whereas `image` is a
 * plain field set in place. The levels are drawn only while reasoning is on.
 */
function Abilities({ form, onForm }: SectionProps) {
  const t = useT();
  return (
    <section className="custom-model-dialog-section">
      <h3 className="custom-model-dialog-head">{t("customModel.abilities")}</h3>
      <Ability name="reasoning" checked={form.reasoning} onValue={(on) => onForm(withReasoning(form, on))} />
      {form.reasoning && (
        <FieldGroup label={t("customModel.levels")} help={t("customModel.levelsHint")}>
          <Levels
            label={t("customModel.levels")}
            levels={THINKING_LEVELS}
            pressed={form.levels}
            onPress={(level) => onForm(withLevelToggled(form, level))}
          />
        </FieldGroup>
      )}
      <Ability name="image" checked={form.image} onValue={(image) => onForm({ ...form, image })} />
    </section>
  );
}

/**
 * `name` also picks the texts: "image" reads `customModel.image` and `customModel.imageHint`. The
 * remaining props go to the switch as they are.
 */
function Ability({
  name,
  ...control
}: {
  name: "reasoning" | "image";
  checked: boolean;
  onValue: (on: boolean) => void;
}) {
  const t = useT();
  return (
    <Beside>
      <div className="gap">
        {t(`customModel.${name}`)}
        <p className="help">{t(`customModel.${name}Hint`)}</p>
      </div>
      <Switch label={t(`customModel.${name}`)} {...control} />
    </Beside>
  );
}

/**
 * The rates share a single problem, so its message stands below them all instead of at one field.
 */
function Prices({ form, problems, onForm }: SectionProps) {
  const t = useT();
  return (
    <div className="custom-model-dialog-section custom-model-dialog-prices">
      <div className="custom-model-dialog-pairs">
        {RATE_FIELDS.map((rate) => (
          <Field key={rate} label={t(`customModel.${rate}`)}>
            <Figure
              unit={t("customModel.perMillion")}
              value={form[rate]}
              onValue={(text) => onForm({ ...form, [rate]: text })}
            />
          </Field>
        ))}
      </div>
      <ErrorLine text={problems.price && t(problems.price)} />
    </div>
  );
}

/**
 * Hands on the text, not a number, so a half-typed "0." survives the next draw. `inputMode` merely
 * suggests an on-screen keyboard and keeps no letters out; judging the text is left to
 * `problemsOf`.
 */
function Figure({ unit, ...input }: { unit: string; value: string; onValue: (text: string) => void }) {
  return (
    <Beside>
      <Input className="num" inputMode="decimal" {...input} />
      <span className="fig">{unit}</span>
    </Beside>
  );
}
