// The sections whose every setting lies in settings.json.
import type { ReactNode } from "react";
import { useT } from "../../i18n";
import { Badge } from "../../ui";
import { SettingRow, SettingsSection, SharedText, SharedToggle, scopedValue, TextField } from "../controls";
import type { Rows } from "./rows";

export function ToolRows({ scope, shared }: Rows) {
  const t = useT();
  const tools = scopedValue(shared.defaultTools, scope);
  const fastModel = scopedValue(shared.fastModel, scope);
  return (
    <SettingsSection title={t("general.tools")}>
      <SettingRow id="tools" label={t("general.defaultTools")} help={t("general.defaultToolsHelp")} readOnly top>
        {tools === null ? (
          <span className="small dim">{t(scope === "user" ? "general.defaultToolsUnset" : "settings.notSet")}</span>
        ) : (
          [...new Set(tools)].map((name) => (
            <span key={name} className="general-page-chip mono">
              {name}
            </span>
          ))
        )}
      </SettingRow>
      <SettingRow id="fast-model" label={t("general.fastModel")} help={t("general.fastModelHelp")} readOnly>
        {fastModel === null ? (
          <span className="small dim">{t(scope === "user" ? "general.sameAsSession" : "settings.notSet")}</span>
        ) : (
          <span className="general-page-chip mono">{fastModel}</span>
        )}
      </SettingRow>
    </SettingsSection>
  );
}

export function SessionRows({ scope, shared, setShared }: Rows) {
  const t = useT();
  return (
    <SettingsSection title={t("general.sessions")}>
      <SettingRow id="session-dir" label={t("general.sessionDir")} help={t("general.sessionDirHelp")} readOnly>
        <UserOnly />
        <TextField
          label={t("general.sessionDir")}
          value={shared.sessionDir.value ?? ""}
          placeholder="~/.tolvan/agent/sessions"
          mono
        />
      </SettingRow>
      <SettingRow id="compact" label={t("general.compact")} help={t("general.compactHelp")} readOnly={scope !== "user"}>
        <div className="general-page-figures" data-scope={scope}>
          <Figure caption={t("general.reserve")}>
            <SharedText label={t("general.reserve")} setting={shared.compactionReserve} scope={scope} />
          </Figure>
          <Figure caption={t("general.keep")}>
            <SharedText label={t("general.keep")} setting={shared.compactionKeep} scope={scope} />
          </Figure>
          <div className="general-page-switch">
            {" "}
            <SharedToggle
              label={t("general.compact")}
              setting={shared.compaction}
              scope={scope}
              onChange={(value) => setShared({ key: "compaction", value })}
            />
          </div>
        </div>
      </SettingRow>
      <SettingRow id="branch-summary" label={t("general.branchSummary")} readOnly>
        <SharedToggle label={t("general.branchSummary")} setting={shared.branchSummarySkip} scope={scope} invert />
      </SettingRow>
    </SettingsSection>
  );
}

export function ImageRows({ scope, shared, setShared }: Rows) {
  const t = useT();
  const row = (id: string, label: string, key: "imageResize" | "blockImages") => (
    <SettingRow id={id} label={label} readOnly={scope !== "user"}>
      <SharedToggle label={label} setting={shared[key]} scope={scope} onChange={(value) => setShared({ key, value })} />
    </SettingRow>
  );
  return (
    <SettingsSection title={t("general.imagesAlone")}>
      {row("resize", t("general.resize"), "imageResize")}
      {row("block-images", t("general.blockImages"), "blockImages")}
    </SettingsSection>
  );
}

export function NetworkRows({ scope, shared, setShared }: Rows) {
  const t = useT();
  const readOnly = scope !== "user";

  function saveIdleTimeout(text: string): void {
    const value = Number(text);
    if (Number.isInteger(value) && value >= 0) setShared({ key: "idleTimeoutMs", value });
  }

  return (
    <SettingsSection title={t("general.networkAndShell")}>
      <SettingRow id="proxy" label={t("general.proxy")} readOnly>
        <UserOnly />
        <TextField
          label={t("general.proxy")}
          value={withoutCredentials(shared.httpProxy.user ?? "")}
          placeholder="http://proxy.example:8080"
          mono
        />
      </SettingRow>
      <SettingRow id="retry" label={t("general.retry")} help={t("general.retryHelp")} readOnly={readOnly}>
        <div className="general-page-figures" data-scope={scope}>
          <Figure caption={t("general.maxRetries")}>
            <SharedText label={t("general.maxRetries")} setting={shared.maxRetries} scope={scope} />
          </Figure>
          <Figure caption={t("general.idleTimeout")}>
            <SharedText
              label={t("general.idleTimeout")}
              setting={shared.idleTimeoutMs}
              scope={scope}
              onSave={saveIdleTimeout}
            />
          </Figure>
          <div className="general-page-switch">
            {" "}
            <SharedToggle
              label={t("general.retry")}
              setting={shared.retry}
              scope={scope}
              onChange={(value) => setShared({ key: "retry", value })}
            />
          </div>
        </div>
      </SettingRow>
      <SettingRow id="shell" label={t("general.shell")} help={t("general.shellHelp")} readOnly={readOnly} top>
        <div className="general-page-stack" data-fields>
          <SharedText
            label={t("general.shell")}
            setting={shared.shellPath}
            scope={scope}
            placeholder={window.tolvan.platform === "win32" ? "C:\\Program Files\\Git\\bin\\bash.exe" : "/bin/zsh"}
            onSave={(text) => setShared({ key: "shellPath", value: text.trim() || null })}
            mono
          />
          <SharedText
            label={t("general.shellPrefix")}
            setting={shared.shellPrefix}
            scope={scope}
            placeholder={t("general.shellPrefix")}
            onSave={(text) => setShared({ key: "shellPrefix", value: text.trim() || null })}
            mono
          />
        </div>
      </SettingRow>
      <SettingRow id="attribution" label={t("general.installLabel")} readOnly={readOnly}>
        {readOnly && <UserOnly />}
        <SharedToggle
          label={t("general.installLabel")}
          setting={shared.installTelemetry}
          scope="user"
          onChange={readOnly ? undefined : (value) => setShared({ key: "installTelemetry", value })}
        />
      </SettingRow>
    </SettingsSection>
  );
}

function withoutCredentials(address: string): string {
  return address.replace(/^(\w+:\/\/)?.*@/, "$1•••@");
}

/** Beside a setting in which a project's file has no say: the user's value shows in both scopes. */
function UserOnly() {
  return <Badge>{useT()("general.userOnly")}</Badge>;
}

/** A bare number tells nothing. The field itself carries the same words as its name. */
function Figure({ caption, children }: { caption: string; children: ReactNode }) {
  return (
    <div className="general-page-figure">
      <span className="fig" aria-hidden>
        {caption}
      </span>
      {children}
    </div>
  );
}
