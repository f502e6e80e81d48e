// The setup's steps for language, sign-in, model, trust and look.
import { useEffect, useState } from "react";
import type { ModelCatalogSnapshot } from "../../shared/models";
import type { TrustChoice, TrustPrompt } from "../../shared/settings";
import type { DesktopChange } from "../../shared/settings-schemas";
import { listInWords } from "../../shared/strings";
import type { WorkspaceView } from "../../shared/workspaces";
import { type SignInStart, useActions } from "../actions";
import { useT } from "../i18n";
import { ModelTable } from "../models/ModelTable";
import { TrustOptions } from "../projects/TrustDialog";
import { request } from "../request";
import { Choice, SettingRow, Toggle } from "../settings/controls";
import { CustomProviderForm } from "../settings/ModelsPage";
import { ProviderPicker } from "../sign-in/ProviderPicker";
import { useDesktopSettings } from "../streams";
import { Button, Note, useReport } from "../ui";
import { StepFrame } from "./StepFrame";

/**
 * The returned function sends one change and waits for nothing; a failure goes to the report. It
 * stores no value itself: the steps that use it show what `useDesktopSettings` says, not what was
 * last clicked.
 */
function useDesktopChange(): (change: DesktopChange) => void {
  const report = useReport();
  return (change) => void request("settings.setDesktop", { change }).catch(report);
}

/**
 * A choice is sent as soon as it is made, so the step gives the frame no `work`, and Continue is
 * open from the start. The value is null until the desktop settings are there.
 */
export function LanguageStep() {
  const t = useT();
  const change = useDesktopChange();
  return (
    <StepFrame title={t("onboarding.languageTitle")} body={t("onboarding.languageBody")}>
      <Choice
        label={t("general.language")}
        value={useDesktopSettings()?.languageSetting ?? null}
        options={[
          { value: "system", label: t("general.languageSystem") },
          { value: "zh-CN", label: t("general.languageZh") },
          { value: "en", label: t("general.languageEn") },
        ]}
        onChange={(value) => change({ kind: "language", value })}
      />
    </StepFrame>
  );
}

/**
 * Used as a ref callback, so React calls it with the box when it appears and with null when it
 * goes. It stands outside the component to stay the same function: one made anew on each render
 * would be called again each time and pull the focus back to the first field.
 */
function focusFirstField(box: HTMLElement | null): void {
  box?.querySelector("input")?.focus();
}

/**
 * A pick is a sign-in that is chosen but not begun. While there is one, the frame's primary button
 * starts it, whatever `ready` says. With no pick and no models the button is disabled; with no
 * pick and at least one model it is Continue.
 */
export function SignInStep({ catalog }: { catalog: ModelCatalogSnapshot | null }) {
  const t = useT();
  const { signIn } = useActions();
  const [pick, setPick] = useState<SignInStart | null>(null);
  const [custom, setCustom] = useState(false);
  // A catalog that is still null counts as one without providers and models, which keeps Continue
  // disabled.
  const { providers = [], models = [] } = catalog ?? {};
  const names = providers.filter(({ status }) => status.kind !== "none").map(({ name }) => name);

  // Reached from the picker's submit and from the primary button. Dropping the pick gives that
  // button back to Continue while the sign-in runs its own course.
  function start(chosen: SignInStart): void {
    setPick(null);
    signIn(chosen);
  }

  // The pick has to go with the picker, or the primary button would still offer a sign-in for a
  // provider that is no longer on screen. The custom form calls this too when it is done, which
  // leads back to the list.
  function switchView(): void {
    setPick(null);
    setCustom(!custom);
  }

  return (
    <StepFrame
      title={t("onboarding.signInTitle")}
      body={t("onboarding.signInBody")}
      ready={models.length > 0}
      instead={pick && { label: t("onboarding.signInButton"), run: () => start(pick) }}
    >
      {models.length > 0 && (
        <Note kind="ok">{t("onboarding.signedIn", { providers: names.join(t("common.comma")) })}</Note>
      )}
      {!custom && <ProviderPicker providers={providers} picked={pick} onPick={setPick} onSubmit={start} />}
      <Button onClick={switchView}>{t(custom ? "onboarding.listedProviders" : "custom.addTitle")}</Button>
      {custom && (
        <div ref={focusFirstField}>
          <CustomProviderForm entry={null} onDone={switchView} />
        </div>
      )}
    </StepFrame>
  );
}

/**
 * Choosing a model only sends the request. The highlighted row comes from `catalog.defaults` and
 * `done` from the caller, so both change when new props arrive, not on the click.
 */
export function ModelStep({ catalog, done }: { catalog: ModelCatalogSnapshot | null; done: boolean }) {
  const t = useT();
  const report = useReport();
  // The custom providers can be read only when their kind is "ok". Otherwise the set of their ids
  // is empty, and the table still lists the catalog's models.
  const custom = catalog?.custom.kind === "ok" ? catalog.custom.providers : [];
  return (
    <StepFrame title={t("onboarding.modelTitle")} body={t("onboarding.modelBody")} ready={done}>
      {catalog?.models.length ? (
        <ModelTable
          tall
          models={catalog.models}
          label={t("onboarding.models")}
          highlighted={catalog.defaults.model}
          defaultModel={catalog.defaults.model}
          customProviders={new Set(custom.map(({ id }) => id))}
          onUse={({ provider, id }) => request("models.setDefault", { model: { provider, id } }).catch(report)}
        />
      ) : (
        <Note>{t("onboarding.noModels")}</Note>
      )}
    </StepFrame>
  );
}

interface TrustStepProps {
  /**
   * Undefined closes Continue, takes the name out of the title and shows a note instead of the
   * question.
   */
  readonly workspace: WorkspaceView | undefined;
  /** Undefined while it is not known whether there is a question. */
  readonly prompt: TrustPrompt | null | undefined;
  /**
   * The caller holds the choice. It is sent when the step is passed, not when an option is picked.
   */
  readonly choice: TrustChoice;
  readonly onChoice: (choice: TrustChoice) => void;
}

/**
 * The prompt has three states. An object shows the question and gives the frame work to do, null
 * says that trust is settled, and undefined shows neither. Only an object leads to a
 * "trust.decide" request, whose answer is turned into null because this work names no workspace.
 */
export function TrustStep({ workspace, prompt, choice, onChoice }: TrustStepProps) {
  const t = useT();
  return (
    <StepFrame
      title={workspace ? t("onboarding.trustTitle", { name: workspace.name }) : t("onboarding.trust")}
      body={t("onboarding.trustBody")}
      ready={workspace !== undefined}
      work={prompt ? () => request("trust.decide", { folder: prompt.folder, choice }).then(() => null) : undefined}
    >
      {!workspace && <Note>{t("onboarding.noWorkspace")}</Note>}
      {workspace && prompt === null && (
        <Note kind="ok">{t("onboarding.trustSettled", { folder: workspace.folder })}</Note>
      )}
      {prompt && (
        <>
          <p className="mono small cut">{prompt.folder}</p>
          <p>{t("trust.body", { resources: listInWords(prompt.resources, t) })}</p>
          <TrustOptions prompt={prompt} value={choice} onValue={onChoice} />
        </>
      )}
    </StepFrame>
  );
}

/**
 * The two settings are saved at different times: the appearance at once, through
 * `useDesktopChange`, and analytics only as the step's work when Continue passes it. Skip does not
 * hand that work on.
 */
export function LookStep() {
  const t = useT();
  const report = useReport();
  const change = useDesktopChange();
  // Null until the saved value has come or the user has moved the toggle. `ready` depends on it,
  // so Continue cannot write a value that nobody has read or chosen.
  const [analytics, setAnalytics] = useState<boolean | null>(null);
  // The updater keeps what the user set before the answer came: with the toggle already at true, a
  // saved false changes nothing. A setting without a value becomes false. After a failed read the
  // state stays null, and Continue opens once the user moves the toggle.
  useEffect(() => {
    request("settings.shared", { folder: null }).then(
      ({ settings }) => setAnalytics((set) => set ?? settings.analytics.value ?? false),
      report,
    );
  }, [report]);

  const value = analytics ?? false;
  return (
    <StepFrame
      title={t("onboarding.lookTitle")}
      body={t("onboarding.lookBody")}
      ready={analytics !== null}
      work={() => request("settings.setShared", { change: { key: "analytics", value } }).then(() => null)}
    >
      <div>
        <SettingRow id="mode" label={t("appearance.mode")}>
          <Choice
            label={t("appearance.mode")}
            value={useDesktopSettings()?.appearance ?? null}
            options={(["system", "light", "dark"] as const).map((mode) => ({
              value: mode,
              label: t(`appearance.${mode}`),
            }))}
            onChange={(mode) => change({ kind: "appearance", value: mode })}
          />
        </SettingRow>
        <SettingRow id="analytics" label={t("onboarding.analytics")} help={t("onboarding.analyticsHelp")}>
          <Toggle label={t("onboarding.analytics")} checked={value} onChange={setAnalytics} />
        </SettingRow>
      </div>
    </StepFrame>
  );
}
