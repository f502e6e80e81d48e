// A provider's models with their sizes and prices, to pick one from.
import { type ModelView, modelKey } from "../../shared/models";
import { useT } from "../i18n";
import { Badge, Lines, stepByArrows } from "../ui";
import { contextText, priceText, thinks } from "./model-text";
import "./ModelTable.css";

interface ModelTableProps {
  readonly models: readonly ModelView[];
  readonly label: string;
  readonly onUse: (model: ModelView) => void;
}

export function ModelTable({ models, label, onUse }: ModelTableProps) {
  const t = useT();

  return (
    <Lines
      className="model-table"
      role="listbox"
      aria-label={label}
      onKeyDown={(event) => stepByArrows(event, "button", event.currentTarget)}
    >
      <div className="model-table-head fig" aria-hidden>
        <span>{t("models.model")}</span>
        <span>{t("models.context")}</span>
        <span>{t("models.price")}</span>
        <span>{t("models.can")}</span>
      </div>
      {models.map((model, place) => (
        <button
          key={modelKey(model)}
          type="button"
          role="option"
          aria-selected={false}
          tabIndex={place === 0 ? 0 : -1}
          onClick={() => onUse(model)}
        >
          <span className="cut">{model.id}</span>
          <span className="fig">{contextText(model.contextWindow)}</span>
          <span className="fig">{priceText(model.price)}</span>
          <span className="model-table-abilities">
            {thinks(model) && <Badge>{t("models.think")}</Badge>}
            {model.image && <Badge>{t("models.image")}</Badge>}
          </span>
        </button>
      ))}
    </Lines>
  );
}
