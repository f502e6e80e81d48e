// The providers and how each is set up, the defaults of new sessions, and the user's own providers.
import { useEffect, useRef, useState } from "react";
import { useActions } from "../../actions";
import { useT } from "../../i18n";
import { request } from "../../request";
import { useModels } from "../../streams";
import { Button, Tabs } from "../../ui";
import type { SettingsPageProps } from "../controls";
import { Page, useFieldFocus, usePageData } from "../controls";
import { CustomProvidersPanel } from "./CustomProvidersPanel";
import { DefaultsPanel } from "./DefaultsPanel";
import { ProvidersPanel } from "./ProvidersPanel";
import { Trouble } from "./Trouble";
import "./ModelsPage.css";

const TABS = ["providers", "defaults", "custom"] as const;
type Tab = (typeof TABS)[number];

/**
 * Yields null because the catalogue itself comes from `useModels`; the page uses this request only
 * to set off a reload and to learn of its error. It stands outside the component so that
 * `usePageData` gets the same function on every render.
 */
function reloadCatalog(): Promise<null> {
  return request("models.reload", {});
}

/**
 * Any field other than "custom-provider" counts as a row of the defaults, so "default-model" gives
 * "defaults". A new field that belongs to another tab needs its own case here.
 */
function tabOf(field: string | undefined): Tab {
  if (field === undefined) return "providers";
  return field === "custom-provider" ? "custom" : "defaults";
}

export function ModelsPage({ field }: SettingsPageProps) {
  const t = useT();
  const { signIn } = useActions();
  const catalog = useModels();
  const { error } = usePageData(reloadCatalog);
  // A field that is named while the page shows opens its tab too.
  const [chosen, setChosen] = useState({ field, tab: tabOf(field) });
  // Setting state while rendering makes React render again before anything is painted, so the old
  // tab never flashes. Storing the field beside the tab ends the loop after one pass and lets a
  // tab picked by hand stand until the field changes.
  if (chosen.field !== field) setChosen({ field, tab: tabOf(field) });
  const { tab } = chosen;
  // The rows exist only once the catalogue is there, so the focus has to wait for it.
  useFieldFocus(field, catalog !== null);
  const panel = useRef<HTMLDivElement>(null);
  // Follows the field and not the open tab: clicking the custom tab by hand leaves the focus on
  // the tabs, while arriving by "custom-provider" moves it into the first input of the panel.
  const adding = catalog !== null && tabOf(field) === "custom";
  useEffect(() => {
    if (adding) panel.current?.querySelector("input")?.focus();
  }, [adding]);
  return (
    <Page
      title={t("settings.models")}
      error={error}
      actions={
        <Button variant="strong" onClick={() => signIn()}>
          {t("providers.signIn")}
        </Button>
      }
    >
      <Tabs
        className="models-page-tabs"
        label={t("settings.models")}
        value={tab}
        tabs={TABS.map((value) => ({ value, label: t(`${value}.tab`) }))}
        onValue={(next) => setChosen({ field, tab: next })}
      />
      {catalog && (
        <div ref={panel} role="tabpanel" aria-label={t(`${tab}.tab`)}>
          {tab === "providers" && <Trouble error={catalog.error} />}
          {tab === "providers" && <ProvidersPanel providers={catalog.providers} />}
          {tab === "defaults" && <DefaultsPanel defaults={catalog.defaults} />}
          {tab === "custom" && <CustomProvidersPanel custom={catalog.custom} error={catalog.error} />}
        </div>
      )}
    </Page>
  );
}
