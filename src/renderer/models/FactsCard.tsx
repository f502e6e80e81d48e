// Beside the model menu: what the active model can do and costs, and its thinking level.
import { Brain, Image } from "lucide-react";
import { Fragment, useLayoutEffect, useRef } from "react";
import type { CustomModelView, CustomProviderView, ModelView, ThinkingLevel } from "../../shared/models";
import type { StringKey } from "../../shared/strings";
import { useT } from "../i18n";
import { Button, moveTo, type PopoverAnchor } from "../ui";
import type { EditedModel } from "./CustomModelDialog";
import { Levels } from "./Levels";
import { contextText, levelNames, priceText, thinks } from "./model-text";
import "./FactsCard.css";

/**
 * Pixels between the menu and the card.
 */
const CARD_GAP = 6;
/**
 * Pixels kept free between the card and the edges of the window.
 */
const CARD_MARGIN = 8;

interface FactsCardProps {
  readonly model: ModelView;
  /** Where the model's provider is a custom one. */
  readonly provider: CustomProviderView | undefined;
  /**
   * Null leaves every level unpressed.
   */
  readonly level: ThinkingLevel | null;
  readonly isDefault: boolean;
  /** The menu's anchor, and the row that the card stands beside. */
  readonly place: { readonly anchor: PopoverAnchor; readonly rowId: string };
  readonly onLevel: (level: ThinkingLevel) => void;
  readonly onEdit: (edited: EditedModel) => void;
  /**
   * Without it the button is left out; `isDefault` only disables the button.
   */
  readonly onMakeDefault: (() => void) | undefined;
}

export function FactsCard({
  model,
  provider,
  level,
  isDefault,
  place,
  onLevel,
  onEdit,
  onMakeDefault,
}: FactsCardProps) {
  const t = useT();
  const ref = useRef<HTMLElement>(null);
  // Found only if the provider is a custom one that lists this id. It decides between the two
  // kinds of facts and whether the configuration can be edited.
  const entry = provider?.models.find(({ id }) => id === model.id);
  // Whatever draws the menu again may have moved the row; sizes that settle late are met on the next frame.
  useLayoutEffect(() => {
    // Looks at the ref on each call, so a frame that comes without a card does nothing.
    const stand = () => ref.current && placeCard(ref.current, place);
    stand();
    // The effect has no dependency list and runs after every draw; its cleanup cancels a frame
    // still waiting, so they do not pile up.
    const frame = requestAnimationFrame(stand);
    return () => cancelAnimationFrame(frame);
  });
  return (
    <section ref={ref} className="facts-card" aria-label={model.id}>
      {entry ? <EntryFacts entry={entry} /> : <ModelFacts model={model} />}
      {thinks(model) && (
        <div>
          <h2>{t("models.thinkingLevel")}</h2>
          <Levels
            label={t("models.thinkingLevel")}
            levels={model.thinkingLevels}
            pressed={level ? [level] : []}
            onPress={onLevel}
          />
          <p className="help">{t("models.thinkingHint")}</p>
        </div>
      )}
      {provider && entry && (
        <Button onClick={() => onEdit({ provider, model: entry })}>{t("models.editConfig")}</Button>
      )}
      {onMakeDefault && (
        <Button disabled={isDefault} onClick={onMakeDefault}>
          {t("models.setDefault")}
        </Button>
      )}
    </section>
  );
}

/**
 * Moves the menu first, then scrolls the row into view, and measures last. Measured any earlier,
 * the card would stand beside the place that the menu or row has just left.
 */
function placeCard(card: HTMLElement, { anchor, rowId }: FactsCardProps["place"]): void {
  const menu = card.parentElement;
  const row = document.getElementById(rowId);
  if (!menu || !row) return;
  // The menu follows its own size only after this has run.
  moveTo(menu, anchor);
  row.scrollIntoView({ block: "nearest" });
  const { left, right } = menu.getBoundingClientRect();
  const { offsetWidth: width, offsetHeight: height } = card;
  // Level with the row unless the card would run out below: in a window 700 high, a card of 200
  // beside a row at 600 goes up to 492.
  const top = Math.min(row.getBoundingClientRect().top, innerHeight - height - CARD_MARGIN);
  // In a window 1000 wide, a card of 300 beside a menu from 300 to 620 ends at 926, within 992,
  // and stands at 626. With the menu from 400 to 720 it would end at 1026, so it goes to the left,
  // at 94.
  const fitsRight = right + CARD_GAP + width <= innerWidth - CARD_MARGIN;
  // The margin is applied last and wins: a card taller than the window starts at 8 and runs over
  // the bottom edge, not the top.
  card.style.top = `${Math.max(CARD_MARGIN, top)}px`;
  card.style.left = `${Math.max(CARD_MARGIN, fitsRight ? right + CARD_GAP : left - CARD_GAP - width)}px`;
}

/**
 * The heading for abilities is dropped with its block when the model has neither, so it never
 * stands over nothing.
 */
function ModelFacts({ model }: { model: ModelView }) {
  const t = useT();
  return (
    <>
      {(model.image || thinks(model)) && (
        <div>
          <h2>{t("models.abilities")}</h2>
          {model.image && (
            <p className="facts-card-ability">
              <Image size={15} /> {t("models.abilityImage")}
            </p>
          )}
          {thinks(model) && (
            <p className="facts-card-ability">
              <Brain size={15} /> {t("models.abilityThinking")}
            </p>
          )}
        </div>
      )}
      <Facts
        facts={[
          ["models.context", contextText(model.contextWindow)],
          ["models.price", priceText(model.price)],
        ]}
      />
    </>
  );
}

function EntryFacts({ entry }: { entry: CustomModelView }) {
  const t = useT();
  // Only null counts as unset; a 0 would still be written as a size.
  const size = (tokens: number | null) => (tokens === null ? t("models.unset") : contextText(tokens));
  return (
    <Facts
      facts={[
        ["models.context", size(entry.contextWindow)],
        ["customModel.maxTokens", size(entry.maxTokens)],
        ["models.abilityThinking", entry.reasoning ? levelNames(entry.thinkingLevels, t) : t("models.unsupported")],
        ["models.imagesFact", t(entry.image ? "models.yes" : "models.no")],
        ["models.priceFact", entry.cost ? priceText(entry.cost) : t("models.unset")],
      ]}
    />
  );
}

/**
 * The name serves as the React key too, so one list must not hold the same name twice.
 */
function Facts({ facts }: { facts: readonly (readonly [StringKey, string])[] }) {
  const t = useT();
  return (
    <dl>
      {facts.map(([name, value]) => (
        <Fragment key={name}>
          <dt>{t(name)}</dt>
          <dd>{value}</dd>
        </Fragment>
      ))}
    </dl>
  );
}
