/*
 * Lists each allowed site with the project it belongs to and a button that takes it off the list.
 * Projects and their sites are flattened into one run of rows, and removal is passed up to the
 * parent, so a row goes away only when new `workspaces` come in.
 */
import type { WorkspaceSites } from "../../../shared/workspaces";
import { useT } from "../../i18n";
import { Button } from "../../ui";
import { FootNote, SettingRow, SettingsSection } from "../controls";

interface AllowedSitesProps {
  readonly workspaces: readonly WorkspaceSites[];
  /**
   * Takes both ids because the same site can be allowed in several projects; row keys and ids join
   * the two for the same reason.
   */
  readonly onRemove: (workspaceId: string, site: string) => void;
}

/** The sites that the agent's browser opens without asking, for each project. */
export function AllowedSites({ workspaces, onRemove }: AllowedSitesProps) {
  const t = useT();
  return (
    <SettingsSection id="sites" title={t("permissions.sites")}>
      {workspaces.flatMap(({ workspaceId, name, sites }) =>
        sites.map((site) => (
          <SettingRow key={`${workspaceId} ${site}`} id={`site-${workspaceId}-${site}`} label={site}>
            <span className="small dim">{name}</span>
            <Button
              variant="quiet"
              aria-label={t("permissions.removeSiteLabel", { site, workspace: name })}
              onClick={() => onRemove(workspaceId, site)}
            >
              {t("trust.remove")}
            </Button>
          </SettingRow>
        )),
      )}
      {workspaces.length === 0 && <FootNote>{t("permissions.noSites")}</FootNote>}
      <FootNote>{t("permissions.sitesHelp")}</FootNote>
    </SettingsSection>
  );
}
