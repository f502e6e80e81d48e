// Adds a custom provider or changes one. A typed key stays in its field until a request carries it away.
import { type FormEvent, useEffect, useRef, useState } from "react";
import {
  CUSTOM_APIS,
  type CustomApi,
  type CustomProviderView,
  isWebUrl,
  keepsKey,
  MAX_CUSTOM_MODELS,
} from "../../../shared/models";
import type { StringKey, Translate } from "../../../shared/strings";
import { useAgentFile } from "../../agent-folder";
import { useT } from "../../i18n";
import { request } from "../../request";
import { useModels } from "../../streams";
import { Beside, Button, Checkbox, ErrorLine, Field, Input, Lines, Select, useAction } from "../../ui";
import "./CustomProviderForm.css";

/** So many of the models that were found come into sight at once. */
const FIRST_ROWS = 4;
/**
 * One letter or digit, then up to 63 more characters, which makes 64 at most, like the `maxLength`
 * of the field. "my-gateway" passes; "-gateway" and "my gateway" do not.
 */
const PROVIDER_ID = /^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$/;
/**
 * The `Record` type makes the compiler ask for a label as soon as `CustomApi` gains a member.
 */
const API_LABELS: Readonly<Record<CustomApi, StringKey>> = {
  "openai-completions": "custom.openai",
  "anthropic-messages": "custom.anthropic",
};

/**
 * Turns free text from the file into the narrow type. Null and names outside `CUSTOM_APIS` give
 * undefined.
 */
function knownApi(api: string | null): CustomApi | undefined {
  return CUSTOM_APIS.find((known) => known === api);
}

/**
 * A known API gets its translated label, an unknown one its raw name, and null the text for no
 * API. The provider rows and the choices of the form share this.
 */
export function apiLabel(api: string | null, t: Translate): string {
  const known = knownApi(api);
  return known ? t(API_LABELS[known]) : (api ?? t("custom.noApi"));
}

/**
 * The result of one fetch together with the user's picks. `ids` fixes the order of the rows and of
 * what is saved; `picked` holds some of these ids in the order in which they were ticked.
 */
interface Listing {
  /** How many the endpoint serves. */
  readonly found: number;
  /** Those, and what the provider has already. */
  readonly ids: readonly string[];
  readonly picked: readonly string[];
}

/** Whether the provider would still have a key after a save. */
function hasKeyAt(baseUrl: string, stored: CustomProviderView | undefined): boolean {
  if (!stored?.hasKey) return false;
  // An address that is still being typed counts as keeping the key, so the placeholder does not
  // change with each keystroke. Once it is a web address, `keepsKey` compares it with the stored
  // one, and a provider stored without an address keeps none.
  return !isWebUrl(baseUrl) || (stored.baseUrl !== null && keepsKey(stored.baseUrl, baseUrl));
}

interface CustomProviderFormProps {
  /** Null adds a provider. */
  readonly entry: CustomProviderView | null;
  /** The editing of `entry` is over. */
  readonly onDone: () => void;
}

export function CustomProviderForm({ entry, onDone }: CustomProviderFormProps) {
  const t = useT();
  const keyFile = useAgentFile("auth.json");
  // The key is read from the element and held in no React state, so typing it causes no render.
  const keyField = useRef<HTMLInputElement>(null);
  const custom = useModels()?.custom;
  // The fields take their start values from `entry` on mount only. Another entry needs a new form,
  // which the parent gets by changing the key.
  const [name, setName] = useState(entry?.id ?? "");
  const [apiText, setApiText] = useState(entry?.api ?? "openai-completions");
  const [urlText, setUrlText] = useState(entry?.baseUrl ?? "");
  const [listing, showListing] = useState<Listing | null>(null);
  /** With how many models. */
  const [saved, setSaved] = useState<number | null>(null);
  // Two actions keep the busy state and the error of fetching apart from those of saving and
  // removing.
  const fetching = useAction();
  const change = useAction();

  const api = knownApi(apiText);
  const baseUrl = urlText.trim();
  // Null when the API is unknown or the address is no web address. Both the fetch and the save
  // depend on it.
  const endpoint = api && isWebUrl(baseUrl) ? { api, baseUrl } : null;
  const goodName = PROVIDER_ID.test(name);
  /** A save under its name changes it. */
  const stored = custom?.kind === "ok" ? custom.providers.find(({ id }) => id === name) : undefined;
  // Typing the name of an existing provider into the empty form makes these its models, so the
  // save treats them as an edit would.
  const kept = stored?.models.map(({ id }) => id) ?? [];
  const hasKey = hasKeyAt(baseUrl, stored);
  // Read at the moment of the call. A blank field gives null, not an empty string.
  const typedKey = () => keyField.current?.value.trim() || null;

  // A new list or a new pick is not saved yet, so the word about the last save goes.
  function setListing(next: Listing | null): void {
    showListing(next);
    setSaved(null);
  }

  async function fetchModels(): Promise<void> {
    if (!endpoint) return;
    // The old list goes first, so that it does not stand beside an error when the request fails.
    setListing(null);
    // The typed key is sent but stays in its field, since the save that follows needs it too.
    const listed = await request("providers.fetchModels", { id: stored?.id ?? null, ...endpoint, apiKey: typedKey() });
    // Saving drops what is not picked, so a model that the endpoint does not list, or not today, must be there to see.
    const ids = [...new Set([...listed, ...kept])];
    // With a, b listed and b, c kept, `ids` is a, b, c, `found` is 2 and b, c are picked. A
    // provider without models starts with everything picked.
    setListing({ found: listed.length, ids, picked: kept.length === 0 ? ids : ids.filter((id) => kept.includes(id)) });
  }

  function save(event: FormEvent): void {
    event.preventDefault();
    // The buttons check the same, but here it also narrows `endpoint` for the spread below.
    if (!endpoint || !goodName) return;
    change.run(async () => {
      setSaved(null);
      fetching.clearError();
      // This must come before the field is emptied, or null would be sent in place of the typed
      // key.
      const apiKey = typedKey();
      if (keyField.current) keyField.current.value = "";
      // The name may have come after the list: what that did not show was not dropped.
      const unseen = kept.filter((id) => !listing?.ids.includes(id));
      // Filtering `listing.ids` restores the order of the list. With a, b, c listed, c and a
      // picked, and b, d kept, this gives a, c, d: b was shown and left out, d was not shown.
      // Without a list it is null, so the request names no models.
      const models = listing && [...listing.ids.filter((id) => listing.picked.includes(id)), ...unseen];
      // Checked after the unseen models are added, as they count towards the limit too.
      if (models && models.length > MAX_CUSTOM_MODELS)
        throw new Error(t("custom.tooMany", { count: MAX_CUSTOM_MODELS }));
      await request("providers.saveCustom", { id: name, ...endpoint, apiKey, models });
      // An edit ends here, while the empty form stays open and reports the result. Without a list
      // the count is that of the models kept.
      if (entry) return onDone();
      setSaved((models ?? kept).length);
    });
  }

  const title = entry ? t("custom.editTitle", { name: entry.id }) : t("custom.addTitle");
  // `noValidate` leaves the messages to the form's own fields. Change events bubble up in React,
  // so an edit of the key field, which has no handler, also clears the word about the last save.
  return (
    <form
      className="custom-provider-form"
      aria-label={title}
      noValidate
      onSubmit={save}
      onChange={() => setSaved(null)}
    >
      <Beside className="custom-provider-form-head">
        <h2 className="gap cut">{title}</h2>
        {entry && (
          <Button variant="quiet" onClick={onDone}>
            {t("common.cancel")}
          </Button>
        )}
      </Beside>
      <Field label={t("custom.name")} error={name === "" || goodName ? null : t("custom.badName")}>
        <Input maxLength={64} placeholder="my-gateway" disabled={entry !== null} value={name} onValue={setName} />
      </Field>
      <ApiField value={apiText} onValue={setApiText} />
      <Field label={t("custom.baseUrl")} error={baseUrl !== "" && !isWebUrl(baseUrl) ? t("custom.badBaseUrl") : null}>
        <Input mono placeholder="https://gateway.example.com/v1" value={urlText} onValue={setUrlText} />
      </Field>
      <Field label={t("custom.apiKey")}>
        <Input
          ref={keyField}
          type="password"
          autoComplete="new-password"
          placeholder={hasKey ? t("custom.keyKept") : t("custom.keyWhere", { file: keyFile })}
        />
      </Field>
      <Beside>
        <Button disabled={!endpoint || fetching.busy} onClick={() => fetching.run(fetchModels)}>
          {t("custom.fetch")}
        </Button>
        <span className="gap help" role="status">
          {fetching.busy && t("custom.fetching")}
          <Outcome saved={saved} listing={listing} />
        </span>
        {entry && (
          <Button
            variant="danger"
            disabled={change.busy}
            onClick={() => change.run(() => request("providers.removeCustom", { id: entry.id }).then(onDone))}
          >
            {t("custom.remove")}
          </Button>
        )}
        {/* Disabled while it saves, it would lose the focus. */}
        <Button type="submit" variant="strong" disabled={!endpoint || !goodName} aria-disabled={change.busy}>
          {t("common.save")}
        </Button>
      </Beside>
      <ErrorLine text={fetching.error} />
      <ErrorLine text={change.error} />
      {listing && <ListedModels {...listing} kept={kept} onPicked={(picked) => setListing({ ...listing, picked })} />}
    </form>
  );
}

/** An API that the file names and the form cannot speak stays among the choices, with a warning. */
function ApiField({ value, onValue }: { value: string; onValue: (api: string) => void }) {
  const t = useT();
  // The set adds a foreign API as one more choice and does not double a known one. Once another
  // API is chosen, the foreign one is gone from the list.
  const options = [...new Set([...CUSTOM_APIS, value])].map((api) => ({ value: api, label: apiLabel(api, t) }));
  return (
    <Field
      label={t("custom.api")}
      help={!knownApi(value) && <span className="warn">{t("custom.otherApi", { api: value })}</span>}
    >
      <Select value={value} options={options} onValue={onValue} />
    </Field>
  );
}

/**
 * A save outranks the list, so after saving with a list open the word about the save shows, not
 * the count. Zero is tested first because a provider saved without models gets a warning.
 */
function Outcome({ saved, listing }: { saved: number | null; listing: Listing | null }) {
  const t = useT();
  if (saved === 0) return <span className="warn">{t("custom.savedBare")}</span>;
  if (saved !== null) return <span className="ok">{t("custom.saved")}</span>;
  if (!listing) return null;
  const count = listing.found;
  return t(count === 1 ? "custom.foundOne" : "custom.found", { count });
}

interface ListedModelsProps extends Listing {
  /** The ids that the provider has already. */
  readonly kept: readonly string[];
  readonly onPicked: (picked: readonly string[]) => void;
}

/**
 * Holds no picks itself: each click hands a whole new array to the form, which passes it back as
 * `picked`.
 */
function ListedModels({ ids, picked, kept, onPicked }: ListedModelsProps) {
  const t = useT();
  const rows = useRef<HTMLDivElement>(null);
  // Below the end of a low window, nothing would tell that there is something to pick and to save.
  useEffect(() => {
    // With 10 models this is the fourth row, with 2 the second. With none the index is -1, there
    // is no child, and nothing scrolls. A pick keeps the same `ids` array, so the effect runs for
    // a new list and not for each tick.
    rows.current?.children[Math.min(ids.length, FIRST_ROWS) - 1]?.scrollIntoView({ block: "nearest" });
  }, [ids]);
  return (
    <div>
      <Beside>
        <span className="gap help">{t("custom.pickHint")}</span>
        <Button variant="quiet" onClick={() => onPicked(ids)}>
          {t("custom.pickAll")}
        </Button>
        <Button variant="quiet" onClick={() => onPicked([])}>
          {t("custom.pickNone")}
        </Button>
      </Beside>
      <Lines ref={rows} className="custom-provider-form-list" role="group" aria-label={t("custom.pickLabel")}>
        {ids.map((id) => (
          <div key={id}>
            <Checkbox
              className="gap"
              label={id}
              checked={picked.includes(id)}
              onValue={(on) => onPicked(on ? [...picked, id] : picked.filter((other) => other !== id))}
            />
            {kept.includes(id) && <span className="fig">{t("custom.pickKept")}</span>}
          </div>
        ))}
      </Lines>
    </div>
  );
}
