/*
 * Lets the user choose a provider to sign in to, from a list narrowed by sign-in method and search
 * text. The choice itself belongs to the parent: `picked` comes in, `onPick` reports a new
 * highlight and `onSubmit` a final choice. Focus stays in the search field throughout, and the
 * highlighted option is announced through `aria-activedescendant`, so the arrow keys move the
 * choice and not the focus.
 */
import { type KeyboardEvent, useEffect, useId, useState } from "react";
import type { ProviderStatus, ProviderView } from "../../shared/models";
import type { SignInMethod } from "../../shared/sign-in";
import { inWords, type StringKey } from "../../shared/strings";
import type { SignInStart } from "../actions";
import { useT } from "../i18n";
import { Badge, Input, Lines, Segments, stepIndex } from "../ui";
import { matchesProvider, offers } from "./providers";
import "./ProviderPicker.css";

/**
 * Null means that there is nothing to say about the status. The record covers each kind, so a new
 * one without an entry fails to compile.
 */
const STATUS_KEYS: Readonly<Record<ProviderStatus["kind"], StringKey | null>> = {
  none: null,
  keyless: "providers.keyless",
  "signed-in": "signIn.statusSignedIn",
  "stored-key": "signIn.statusStored",
  environment: "signIn.statusEnvironment",
  "models-json": "signIn.statusModelsJson",
};

interface ProviderPickerProps {
  readonly providers: readonly ProviderView[];
  readonly picked: SignInStart | null;
  readonly onPick: (pick: SignInStart) => void;
  readonly onSubmit: (pick: SignInStart) => void;
}

export function ProviderPicker({ providers, picked, onPick, onSubmit }: ProviderPickerProps) {
  const t = useT();
  const listId = useId();
  const [filter, setFilter] = useState<SignInMethod | "all">("all");
  const [query, setQuery] = useState("");
  // "all" exists only for the filter control; elsewhere null stands for no particular method,
  // including in the pick that is reported.
  const method = filter === "all" ? null : filter;
  const shown = providers.filter((provider) => offers(provider, method) && matchesProvider(provider, query));
  // Is -1 when nothing is picked, and also when the filter or the search text hides the picked
  // provider; then no option is marked as active.
  const place = shown.findIndex(({ id }) => id === picked?.providerId);
  const activeId = place < 0 ? undefined : `${listId}-${place}`;
  const pickOf = ({ id }: ProviderView): SignInStart => ({ providerId: id, method });

  // The options never take focus from the keys, so the browser does not scroll to them by itself.
  // "nearest" leaves the list still when the option is already in view.
  useEffect(() => {
    if (activeId) document.getElementById(activeId)?.scrollIntoView({ block: "nearest" });
  }, [activeId]);

  function onKeyDown(event: KeyboardEvent): void {
    // While an input method is composing, Enter and the arrows belong to it, so accepting a
    // suggested word must not submit. Keys not listed here go on to edit the text.
    if (event.nativeEvent.isComposing || !["Enter", "ArrowDown", "ArrowUp"].includes(event.key)) return;
    event.preventDefault();
    const submits = event.key === "Enter";
    // Enter takes the highlighted provider, or the first one if none is highlighted: a `place` of
    // 2 submits `shown[2]`, a `place` of -1 submits `shown[0]`. The arrows only pick, stepping
    // from `place` within the shown list.
    const provider =
      shown[submits ? Math.max(place, 0) : stepIndex(place, event.key === "ArrowDown" ? 1 : -1, shown.length)];
    // With an empty list there is no provider at any index, and the key does nothing.
    if (provider) (submits ? onSubmit : onPick)(pickOf(provider));
  }

  return (
    <>
      <Segments<SignInMethod | "all">
        label={t("signIn.filter")}
        value={filter}
        options={[
          { value: "all", label: t("signIn.all") },
          { value: "oauth", label: t("signIn.withAccount") },
          { value: "api_key", label: t("signIn.withKey") },
        ]}
        onValue={setFilter}
      />
      <div>
        <Input
          data-autofocus
          role="combobox"
          aria-label={t("signIn.search")}
          aria-expanded
          aria-controls={listId}
          aria-activedescendant={activeId}
          placeholder={t("signIn.search")}
          value={query}
          onValue={setQuery}
          onKeyDown={onKeyDown}
        />
        <Lines
          id={listId}
          className="provider-picker-list"
          role="listbox"
          aria-label={t("signIn.providers")}
          tabIndex={-1}
        >
          {shown.map((provider, at) => (
            <button
              key={provider.id}
              id={`${listId}-${at}`}
              type="button"
              role="option"
              tabIndex={-1}
              aria-selected={at === place}
              // The keys stay in the search field.
              onMouseDown={(event) => event.preventDefault()}
              onClick={() => onPick(pickOf(provider))}
              onDoubleClick={() => onSubmit(pickOf(provider))}
            >
              <span className="gap cut">{provider.name}</span>
              {method !== "api_key" && <AccountBadge provider={provider} />}
              {method !== "oauth" && <KeyBadge provider={provider} />}
              <ProviderStatusText status={provider.status} />
            </button>
          ))}
          {shown.length === 0 && <p className="help">{t("signIn.noProviders")}</p>}
        </Lines>
      </div>
    </>
  );
}

/**
 * Renders nothing for a provider without an account to sign in with.
 */
export function AccountBadge({ provider: { account } }: { provider: ProviderView }) {
  const t = useT();
  return account && <Badge>{t(account.subscription ? "signIn.subscription" : "signIn.account")}</Badge>;
}

/**
 * An API key of the kind "login" gets the general label, and any other kind is shown by its own
 * name. Without an `apiKey` there is no badge.
 */
export function KeyBadge({ provider: { apiKey } }: { provider: ProviderView }) {
  const t = useT();
  return apiKey && <Badge>{apiKey.kind === "login" ? t("signIn.apiKey") : inWords([apiKey.name], t)}</Badge>;
}

/**
 * A status whose key is null renders nothing, so such a provider shows only its name and badges.
 */
function ProviderStatusText({ status }: { status: ProviderStatus }) {
  const t = useT();
  const key = STATUS_KEYS[status.kind];
  return key && <span className="small ok">{t(key)}</span>;
}
