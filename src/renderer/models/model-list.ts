// The models that a menu lists: loading them, and what a search leaves of them.

import { errorMessage } from "@tolvan-ai/base/portable";
import { useEffect, useState } from "react";
import type { CatalogRefresh, ModelView } from "../../shared/models";
import type { Translate } from "../../shared/strings";
import { request } from "../request";

/** The cached models at once, then those of a refresh over the network. `refresh` is null while that runs. */
export function useModelList(sessionId: string | null, onError: (text: string) => void) {
  // Null until the first answer, which lets the menu tell "not loaded yet" from "no models".
  const [models, setModels] = useState<readonly ModelView[] | null>(null);
  const [refresh, setRefresh] = useState<CatalogRefresh | null>(null);
  useEffect(() => {
    // Belongs to one run of the effect. Once the session changes or the menu goes away, late
    // answers and errors of that run are dropped. `onError` must keep its identity between
    // renders, since a new function would start both requests again.
    let wanted = true;
    const list = () => request("models.list", { sessionId }).then((listed) => wanted && setModels(listed));
    const fail = (failure: unknown) => wanted && onError(errorMessage(failure));
    list().catch(fail);
    request("models.refresh", { sessionId })
      .then((outcome) => {
        // The list is read again whatever the outcome was, so that models from providers that did
        // answer still appear after a partial failure.
        if (wanted) setRefresh(outcome);
        return wanted && list();
      })
      .catch((failure: unknown) => {
        // Also reached when listing again fails. The empty `providers` makes `refreshTrouble`
        // return null, so the failure is told once, through `onError`, and the busy line ends.
        if (wanted) setRefresh({ kind: "failed", providers: [] });
        fail(failure);
      });
    return () => {
      wanted = false;
    };
  }, [sessionId, onError]);
  // Leaves a failure to the caller and does not touch `refresh`.
  const listAgain = () => request("models.list", { sessionId }).then(setModels);
  return { models, refresh, listAgain };
}

/**
 * Matches the query against provider, provider name, id and name as one lower-case text; an empty
 * query keeps all models. The sort works on the filtered copy, never on the caller's list, and is
 * stable, so models of one provider keep their given order.
 */
export function shownModels(models: readonly ModelView[], query: string): ModelView[] {
  const wanted = query.trim().toLowerCase();
  return models
    .filter(({ provider, providerName, id, name }) =>
      `${provider} ${providerName} ${id} ${name}`.toLowerCase().includes(wanted),
    )
    .sort((a, b) => a.provider.localeCompare(b.provider));
}

export function refreshTrouble(refresh: CatalogRefresh, t: Translate): string | null {
  if (refresh.kind !== "failed") return refresh.kind === "timed-out" ? t("models.refreshTimedOut") : null;
  const { providers } = refresh;
  const [provider] = providers;
  // Without a named provider there is nothing to say here.
  if (provider === undefined) return null;
  if (providers.length === 1) return t("models.refreshFailedOne", { provider });
  return t("models.refreshFailedMany", { count: providers.length, providers: providers.join(t("common.comma")) });
}
