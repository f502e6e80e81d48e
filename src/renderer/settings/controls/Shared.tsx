// Controls for a setting shared with the agent. They change the user's file only; a project's is edited by hand.

import type { SettingsProject } from "../../../shared/settings-project";
import type { SharedValue } from "../../../shared/settings-schemas";
import { useT } from "../../i18n";
import { Segments } from "../../ui";
import { Choice, type ChoiceProps, TextField, type TextFieldProps, Toggle, type ToggleProps } from "./Controls";

/**
 * Says which of a setting's two values a control shows. In "project" the controls below pass no
 * change handler on, so the project's value is shown but not edited.
 */
export type Scope = "user" | "project";

interface Scoped<Value> {
  readonly setting: SharedValue<Value>;
  readonly scope: Scope;
}

/**
 * For "project" this gives the project's own entry, null where its file leaves the setting out,
 * without falling back to `setting.value`. With value 5 and project null, "user" gives 5 and
 * "project" gives null.
 */
export function scopedValue<Value>(setting: SharedValue<Value>, scope: Scope): Value | null {
  return scope === "project" ? setting.project : setting.value;
}

/**
 * Only null counts as left out: a project that sets false, 0 or an empty text has a value of its
 * own, and no inherited text shows beside it.
 */
function inherited({ setting, scope }: Scoped<unknown>): boolean {
  return scope === "project" && setting.project === null;
}

/** Beside a setting that the project's file leaves out: the user's value, or null where the user has none either. */
function Inherits({ shown }: { shown: string | null | undefined }) {
  const t = useT();
  // Undefined draws nothing, while null draws the words for a setting that has no value here.
  if (shown === undefined) return null;
  return (
    <span className="help">{shown === null ? t("settings.notSetHere") : t("settings.inherits", { value: shown })}</span>
  );
}

/** A choice for a setting that the agent reads. `fallback` is the runtime's default where it gives no value itself. */
export function SharedChoice<Value extends string | number | boolean>(
  props: Scoped<Value> & Omit<ChoiceProps<Value>, "value"> & { fallback?: Value | null },
) {
  const { setting, scope, label, options, onChange, fallback = null } = props;
  // The fallback stands in for the user's missing value only. In project scope the choice gets
  // `setting.project` as it is, null included, so a default never looks like the project's own
  // entry.
  const user = setting.value ?? fallback;
  // A value that no option lists is still shown, as plain text: a user's value of 7 among the
  // options 1 and 2 reads "7". Null stays null, so that `Inherits` says the setting is not set.
  const userText = options.find(({ value }) => value === user)?.label ?? (user === null ? null : String(user));
  return (
    <>
      {inherited(props) && <Inherits shown={userText} />}
      <Choice
        label={label}
        value={scope === "user" ? user : setting.project}
        options={options}
        onChange={scope === "user" ? onChange : undefined}
      />
    </>
  );
}

interface SharedToggleProps extends Scoped<boolean>, Omit<ToggleProps, "checked"> {
  /** For a setting that says "skip" or "hide": the switch is on when the thing happens. */
  readonly invert?: boolean | undefined;
  /**
   * The stored value to assume for null, before `invert` is applied.
   */
  readonly fallback?: boolean | undefined;
}

export function SharedToggle(props: SharedToggleProps) {
  const { setting, scope, label, onChange, invert = false, fallback = false } = props;
  const t = useT();
  // With `invert`, a stored true means off. For null with fallback false, `false !== true` gives
  // on. The handler below applies the same comparison to turn the switch back into a stored value:
  // switching on gives `true !== true`, so false is saved.
  const isOn = (value: boolean | null) => (value ?? fallback) !== invert;
  return (
    <>
      {inherited(props) && <Inherits shown={t(isOn(setting.value) ? "general.on" : "general.off")} />}
      <Toggle
        label={label}
        checked={isOn(scopedValue(setting, scope))}
        onChange={scope === "user" && onChange ? (on) => onChange(on !== invert) : undefined}
      />
    </>
  );
}

/**
 * Numbers are shown as text, and null as an empty field. The test is for null and not for falsy
 * values, so 0 still reads "0". `onSave` is handed on unchanged and in user scope only.
 */
export function SharedText(props: Scoped<string | number> & Omit<TextFieldProps, "value">) {
  const { setting, scope, label, placeholder, mono, onSave } = props;
  return (
    <>
      {inherited(props) && <Inherits shown={setting.value === null ? null : String(setting.value)} />}
      <TextField
        label={label}
        value={String(scopedValue(setting, scope) ?? "")}
        placeholder={placeholder}
        mono={mono}
        onSave={scope === "user" ? onSave : undefined}
      />
    </>
  );
}

interface ScopeControlProps {
  readonly scope: Scope;
  readonly project: SettingsProject | null;
  readonly onChange: (scope: Scope) => void;
}

/**
 * The scope is held by the caller. Without a project its segment stays visible but disabled, and
 * the tip on the surrounding element says why.
 */
export function ScopeControl({ scope, project, onChange }: ScopeControlProps) {
  const t = useT();
  const projectLabel = project ? t("settings.scopeProject", { name: project.name }) : t("settings.scopeNone");
  return (
    <div data-tip={project ? undefined : t("settings.scopeNoneHelp")}>
      <Segments<Scope>
        label={t("settings.scope")}
        value={scope}
        options={[
          { value: "user", label: t("settings.scopeUser") },
          { value: "project", label: projectLabel, disabled: !project },
        ]}
        onValue={onChange}
      />
    </div>
  );
}

export function ProjectLine({ project: { folder, source } }: { project: SettingsProject }) {
  const t = useT();
  return (
    <p className="help">
      {t(source === "session" ? "settings.projectSession" : "settings.projectWorkspace", { folder })}
    </p>
  );
}
