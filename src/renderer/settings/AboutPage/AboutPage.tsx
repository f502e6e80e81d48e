// What runs here, whether it is up to date, and where its files are.
import { useEffect, useState } from "react";
import type { CatalogRefresh } from "../../../shared/models";
import type { Translate } from "../../../shared/strings";
import type { AboutInfo, UpdateState } from "../../../shared/support";
import { useActions } from "../../actions";
import { useT } from "../../i18n";
import { refreshTrouble } from "../../models/model-list";
import { request } from "../../request";
import { useDesktopSettings, useUpdate } from "../../streams";
import { Button, LogoSymbol, useReport } from "../../ui";
import { Page, SettingRow, type SettingsPageProps, Toggle, useFieldFocus, usePageData } from "../controls";
import { Environment, Links, Releases } from "./Sections";
import { UpdateCard } from "./UpdateCard";
import "./AboutPage.css";

/**
 * Defined outside the component, so usePageData is handed the same function on every render.
 */
const loadInfo = () => request("about.info", {});

type Fail = (failure: unknown) => void;

/**
 * The info is null until it has loaded. The update card and the three rows are drawn without it,
 * while releases, environment and links wait. The packages and catalogs rows hand their failures
 * to the page's own fail.
 */
export function AboutPage({ field }: SettingsPageProps) {
  const t = useT();
  const { data: info, error, fail } = usePageData(loadInfo);
  const update = useUpdate();
  // Focus waits for the info, because the sections below do not exist before it and the wanted
  // field may be among them.
  useFieldFocus(field, info !== null);
  return (
    <Page
      title={t("about.title")}
      mark={<LogoSymbol size={40} />}
      subtitle={info ? t("about.versions", { version: info.version, agent: info.agentVersion }) : ""}
      error={error}
    >
      {update && <UpdateCard update={update} />}
      <div>
        <AutoUpdateRow update={update} host={info?.feedHost ?? null} />
        <PackagesRow info={info} fail={fail} />
        <CatalogsRow fail={fail} />
      </div>
      {info && (
        <>
          <Releases releases={info.releases} />
          <Environment info={info} />
          <Links links={info.links} />
        </>
      )}
    </Page>
  );
}

/**
 * The check button is disabled until the update state is known, and where updates are unavailable.
 * The toggle reads as on until the settings have arrived.
 */
function AutoUpdateRow({ update, host }: { update: UpdateState | null; host: string | null }) {
  const t = useT();
  const report = useReport();
  // The host is null while the info is still loading too, so the general help text stands in at
  // first.
  const help = host ? t("about.autoCheckFrom", { host }) : t("about.autoCheckHelp");
  return (
    <SettingRow id="auto-update" label={t("about.autoCheck")} help={help}>
      <Button
        variant="quiet"
        disabled={!update || update.kind === "unavailable"}
        aria-disabled={update?.kind === "checking"}
        onClick={() => request("update.check", {}).catch(report)}
      >
        {t("about.checkNow")}
      </Button>
      <Toggle
        label={t("about.autoCheck")}
        checked={useDesktopSettings()?.autoUpdate ?? true}
        onChange={(value) => request("settings.setDesktop", { change: { kind: "autoUpdate", value } }).catch(report)}
      />
    </SettingRow>
  );
}

/**
 * Asks for package updates by itself once the info shows that the app is not offline. The button
 * only leads to the packages tab; nothing is updated from here.
 */
function PackagesRow({ info, fail }: { info: AboutInfo | null; fail: Fail }) {
  const t = useT();
  const { navigate } = useActions();
  const [count, setCount] = useState<number | "checking" | "failed">("checking");
  // Compared with false on purpose: while the info is null this gives undefined, which must not
  // count as online.
  const online = info?.offline === false;
  useEffect(() => {
    if (!online) return;
    // The effect depends on fail, so fail has to keep its identity between renders, or each new
    // one would send this request again.
    request("extensions.checkUpdates", { folder: null }).then(
      (updates) => setCount(updates.length),
      (failure: unknown) => {
        setCount("failed");
        fail(failure);
      },
    );
  }, [online, fail]);
  // Offline comes first, since no check runs then and the count would stay at "checking" for good.
  const help = info?.offline ? t("about.packagesOffline") : packagesText(count, t);
  return (
    <SettingRow id="packages" label={t("about.packages")} help={help}>
      <Button onClick={() => navigate({ kind: "extensions", tab: "packages", field: "packages" })}>
        {t("about.updatePackages")}
      </Button>
    </SettingRow>
  );
}

/**
 * The two words are handled first, which leaves a number: 0 and 1 have their own sentences, and 3
 * is passed on as the count.
 */
function packagesText(count: number | "checking" | "failed", t: Translate): string {
  if (count === "checking") return t("about.packagesChecking");
  if (count === "failed") return t("about.packagesFailed");
  if (count === 0) return t("about.packagesNone");
  return count === 1 ? t("about.packagesOne") : t("about.packagesMany", { count });
}

function CatalogsRow({ fail }: { fail: Fail }) {
  const t = useT();
  // Null before the first refresh and again after a failed request; otherwise "refreshing" or the
  // last result.
  const [refresh, setRefresh] = useState<CatalogRefresh | "refreshing" | null>(null);

  function start(): void {
    // The button is only marked as disabled and still takes clicks, so a second refresh has to be
    // refused here.
    if (refresh === "refreshing") return;
    setRefresh("refreshing");
    request("models.refresh", { sessionId: null }).then(setRefresh, (failure: unknown) => {
      // Leaves "refreshing", or the check above would block every later try. The help text
      // returns, and the failure goes to the page.
      setRefresh(null);
      fail(failure);
    });
  }

  return (
    <SettingRow id="catalogs" label={t("about.catalogs")} help={<span role="status">{catalogsText(refresh, t)}</span>}>
      <Button aria-disabled={refresh === "refreshing"} onClick={start}>
        {t("about.refresh")}
      </Button>
    </SettingRow>
  );
}

/**
 * The line passes from help to progress to outcome, and is read out through its status role.
 */
function catalogsText(refresh: CatalogRefresh | "refreshing" | null, t: Translate): string {
  if (refresh === "refreshing") return t("models.refreshing");
  if (refresh?.kind === "done") return t("about.refreshed");
  // Where there is no refresh yet, or refreshTrouble has nothing to tell, the ordinary help text
  // is shown.
  return (refresh && refreshTrouble(refresh, t)) ?? t("about.catalogsHelp");
}
