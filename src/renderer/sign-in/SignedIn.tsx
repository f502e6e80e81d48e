// What a finished sign-in has to say, and the pick of a first default model.
import { useState } from "react";
import { type ModelRef, modelKey } from "../../shared/models";
import type { SignInOutcome } from "../../shared/sign-in";
import { useT } from "../i18n";
import { ModelTable } from "../models/ModelTable";
import { request } from "../request";
import { useModels } from "../streams";
import { ErrorLine, FieldGroup, Note, useReport } from "../ui";

/**
 * Lists only the models of the provider just signed in to. Until the catalog's snapshot has come
 * the list is empty, which also hides the table below.
 */
export function SignedIn({ providerId, outcome }: { providerId: string; outcome: SignInOutcome }) {
  const t = useT();
  const report = useReport();
  const models = useModels()?.models.filter(({ provider }) => provider === providerId) ?? [];
  const [picked, setPicked] = useState<ModelRef | null>(null);
  const refresh = outcome.catalog.kind;

  // The pick is set only after the request has succeeded. The table then gives way to the status
  // line; after a failure, which is reported, it stays so that a model can be picked again.
  function makeDefault({ provider, id }: ModelRef): void {
    // A row of the table may hold more than a reference does, so just these two fields are sent
    // and kept.
    const model = { provider, id };
    request("models.setDefault", { model }).then(() => setPicked(model), report);
  }

  return (
    <>
      {refresh === "done" ? (
        <p className="dim">{t("signIn.catalogRefreshed")}</p>
      ) : (
        <ErrorLine text={t(refresh === "failed" ? "signIn.catalogFailed" : "signIn.catalogTimedOut")} />
      )}
      {outcome.extraUsage && (
        <Note kind="warn">
          {t("signIn.extraUsage")}
          {t("common.gap")}
          <button
            type="button"
            className="link"
            onClick={() => request("settings.hideExtraUsageWarning", {}).catch(report)}
          >
            {t("signIn.hideWarning")}
          </button>
        </Note>
      )}
      {picked && <p role="status">{t("signIn.defaultPicked", { model: modelKey(picked) })}</p>}
      {!picked && outcome.needsDefault && models.length > 0 && (
        <FieldGroup label={t("signIn.pickDefault")}>
          <ModelTable models={models} label={t("signIn.pickDefault")} onUse={makeDefault} />
        </FieldGroup>
      )}
    </>
  );
}
