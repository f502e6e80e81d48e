// The sections whose every setting lies in settings.json.
import { MERMAID_MODES, TRANSPORTS } from "../../../shared/settings";
import { inAgentFolder } from "../../agent-folder";
import { useT } from "../../i18n";
import { Badge } from "../../ui";
import {
  Choice,
  Figure,
  Figures,
  SettingRow,
  SettingsSection,
  SharedChoice,
  SharedText,
  SharedToggle,
  scopedValue,
  TextField,
} from "../controls";
import type { Rows } from "./rows";

/**
 * The values serve as their own labels and are not translated. `as const` keeps them as the two
 * literals, where a plain array would widen them to string.
 */
const CODEMODE_OPTIONS = (["on", "only"] as const).map((value) => ({ value, label: value }));
/**
 * Words for the modes; which ones are offered, and in what order, is up to `MERMAID_MODES`. A mode
 * added there needs its entry here.
 */
const MERMAID_KEYS = {
  off: "general.mermaidOff",
  final: "general.mermaidFinal",
  streaming: "general.mermaidStreaming",
} as const;
/**
 * Works like the table above, for `TRANSPORTS`. The lookup goes by the stored value, so these
 * names must match the setting letter for letter.
 */
const TRANSPORT_KEYS = {
  auto: "general.auto",
  sse: "general.transportSse",
  websocket: "general.transportWebsocket",
  "websocket-cached": "general.transportCached",
} as const;

/**
 * Nothing in this section can be changed here: no control gets a handler, and the rows are marked
 * read-only in both scopes. That is why `setShared` is not taken from the props.
 */
export function ToolRows({ scope, shared }: Rows) {
  const t = useT();
  // Null means that the scope sets no tools, which is not the same as an empty list. Null gets a
  // line of text, worded differently for the user and for a project, while an empty list draws no
  // chips at all.
  const tools = scopedValue(shared.defaultTools, scope);
  const fastModel = scopedValue(shared.fastModel, scope);
  // The `Set` drops repeated names, because the name is also the React key. A list of "read",
  // "bash", "read" gives two chips, "read" and then "bash", as a `Set` keeps the order of first
  // appearance.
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
      <SettingRow id="codemode" label={t("general.codemode")} help={t("general.codemodeHelp")} readOnly>
        <Figures stacked={scope === "project"}>
          <Figure caption={t("general.codemodeBudget")}>
            <SharedText
              label={t("general.codemodeBudget")}
              setting={shared.codemodeBudget}
              scope={scope}
              placeholder="3000"
            />
          </Figure>
          <div className="general-page-switch" data-scope={scope}>
            <SharedChoice
              label={t("general.codemode")}
              setting={shared.codemodeMode}
              scope={scope}
              options={CODEMODE_OPTIONS}
              fallback="on"
            />
          </div>
        </Figures>
      </SettingRow>
      <SettingRow id="fast-model" label={t("general.fastModel")} help={t("general.fastModelHelp")} readOnly>
        {fastModel === null ? (
          <span className="small dim">{t("general.sameAsSession")}</span>
        ) : (
          <span className="general-page-chip mono">{fastModel}</span>
        )}
      </SettingRow>
    </SettingsSection>
  );
}

/**
 * Read-only throughout, like the tools. The search setting has three answers, true, false and
 * "auto", and one that is not set shows as "auto". The `??` matters there: with `||` a stored
 * false would also turn into "auto". The type argument is spelled out because the options mix
 * booleans with a word.
 */
export function WebSearchRows({ scope, shared }: Rows) {
  const t = useT();
  return (
    <SettingsSection title={t("general.webSearch")}>
      <SettingRow id="web-search" label={t("general.webSearchTool")} help={t("general.webSearchToolHelp")} readOnly>
        <Choice<boolean | "auto">
          label={t("general.webSearchTool")}
          value={scopedValue(shared.webSearch, scope) ?? "auto"}
          options={[
            { value: "auto", label: t("general.auto") },
            { value: true, label: t("general.on") },
            { value: false, label: t("general.off") },
          ]}
        />
      </SettingRow>
      <SettingRow id="search-model" label={t("general.searchModel")} help={t("general.searchModelHelp")} readOnly>
        <SharedText label={t("general.searchModel")} setting={shared.webSearchModel} scope={scope} mono />
      </SettingRow>
      <SettingRow id="open-pages" label={t("general.openPages")} help={t("general.openPagesHelp")} readOnly>
        <SharedToggle label={t("general.openPages")} setting={shared.webExtractor} scope={scope} fallback />
      </SettingRow>
      <SettingRow id="search-limits" label={t("general.limits")} help={t("general.limitsHelp")} readOnly>
        <Figures stacked={scope === "project"}>
          <Figure caption={t("general.searchTime")}>
            <SharedText label={t("general.searchTime")} setting={shared.webSearchTimeoutMs} scope={scope} />
          </Figure>
          <Figure caption={t("general.searchCount")}>
            <SharedText label={t("general.searchCount")} setting={shared.webSearchMax} scope={scope} />
          </Figure>
        </Figures>
      </SettingRow>
    </SettingsSection>
  );
}

/**
 * Of these rows only the compaction switch can be changed, and only for the user; the two figures
 * beside it are given no save handler. The session folder's placeholder is the "sessions" folder
 * inside the agent's own. The branch summary setting says what to skip while its label names the
 * summary, hence `invert`.
 */
export function SessionRows({ scope, shared, desktop, setShared }: Rows) {
  const t = useT();
  return (
    <SettingsSection title={t("general.sessions")}>
      <SettingRow id="session-dir" label={t("general.sessionDir")} help={t("general.sessionDirHelp")} readOnly>
        {scope === "project" && <UserOnly />}
        <SharedText
          label={t("general.sessionDir")}
          setting={shared.sessionDir}
          scope={scope}
          placeholder={inAgentFolder(desktop, "sessions")}
          mono
        />
      </SettingRow>
      <SettingRow id="compact" label={t("general.compact")} help={t("general.compactHelp")} readOnly={scope !== "user"}>
        <Figures stacked={scope === "project"}>
          <Figure caption={t("general.reserve")}>
            <SharedText label={t("general.reserve")} setting={shared.compactionReserve} scope={scope} />
          </Figure>
          <Figure caption={t("general.keep")}>
            <SharedText label={t("general.keep")} setting={shared.compactionKeep} scope={scope} />
          </Figure>
          <div className="general-page-switch" data-scope={scope}>
            <SharedToggle
              label={t("general.compact")}
              setting={shared.compaction}
              scope={scope}
              onChange={(value) => setShared({ key: "compaction", value })}
            />
          </div>
        </Figures>
      </SettingRow>
      <SettingRow id="branch-summary" label={t("general.branchSummary")} readOnly>
        <SharedToggle label={t("general.branchSummary")} setting={shared.branchSummarySkip} scope={scope} invert />
      </SettingRow>
    </SettingsSection>
  );
}

export function ImageRows({ scope, shared, setShared }: Rows) {
  const t = useT();
  // A plain function and not a component, so it must not call hooks; the words come in translated.
  // The one `key` picks both the setting that is read and the one that is written, so a row cannot
  // show one and save another. The narrow union limits it to settings that a toggle can hold.
  const row = (id: string, label: string, key: "imageResize" | "blockImages" | "cacheNotices") => (
    <SettingRow id={id} label={label} readOnly={scope !== "user"}>
      <SharedToggle label={label} setting={shared[key]} scope={scope} onChange={(value) => setShared({ key, value })} />
    </SettingRow>
  );
  // Mermaid has more than two modes, so it gets a choice of its own among the toggles made by
  // `row`.
  return (
    <SettingsSection title={t("general.images")}>
      {row("resize", t("general.resize"), "imageResize")}
      {row("block-images", t("general.blockImages"), "blockImages")}
      <SettingRow id="mermaid" label={t("general.mermaid")} help={t("general.mermaidHelp")} readOnly={scope !== "user"}>
        <SharedChoice
          label={t("general.mermaid")}
          setting={shared.mermaid}
          scope={scope}
          options={MERMAID_MODES.map((value) => ({ value, label: t(MERMAID_KEYS[value]) }))}
          onChange={(value) => setShared({ key: "mermaid", value })}
        />
      </SettingRow>
      {row("cost-notices", t("general.costNotices"), "cacheNotices")}
    </SettingsSection>
  );
}

/**
 * Mixes rows that the user can change with some that are only shown: the proxy has no save handler
 * in either scope, nor has the number of retries. The rest follow `readOnly`.
 */
export function NetworkRows({ scope, shared, setShared }: Rows) {
  const t = useT();
  const readOnly = scope !== "user";

  // The field gives text but the setting is a whole number from 0 up. "1500" is sent as 1500,
  // while "1.5", "-1" and "soon" fail the test and send nothing; "soon" becomes NaN, which is no
  // integer. Nothing tells the user of a value that was dropped.
  function saveIdleTimeout(text: string): void {
    const value = Number(text);
    if (Number.isInteger(value) && value >= 0) setShared({ key: "idleTimeoutMs", value });
  }

  // The proxy is read from the user's value even in a project's scope, as a project's file has no
  // say in it. What that field shows is masked, so it must stay without a save handler, or the
  // mask would be written over the real address. Both shell fields trim their text and send null
  // for a blank one: "  /bin/zsh " saves "/bin/zsh", and three spaces clear the setting. The
  // analytics pairs need `as const` so that `shared[key]` and `setShared` see literal keys.
  return (
    <SettingsSection title={t("general.network")}>
      <SettingRow id="transport" label={t("general.transport")} help={t("general.transportHelp")} readOnly={readOnly}>
        <SharedChoice
          label={t("general.transport")}
          setting={shared.transport}
          scope={scope}
          options={TRANSPORTS.map((value) => ({ value, label: t(TRANSPORT_KEYS[value]) }))}
          onChange={(value) => setShared({ key: "transport", value })}
        />
      </SettingRow>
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
        <Figures stacked={scope === "project"}>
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
          <div className="general-page-switch" data-scope={scope}>
            <SharedToggle
              label={t("general.retry")}
              setting={shared.retry}
              scope={scope}
              onChange={(value) => setShared({ key: "retry", value })}
            />
          </div>
        </Figures>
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
      <SettingRow id="analytics" label={t("general.analytics")} help={t("general.analyticsHelp")} readOnly={readOnly}>
        {readOnly && <UserOnly />}
        <Figures stacked>
          {(
            [
              ["analytics", t("general.analyticsLabel")],
              ["installTelemetry", t("general.installLabel")],
            ] as const
          ).map(([key, label]) => (
            <Figure key={key} caption={label}>
              <SharedToggle
                label={label}
                setting={shared[key]}
                scope={scope}
                onChange={(value) => setShared({ key, value })}
              />
            </Figure>
          ))}
        </Figures>
      </SettingRow>
    </SettingsSection>
  );
}

function withoutCredentials(address: string): string {
  return address.replace(/^(\w+:\/\/)?.*@/, "$1•••@");
}

/** Beside a setting in which a project's file has no say. */
function UserOnly() {
  // The hook is called inside this component, so a row may show the badge on a condition without
  // upsetting the order of its own hooks. It has to be rendered as an element for that, not called
  // as a function.
  return <Badge>{useT()("general.userOnly")}</Badge>;
}
