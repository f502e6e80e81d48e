/*
 * Lists the providers in a table that can be searched and filtered, with one fitting action for
 * each. The panel holds only the search text and the filter and works out the visible rows anew on
 * each render. A provider's status decides nearly everything in its row: the wording, the dot and
 * which action is offered. Signing out is requested from here, whereas signing in or saving a key
 * is handed to the shared `signIn` action.
 */
import { useState } from "react";
import type { ProviderStatus, ProviderView } from "../../../shared/models";
import { inWords, type Translate } from "../../../shared/strings";
import { unreachable } from "../../../shared/unreachable";
import { useActions } from "../../actions";
import { useT } from "../../i18n";
import { request } from "../../request";
import { matchesProvider, wayIn } from "../../sign-in/providers";
import { Badge, Beside, Button, Dot, Input, Segments, useAction } from "../../ui";
import { FootNote, SettingsTable } from "../controls";
import "./ProvidersPanel.css";

const FILTERS = ["all", "set", "unset"] as const;
/**
 * Matches one or more upper-case names parted by a comma and a space, over the whole label:
 * "FOO_KEY, BAR_KEY" passes, "Foo key" does not. `statusText` uses it to tell variable names from
 * ready-made wording.
 */
const VARIABLE_NAMES = /^[A-Z][A-Z0-9_]*(, [A-Z][A-Z0-9_]*)*$/;

export function ProvidersPanel({ providers }: { providers: readonly ProviderView[] }) {
  const t = useT();
  const [query, setQuery] = useState("");
  const [filter, setFilter] = useState<(typeof FILTERS)[number]>("all");
  // Compares two yes-or-no answers. With "unset" the left side is true, so only providers of
  // status "none" pass; with "set" it is false, so only the others do.
  const admitted = ({ status }: ProviderView) => filter === "all" || (filter === "unset") === (status.kind === "none");
  // Both tests must hold, so the search looks only within the chosen filter. The count in the
  // placeholder is still taken from the full list.
  const shown = providers.filter((provider) => admitted(provider) && matchesProvider(provider, query));
  return (
    <div className="providers-panel">
      <Beside className="providers-panel-bar">
        <Input
          aria-label={t("providers.search")}
          placeholder={t(providers.length === 1 ? "providers.searchCountOne" : "providers.searchCount", {
            count: providers.length,
          })}
          value={query}
          onValue={setQuery}
        />
        <Segments
          label={t("providers.show")}
          value={filter}
          options={FILTERS.map((value) => ({ value, label: t(`providers.${value}`) }))}
          onValue={setFilter}
        />
      </Beside>
      <SettingsTable
        label={t("providers.tab")}
        columns={[t("providers.provider"), t("providers.signInKinds"), t("providers.status")]}
        actions="providers.actions"
      >
        {shown.map((provider) => (
          <ProviderRow key={provider.id} provider={provider} />
        ))}
      </SettingsTable>
      {shown.length === 0 && <FootNote>{t("providers.none")}</FootNote>}
      <FootNote>{t("providers.precedence")}</FootNote>
    </div>
  );
}

function ProviderRow({ provider }: { provider: ProviderView }) {
  const t = useT();
  const { name, account, apiKey, status, extraUsage } = provider;
  // Either entry can be empty when the provider lacks that way in; `filter(Boolean)` drops it
  // before joining, so no stray separator shows. A key of kind "login" gets the general label, and
  // any other kind is shown by its name.
  const ways = [
    account && t(account.subscription ? "providers.subscription" : "providers.account"),
    apiKey && (apiKey.kind === "login" ? t("providers.apiKey") : inWords([apiKey.name], t)),
  ];
  return (
    <tr>
      <td>
        <b>{name}</b>
      </td>
      <td className="dim">{ways.filter(Boolean).join(" · ")}</td>
      <td className={status.kind === "none" ? "faint" : undefined}>
        <span className="providers-panel-status">
          {status.kind !== "none" && <Dot tone="ok" />}
          {statusText(status, t)}
          {extraUsage && <Badge tone="warn">{t("providers.extraUsage")}</Badge>}
        </span>
      </td>
      <td>
        <ProviderAction provider={provider} />
      </td>
    </tr>
  );
}

/**
 * Each kind of status has its own case, and a kind without one ends in `unreachable`. Add a case
 * here when `ProviderStatus` grows.
 */
function statusText(status: ProviderStatus, t: Translate): string {
  switch (status.kind) {
    case "none":
      return t("providers.notSetUp");
    case "signed-in":
      return t(status.subscription ? "providers.subscriptionActive" : "providers.signedIn");
    case "keyless":
      return t("providers.keyless");
    case "stored-key":
      return t("providers.storedKey");
    case "models-json":
      return t("providers.modelsJson");
    case "environment":
      // A null label means that there is no source to name, so the general wording is used. This
      // test must come first, as the pattern below works on a string.
      if (status.label === null) return t("providers.configured");
      // Variable names are placed inside a translated sentence; any other label is taken as
      // finished text and shown unchanged.
      return VARIABLE_NAMES.test(status.label) ? t("providers.env", { name: status.label }) : status.label;
    default:
      return unreachable(status);
  }
}

/**
 * Offers one of three things: removal of what is stored, a note that setup happens elsewhere, or a
 * button that opens the sign-in. Sign-in and stored key share the same request and differ only in
 * the button's text.
 */
function ProviderAction({ provider }: { provider: ProviderView }) {
  const t = useT();
  const { signIn, report } = useActions();
  const { busy, run } = useAction();
  const providerId = provider.id;
  const { kind } = provider.status;
  if (kind === "signed-in" || kind === "stored-key") {
    return (
      <Button disabled={busy} onClick={() => run(() => request("auth.signOut", { providerId }).catch(report))}>
        {t(kind === "signed-in" ? "providers.signOut" : "providers.removeKey")}
      </Button>
    );
  }
  const unset = kind === "none";
  // Null leaves the method open for a provider that is not set up. The kinds that remain here,
  // "keyless", "models-json" and "environment", already work without a stored credential, so for
  // them only saving a key is offered. The same value goes to `wayIn` and to `signIn`, which keeps
  // the check and the button in agreement.
  const method = unset ? null : "api_key";
  if (wayIn(provider, method) === "ambient")
    return <span className="help">{t(unset ? "providers.setUpOutside" : "providers.outside")}</span>;
  return (
    <Button variant={unset ? "plain" : "quiet"} onClick={() => signIn({ providerId, method })}>
      {t(unset ? "providers.signInOne" : "providers.saveKey")}
    </Button>
  );
}
