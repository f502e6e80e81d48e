// The providers of models.json with their models, beside the form that adds or changes one.
import { Brain, Image, Plus } from "lucide-react";
import { useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { CustomModelView, CustomProvidersView, CustomProviderView } from "../../../shared/models";
import { inWords } from "../../../shared/strings";
import { useAgentFile } from "../../agent-folder";
import { useT } from "../../i18n";
import { CustomModelDialog, type EditedModel } from "../../models/CustomModelDialog";
import { contextText } from "../../models/model-text";
import { request } from "../../request";
import { Badge, Beside, Button, ErrorLine, useAction } from "../../ui";
import { FootNote } from "../controls";
import { apiLabel, CustomProviderForm } from "./CustomProviderForm";
import { Trouble } from "./Trouble";
import "./CustomProvidersPanel.css";

/**
 * An unreadable file leaves only the trouble text: neither the list nor the form is rendered, so
 * nothing can be edited from here.
 */
export function CustomProvidersPanel({ custom, error }: { custom: CustomProvidersView; error: string | null }) {
  const t = useT();
  // Its text ends the sentence itself.
  const fault = custom.kind === "unreadable" && inWords([custom.fault], t).replace(/[.。]$/, "");
  // `fault` is false when the file could be read, and then there is no lead.
  const lead = fault ? t("custom.unreadable", { message: fault }) : undefined;
  return (
    <>
      <Trouble lead={lead} error={error} />
      {custom.kind === "ok" && <Providers providers={custom.providers} />}
    </>
  );
}

/**
 * Holds what is being edited for both the list and the form. The rows report clicks, and the form
 * calls `endEditing` when it is done.
 */
function Providers({ providers }: { providers: readonly CustomProviderView[] }) {
  const t = useT();
  const file = useAgentFile("models.json");
  const removal = useAction();
  // An id outlives a new `providers` array, where a kept object would be out of date.
  const [editedId, setEditedId] = useState<string | null>(null);
  // Null means that the dialog is closed. A provider with a null `model` opens it to add one.
  const [editedModel, setEditedModel] = useState<EditedModel | null>(null);
  const edited = providers.find(({ id }) => id === editedId) ?? null;
  // Setting state while rendering makes React render again at once, and the condition ends that
  // after one pass. Without it, a provider that was removed and later added under the same id
  // would jump into the form by itself.
  if (editedId !== null && !edited) setEditedId(null);
  const panel = useRef<HTMLDivElement>(null);

  /** The form is made anew, so the focus goes back to the provider's row, or to the new form when that has gone. */
  function endEditing(): void {
    // Looked up before the state changes, because afterwards no row carries `aria-current`. The
    // first button in a provider's row is the one that edits it.
    const button = panel.current?.querySelector<HTMLElement>("[aria-current] button");
    // `flushSync` brings the DOM up to date before the next line, so the new form's fields are
    // there to be focused.
    flushSync(() => setEditedId(null));
    // A button whose row was removed is no longer connected. The first input of the panel is then
    // the name field, which is enabled in the form for a new provider.
    (button?.isConnected ? button : panel.current?.querySelector("input"))?.focus();
  }

  // The key on the form remounts it when the edited provider changes, so its fields start from
  // that entry and what was typed before is dropped. `provider === edited` works because both come
  // from the same array. One `removal` serves all rows, with its error below the list.
  return (
    <div ref={panel} className="custom-providers-panel">
      <div>
        {providers.length === 0 && <p className="dim">{t("custom.none")}</p>}
        <ul aria-label={t("custom.tab")}>
          {providers.map((provider) => (
            <Provider
              key={provider.id}
              provider={provider}
              selected={provider === edited}
              onEdit={() => setEditedId(provider.id)}
              onEditModel={(model) => setEditedModel({ provider, model })}
              onRemoveModel={(modelId) =>
                removal.run(() => request("providers.removeCustomModel", { providerId: provider.id, modelId }))
              }
            />
          ))}
        </ul>
        <ErrorLine text={removal.error} />
        <FootNote>{t("custom.where", { file })}</FootNote>
      </div>
      <CustomProviderForm key={edited?.id} entry={edited} onDone={endEditing} />
      {editedModel && <CustomModelDialog {...editedModel} onClose={() => setEditedModel(null)} />}
    </div>
  );
}

/**
 * The callbacks already know their provider, so a row passes on no more than the model concerned.
 */
interface ProviderProps {
  readonly provider: CustomProviderView;
  readonly selected: boolean;
  readonly onEdit: () => void;
  /** Null adds one. */
  readonly onEditModel: (model: CustomModelView | null) => void;
  readonly onRemoveModel: (modelId: string) => void;
}

function Provider({ provider, selected, onEdit, onEditModel, onRemoveModel }: ProviderProps) {
  const t = useT();
  const { id, api, baseUrl, models, problems } = provider;
  // One problem is enough: the summary gives way to the message about the address, and the button
  // offers to fix instead of edit. The models stay listed and editable.
  const faulty = problems.length > 0;
  // Undefined leaves the attribute out. False would be written as `aria-current="false"`, and the
  // selector in `endEditing` would then match rows that are not selected.
  return (
    <li className="custom-providers-panel-provider" aria-current={selected || undefined}>
      <Beside>
        <b className="cut">{id}</b>
        <Badge>{apiLabel(api, t)}</Badge>
        <span className="gap" />
        <Button onClick={onEdit}>{t(faulty ? "custom.fix" : "custom.edit")}</Button>
      </Beside>
      <p className={faulty ? "help err" : "help"}>
        {faulty
          ? t("custom.badBaseUrl")
          : t(models.length === 1 ? "custom.summaryOne" : "custom.summary", {
              url: baseUrl ?? t("custom.noBaseUrl"),
              count: models.length,
            })}
      </p>
      <ul className="custom-providers-panel-models" aria-label={t("customModel.models")}>
        {models.map((model) => (
          <li key={model.id}>
            <ModelWords model={model} />
            <Button
              variant="quiet"
              aria-label={t("custom.editTitle", { name: model.id })}
              onClick={() => onEditModel(model)}
            >
              {t("custom.edit")}
            </Button>
            <Button
              variant="quiet"
              aria-label={t("custom.removeModel", { id: model.id })}
              onClick={() => onRemoveModel(model.id)}
            >
              {t("custom.remove")}
            </Button>
          </li>
        ))}
      </ul>
      <Button
        variant="quiet"
        className="custom-providers-panel-add"
        icon={<Plus size={14} />}
        onClick={() => onEditModel(null)}
      >
        {t("customModel.addModel")}
      </Button>
    </li>
  );
}

/**
 * A model without a name shows its id in the name's place, and the id is not repeated beside it.
 * The context size is compared with null, so only an unknown size is left out.
 */
function ModelWords({ model: { id, name, contextWindow, reasoning, image } }: { model: CustomModelView }) {
  const t = useT();
  // The icons stand alone without text, so the role and the label give each one a name for screen
  // readers, and the tip shows the same words.
  const mark = (label: string) => ({
    size: 14,
    className: "faint",
    role: "img",
    "aria-label": label,
    "data-tip": label,
  });
  return (
    <>
      <span className="gap cut" data-tip={id}>
        {name ?? id} {name !== null && <span className="mono fig">{id}</span>}
      </span>
      {contextWindow !== null && <span className="fig">{contextText(contextWindow)}</span>}
      {reasoning && <Brain {...mark(t("models.abilityThinking"))} />}
      {image && <Image {...mark(t("models.abilityImage"))} />}
    </>
  );
}
