// Models with their sizes and prices, to pick one from.
import { useEffect, useRef } from "react";
import { type ModelRef, type ModelView, modelKey } from "../../shared/models";
import { useT } from "../i18n";
import { Badge, Lines, stepByArrows } from "../ui";
import { contextText, priceText, same, thinks } from "./model-text";
import "./ModelTable.css";

interface ModelTableProps {
  readonly models: readonly ModelView[];
  readonly label: string;
  /** Its row is the selected one, and is kept in view. */
  readonly highlighted?: ModelRef | null;
  /**
   * This row gets a check mark. It is independent of the highlighted one, which is what the
   * listbox reports as selected.
   */
  readonly current?: ModelRef | null;
  readonly defaultModel?: ModelRef | null;
  readonly customProviders?: ReadonlySet<string>;
  /** For a page of its own rather than a dialog. */
  readonly tall?: boolean;
  readonly onUse: (model: ModelView) => void;
}

/**
 * The highlight belongs to the caller: this table displays it and scrolls to it, but reports only
 * a click on a row, through `onUse`. Arrow keys are left to `stepByArrows`, which works on the row
 * buttons.
 */
export function ModelTable(props: ModelTableProps) {
  const { models, label, highlighted, current, defaultModel, customProviders, tall, onUse } = props;
  const t = useT();
  const table = useRef<HTMLDivElement>(null);
  // It is -1 when nothing is highlighted or the model is not in the list. Then no row is selected,
  // but the first one still takes the tab stop through `Math.max(selected, 0)`, so the keyboard
  // can always enter a table that has rows.
  const selected = models.findIndex((model) => same(model, highlighted));
  useEffect(() => {
    // Finds the row by its place among the buttons, which matches its place in `models` only while
    // each row is exactly one button and the head has none. A further button in either would
    // scroll to the wrong row. "nearest" leaves a row that is already in view where it is.
    if (selected >= 0) table.current?.querySelectorAll("button")[selected]?.scrollIntoView({ block: "nearest" });
  }, [selected]);

  // The small line under the model's id: its provider, followed by the marks that apply, such as
  // provider, default and custom provider joined by dots.
  const origin = (model: ModelView) => [
    model.provider,
    ...(same(model, defaultModel) ? [t("models.default")] : []),
    ...(customProviders?.has(model.provider) ? [t("models.customProvider")] : []),
  ];

  return (
    <Lines
      ref={table}
      className="model-table"
      data-tall={tall || undefined}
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
          aria-selected={place === selected}
          tabIndex={place === Math.max(selected, 0) ? 0 : -1}
          onClick={() => onUse(model)}
        >
          <span className="model-table-name">
            <span className="cut">
              {model.id}
              {same(model, current) && " ✓"}
            </span>
            <span className="cut fig">{origin(model).join(" · ")}</span>
          </span>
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
