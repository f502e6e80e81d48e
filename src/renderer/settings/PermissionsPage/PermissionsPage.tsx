// The approval mode that new sessions start in, the allowed sites, and the auto-approve rules and the sandbox as the user's file sets them.
import { useCallback, useId, useState } from "react";
import { APPROVAL_TIERS, type ApprovalMode, type ApprovalTier } from "../../../shared/decisions";
import type { PermissionsView } from "../../../shared/settings";
import type { SettingsProject } from "../../../shared/settings-project";
import { TIER_ICONS } from "../../approval/ApprovalControl";
import { MODE_KEYS } from "../../approval/approval-text";
import { useT } from "../../i18n";
import { request } from "../../request";
import { Badge, classes, Note, Radio } from "../../ui";
import type { SettingsPageProps } from "../controls";
import {
  Choice,
  FileErrors,
  FootNote,
  Page,
  PathList,
  ProjectLine,
  type Scope,
  ScopeControl,
  SettingRow,
  SettingsSection,
  Toggle,
  useFieldFocus,
  usePageData,
} from "../controls";
import { AllowedSites } from "./AllowedSites";
import { AutoRules } from "./AutoRules";
import "./PermissionsPage.css";

/**
 * Indexed by tier in `Tiers`, so each member of `APPROVAL_TIERS` needs an entry here.
 */
const HELP_KEYS = { default: "mode.askHelp", auto: "mode.autoHelp", yolo: "permissions.fullHelp" } as const;

/**
 * Loads everything the sections show in one go and hands it down. After a change the page does not
 * patch its copy: a request that succeeds leads to `reload`, one that fails leads to `fail`, and
 * so the sections show what was read back.
 */
export function PermissionsPage({ project, field }: SettingsPageProps) {
  const t = useT();
  const folder = project?.folder ?? null;
  // `useCallback` keeps the loader the same function between renders and replaces it only when the
  // folder changes. An inline function would be new on every render.
  const { data, error, reload, fail } = usePageData(
    useCallback(async () => {
      // The two requests do not depend on each other and run side by side. If either fails the
      // whole load fails, so the sections never get a view without its sites.
      const [view, sites] = await Promise.all([
        request("settings.permissions", { folder }),
        request("settings.sites", {}),
      ]);
      return { ...view, sites };
    }, [folder]),
  );
  // The fields are rendered only when there is data, so focusing one has to wait until then.
  useFieldFocus(field, data !== null);
  return (
    <Page title={t("settings.permissions")} lead={t("permissions.intro")} error={error}>
      {data && (
        <>
          <FileErrors folder={folder} />
          <ModeSection
            view={data}
            project={project}
            onChoose={(mode, folder) => request("settings.setApprovalMode", { mode, folder }).then(reload, fail)}
          />
          <AllowedSites
            workspaces={data.sites}
            onRemove={(workspaceId, site) => request("settings.removeSite", { workspaceId, site }).then(reload, fail)}
          />
          <AutoRules rules={data.autoMode} />
          <SandboxSection view={data} />
        </>
      )}
    </Page>
  );
}

interface ModeSectionProps {
  readonly view: PermissionsView;
  readonly project: SettingsProject | null;
  /** `folder` is null for the user's own mode. */
  readonly onChoose: (mode: ApprovalTier, folder: string | null) => void;
}

/**
 * Shows the mode of the user or of the project, whichever scope is picked, and saves to that same
 * place. The scope is local to this section and starts with the user's.
 */
function ModeSection({ view, project, onChoose }: ModeSectionProps) {
  const t = useT();
  const [scope, setScope] = useState<Scope>("user");
  // Null whenever the user's mode is the one shown. That includes a project scope for which the
  // view holds no project, and the scope control is fed from `own`, so it falls back to "user"
  // along with the rest.
  const own = scope === "project" ? view.project : null;
  // A project that sets no mode gives null and not the user's mode. No tier is then checked, and a
  // note names the user's mode instead.
  const current = own ? own.approvalMode : view.approvalMode;
  // Only an explicit `false` locks the choice. In the user's scope `own` is null, the comparison
  // sees undefined, and the tiers stay open.
  const locked = own?.trusted === false;
  return (
    <SettingsSection
      id="approval-mode"
      title={t("permissions.defaultMode")}
      actions={<ScopeControl scope={own ? "project" : "user"} project={project} onChange={setScope} />}
    >
      {own && project && <ProjectLine project={project} />}
      <Tiers current={current} disabled={locked} onChoose={(tier) => onChoose(tier, own?.folder ?? null)} />
      {locked && <Note kind="warn">{t("permissions.projectUntrusted")}</Note>}
      {(current === "plan" || current === "auto-edit") && (
        <Note kind="warn">{t("permissions.otherMode", { mode: current })}</Note>
      )}
      {current === null && (
        <FootNote>{t("permissions.projectUnset", { mode: t(MODE_KEYS[view.approvalMode]) })}</FootNote>
      )}
      <FootNote>{own ? t("permissions.scopeProjectHelp", { file: own.file }) : t("permissions.defaultHelp")}</FootNote>
    </SettingsSection>
  );
}

interface TiersProps {
  /**
   * Can be null or a mode that is not offered as a tier, such as "plan" or "auto-edit". No radio
   * is checked in those cases, and `ModeSection` explains why in a note below.
   */
  readonly current: ApprovalMode | null;
  readonly disabled: boolean;
  readonly onChoose: (tier: ApprovalTier) => void;
}

function Tiers({ current, disabled, onChoose }: TiersProps) {
  const t = useT();
  // One id per instance ties the radios into a group of their own and, with the tier added, links
  // each label to its input.
  const name = useId();
  return (
    <div className="permissions-page-tiers" role="radiogroup" aria-label={t("permissions.defaultMode")}>
      {APPROVAL_TIERS.map((tier) => {
        const Icon = TIER_ICONS[tier];
        // Marks the tier whose icon and name get the warning colour; it has no effect on whether
        // the tier can be chosen.
        const dangerous = tier === "yolo";
        return (
          <label key={tier} htmlFor={`${name}-${tier}`}>
            <Radio
              id={`${name}-${tier}`}
              name={name}
              checked={tier === current}
              disabled={disabled}
              onValue={() => onChoose(tier)}
            />
            <Icon className={dangerous ? "warn" : "dim"} />
            <span className={classes(dangerous && "warn")}>{t(MODE_KEYS[tier])}</span>
            <span className="help">{t(HELP_KEYS[tier])}</span>
          </label>
        );
      })}
    </div>
  );
}

/**
 * Displays the sandbox settings without change handlers, with the rows marked read-only; the note
 * at the foot names the `file` that holds them. The row for the backend appears only on Windows,
 * since `sandbox.windows` matters nowhere else.
 */
function SandboxSection({ view: { sandbox, file } }: { view: PermissionsView }) {
  const t = useT();
  return (
    <SettingsSection
      title={
        <>
          {t("permissions.sandbox")}
          <Badge>{t("permissions.userOnly")}</Badge>
        </>
      }
    >
      <SettingRow id="sandbox" label={t("permissions.sandboxMode")} help={t("permissions.sandboxModeHelp")} readOnly>
        <Choice
          label={t("permissions.sandboxMode")}
          value={sandbox.mode}
          options={[
            { value: "off", label: t("permissions.sandboxOff") },
            { value: "read-only", label: t("permissions.sandboxReadOnly") },
            { value: "workspace-write", label: t("permissions.sandboxWorkspace") },
          ]}
        />
      </SettingRow>
      <SettingRow id="network" label={t("permissions.network")} readOnly>
        <Toggle label={t("permissions.network")} checked={sandbox.network} />
      </SettingRow>
      <SettingRow id="writable" label={t("permissions.writable")} help={t("permissions.writableHelp")} readOnly top>
        <PathList paths={sandbox.writableRoots} />
      </SettingRow>
      {window.tolvan.platform === "win32" && (
        <SettingRow id="backend" label={t("permissions.backend")} help={t("permissions.backendHelp")} readOnly>
          <Choice
            label={t("permissions.backend")}
            value={sandbox.windows}
            options={(["unelevated", "elevated"] as const).map((value) => ({
              value,
              label: t(`permissions.${value}`),
            }))}
          />
        </SettingRow>
      )}
      <FootNote>{t("permissions.noBackend")}</FootNote>
      <FootNote>{t("permissions.readOnly", { file })}</FootNote>
    </SettingsSection>
  );
}
