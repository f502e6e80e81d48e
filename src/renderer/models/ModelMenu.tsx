// Picks a model: for an open session, for the one about to start, or as the default.

import { errorMessage } from "@tolvan-ai/base/portable";
import { Check, Plus } from "lucide-react";
import { Fragment, type KeyboardEvent, memo, useId, useMemo, useState } from "react";
import {
  type CatalogRefresh,
  type CustomProviderView,
  type ModelRef,
  type ModelView,
  modelKey,
  type ThinkingLevel,
} from "../../shared/models";
import { type ModelMenuTarget, useActions } from "../actions";
import { useT } from "../i18n";
import { request } from "../request";
import { useModels, useSession } from "../streams";
import { Busy, ErrorLine, Item, ItemGroupTitle, Popover, type PopoverAnchor, PopoverSearch } from "../ui";
import { CustomModelDialog, type EditedModel } from "./CustomModelDialog";
import { FactsCard } from "./FactsCard";
import { refreshTrouble, shownModels, useModelList } from "./model-list";
import { same } from "./model-text";
import { useClosingClick } from "./use-closing-click";
import "./ModelMenu.css";

interface ModelMenuProps {
  readonly anchor: PopoverAnchor;
  readonly target: ModelMenuTarget;
  readonly onClose: () => void;
}

/**
 * Subscribes to the session here and hands on only its model and level, so that the rest of the
 * snapshot never becomes a prop of `Menu`. The memo there compares props by identity: `anchor`,
 * `target` and `onClose` must keep theirs between renders, or the list renders again with each
 * snapshot.
 */
export function ModelMenu(props: ModelMenuProps) {
  const sessionId = props.target.kind === "session" ? props.target.sessionId : null;
  const session = useSession(sessionId);
  return <Menu {...props} sessionId={sessionId} sessionModel={session?.model} sessionLevel={session?.thinking} />;
}

interface MenuProps extends ModelMenuProps {
  /**
   * Null unless the target is a session. The loading of models and the setting of a level both
   * take it along.
   */
  readonly sessionId: string | null;
  readonly sessionModel: ModelRef | null | undefined;
  readonly sessionLevel: ThinkingLevel | undefined;
}

/** Memoized: a running session changes its snapshot with every word, and the list may hold hundreds of models. */
const Menu = memo(function Menu({ anchor, target, sessionId, sessionModel, sessionLevel, onClose }: MenuProps) {
  const t = useT();
  const { signIn } = useActions();
  const catalog = useModels();
  const listId = useId();
  const [error, setError] = useState<string | null>(null);
  const [query, setQuery] = useState("");
  // Held as a reference and not as a row number, so that it still points to the same model after a
  // search or a refresh has changed the rows.
  const [highlighted, setHighlighted] = useState<ModelRef | null>(null);
  const [edited, setEdited] = useState<EditedModel | null>(null);
  const { models, refresh, listAgain } = useModelList(sessionId, setError);
  // While the dialog is open the anchor is null, which takes the window listeners away. Otherwise
  // a click in the area of the opening button could close the menu.
  useClosingClick(edited ? null : anchor, onClose);
  const shown = useMemo(() => shownModels(models ?? [], query), [models, query]);

  const defaults = catalog?.defaults;
  const custom = catalog?.custom.kind === "ok" ? catalog.custom.providers : [];
  // For a session only its own model counts, and it stays undefined until known, without falling
  // back to the default. A new session shows its picked model, or else the default; the default
  // target shows the default.
  const current =
    target.kind === "session" ? sessionModel : (target.kind === "new" && target.current) || defaults?.model;
  const find = (wanted: ModelRef | null | undefined) => shown.find((model) => same(model, wanted));
  // The first match wins: the highlighted row, then the current model, then the top row. `find`
  // searches only the shown rows, so a highlighted model that the search hides gives way without
  // being reset, and comes back when the query is cleared. It is undefined only when no rows are
  // shown.
  const active = find(highlighted) ?? find(current) ?? shown[0];

  const fail = (failure: unknown) => setError(errorMessage(failure));
  // Closes only after the choice has gone through. A failure leaves the menu open with its text
  // under the search field.
  const choose = (model: ModelView) => void chooseFor(target, model).then(onClose, fail);

  // The session's level applies only to the session's own model. Another model shows its own
  // stored level, then the general default, and null while the catalog has not arrived. With a
  // session on "high", a general default of "low" and no stored levels, the session's model shows
  // "high" and the others "low".
  function levelOf(model: ModelView): ThinkingLevel | null {
    if (sessionLevel && same(model, sessionModel)) return sessionLevel;
    return defaults?.modelThinking[modelKey(model)] ?? defaults?.thinking ?? null;
  }

  function onKeyDown(event: KeyboardEvent): void {
    // An Enter that confirms an input method's composition belongs to the text and must not choose
    // a model.
    if (event.nativeEvent.isComposing || !active) return;
    // Always found, because `active` is itself an element of `shown`. At either end the neighbour
    // is undefined, and the highlight stays where it is instead of wrapping: from place 0, ArrowUp
    // reads `shown[-1]` and falls back to `active`.
    const place = shown.indexOf(active);
    if (event.key === "Enter") choose(active);
    else if (event.key === "ArrowDown") setHighlighted(shown[place + 1] ?? active);
    else if (event.key === "ArrowUp") setHighlighted(shown[place - 1] ?? active);
    else return;
    // Reached only by the three keys handled above. It keeps the arrows from moving the caret in
    // the search field, while other keys go on to type as usual.
    event.preventDefault();
  }

  // Setting `edited` to null brings the popover back. `Menu` stays mounted while the dialog stands
  // in its place, so the query and the highlight are as they were. For that, the hooks must all
  // stay above the early return below.
  function endEditing(): void {
    setEdited(null);
    // A model that was just said to think offers its levels at once.
    listAgain().catch(fail);
  }

  // In the popover's place, which would lie over the dialog and take its Escape.
  if (edited) return <CustomModelDialog {...edited} onClose={endEditing} />;
  return (
    <Popover anchor={anchor} label={t("models.menu")} className="model-menu" onClose={onClose}>
      <PopoverSearch
        placeholder={t("models.search")}
        value={query}
        role="combobox"
        aria-expanded
        aria-controls={listId}
        aria-activedescendant={active && rowId(listId, active)}
        onValue={setQuery}
        onKeyDown={onKeyDown}
      />
      <ErrorLine className="model-menu-line" text={error} />
      {models?.length === 0 && (
        <p className="model-menu-line dim">
          <b>{t("models.noneTitle")}</b>
          {t("common.gap")}
          {t("models.noneBody")}
        </p>
      )}
      <ModelList
        id={listId}
        {...{ shown, custom, active, current }}
        defaultModel={defaults?.model}
        onHighlight={setHighlighted}
        onChoose={choose}
      />
      {shown.length === 0 && Boolean(models?.length) && <p className="model-menu-line faint">{t("models.noMatch")}</p>}
      <RefreshStatus refresh={refresh} />
      <hr />
      <Item icon={<Plus size={15} />} onClick={() => signIn()}>
        {t("models.add")}
      </Item>
      {active && (
        <FactsCard
          model={active}
          provider={custom.find(({ id }) => id === active.provider)}
          level={levelOf(active)}
          isDefault={same(active, defaults?.model)}
          place={{ anchor, rowId: rowId(listId, active) }}
          onLevel={(level) => request("models.setThinking", { model: refOf(active), level, sessionId }).catch(fail)}
          onEdit={setEdited}
          onMakeDefault={
            target.kind === "default" ? undefined : () => chooseFor({ kind: "default" }, active).catch(fail)
          }
        />
      )}
    </Popover>
  );
});

/**
 * Cuts a full model view down to the two fields that identify it, so that requests do not carry
 * the rest.
 */
function refOf({ provider, id }: ModelRef): ModelRef {
  return { provider, id };
}

/**
 * The search field's `aria-activedescendant`, the row and the facts card's `place` must all agree
 * on this id, so each gets it from here. The encoding keeps spaces in a model's key out of the
 * element id.
 */
function rowId(listId: string, model: ModelRef): string {
  return `${listId}-${encodeURIComponent(modelKey(model))}`;
}

/**
 * A new session has nothing to send yet: `pick` hands the model to the opener, and the promise
 * resolves without a request. The other two targets resolve once their request is answered, which
 * is what closing the menu waits for. The facts card also calls this with a "default" target to
 * make a model the default without closing.
 */
async function chooseFor(target: ModelMenuTarget, model: ModelView): Promise<void> {
  if (target.kind === "new") target.pick(model);
  else if (target.kind === "default") await request("models.setDefault", { model: refOf(model) });
  else await request("session.setModel", { sessionId: target.sessionId, model: refOf(model) });
}

/** It stands below the list: above, its coming and going would move the rows of a long one from under the pointer. */
function RefreshStatus({ refresh }: { refresh: CatalogRefresh | null }) {
  const t = useT();
  if (!refresh) return <Busy className="model-menu-line">{t("models.refreshing")}</Busy>;
  // Null when the refresh has nothing to tell, and then no line is rendered at all.
  const trouble = refreshTrouble(refresh, t);
  return (
    trouble && (
      <p className="model-menu-line cut warn" role="status">
        {trouble}
      </p>
    )
  );
}

interface ModelListProps {
  readonly id: string;
  readonly shown: readonly ModelView[];
  readonly custom: readonly CustomProviderView[];
  /**
   * Must be an element of `shown` itself, since the rows compare it by identity, unlike `current`
   * and `defaultModel`, which are compared by provider and id.
   */
  readonly active: ModelView | undefined;
  readonly current: ModelRef | null | undefined;
  readonly defaultModel: ModelRef | null | undefined;
  readonly onHighlight: (model: ModelView) => void;
  readonly onChoose: (model: ModelView) => void;
}

/**
 * A group title appears wherever the provider differs from that of the row before, so `shown` has
 * to arrive sorted by provider, or a title would repeat. The first row compares with undefined and
 * so gets its title. Moving the pointer within the active row reports nothing, which spares a
 * state update for each movement.
 */
function ModelList({ id, shown, custom, active, current, defaultModel, onHighlight, onChoose }: ModelListProps) {
  const t = useT();
  return (
    <div id={id} className="model-menu-list" role="listbox" aria-label={t("models.list")} tabIndex={-1}>
      {shown.map((model, place) => (
        <Fragment key={modelKey(model)}>
          {model.provider !== shown[place - 1]?.provider && (
            <ItemGroupTitle>
              {model.providerName}
              {custom.some((provider) => provider.id === model.provider) && ` · ${t("models.customProvider")}`}
            </ItemGroupTitle>
          )}
          <Item
            id={rowId(id, model)}
            role="option"
            tabIndex={-1}
            aria-selected={model === active}
            end={
              <>
                {same(model, defaultModel) && <span className="small faint">{t("models.default")}</span>}
                {same(model, current) && (
                  <Check className="accent" size={15} role="img" aria-label={t("models.current")} />
                )}
              </>
            }
            onPointerMove={() => model !== active && onHighlight(model)}
            onClick={() => onChoose(model)}
          >
            {model.id}
          </Item>
        </Fragment>
      ))}
    </div>
  );
}
