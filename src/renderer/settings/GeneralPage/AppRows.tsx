/*
 * Draws the rows for the app itself, which belong to the user and not to a project. Values come in
 * through `desktop`, apart from the default folder, which is read from the workspaces stream. Most
 * changes go back through `setDesktop`; login and the two folders have requests of their own,
 * whose failures go to `fail`. Both folder rows share one picker, and the data folder adds a wait:
 * a picked folder is first `pending`, and the notes under the row tell of it.
 */
import { useState } from "react";
import type { DataFolder } from "../../../shared/settings";
import { useT } from "../../i18n";
import { request } from "../../request";
import { useWorkspaces } from "../../streams";
import { TrayPreview } from "../../support/TrayPreview";
import { Button, Checkbox, Note } from "../../ui";
import { Choice, SettingRow, SettingsSection, Toggle } from "../controls";
import type { Rows } from "./rows";

/**
 * Read once, when the module loads, so `window.tolvan` must be in place before this module is
 * imported.
 */
const { platform } = window.tolvan;

export function AppRows({ desktop, setDesktop, fail }: Rows) {
  const t = useT();
  const { startAtLogin, dataFolder } = desktop;
  // `startAtLogin` has three states: true, false, and null where it cannot be set. Null gives
  // another help text and a toggle that is off and has no handler.
  const installed = startAtLogin !== null;
  // The settings tell only of a folder that is named, and the way back names none.
  const [returns, setReturns] = useState(false);
  // Undefined until the stream delivers, or when no workspace is marked as default; the picker
  // then shows no path but still works.
  const defaultFolder = useWorkspaces()?.workspaces.find(({ isDefault }) => isDefault)?.folder;
  // The two data folder notes exclude each other, and a pending folder wins. With `folder` "/data"
  // and `pending` null, the warning appears only after the way back was taken, as those same
  // values also describe a folder simply in use.
  return (
    <SettingsSection title={t("general.app")}>
      <SettingRow id="language" label={t("general.language")} help={t("general.languageHelp")}>
        <Choice
          label={t("general.language")}
          value={desktop.languageSetting}
          options={[
            { value: "system", label: t("general.languageSystem") },
            { value: "zh-CN", label: t("general.languageZh") },
            { value: "en", label: t("general.languageEn") },
          ]}
          onChange={(value) => setDesktop({ kind: "language", value })}
        />
      </SettingRow>
      {platform !== "win32" && (
        <SettingRow id="close" label={t("general.close")} help={t("general.closeHelp")}>
          <Choice
            label={t("general.close")}
            value={desktop.closeLastWindow}
            options={[
              { value: "tray", label: t("general.closeTray") },
              { value: "quit", label: t("general.closeQuit") },
            ]}
            onChange={(value) => setDesktop({ kind: "closeLastWindow", value })}
          />
        </SettingRow>
      )}
      <SettingRow
        id="login"
        label={t("general.login")}
        help={t(installed ? "general.loginHelp" : "general.loginUnavailable")}
        readOnly={!installed}
      >
        <Toggle
          label={t("general.login")}
          checked={startAtLogin === true}
          onChange={installed ? (open) => request("app.setStartAtLogin", { open }).catch(fail) : undefined}
        />
      </SettingRow>
      <SettingRow id="notifications" label={t("general.notifications")} help={t("general.notificationsHelp")}>
        <Toggle
          label={t("general.notifications")}
          checked={desktop.notifications}
          onChange={(value) => setDesktop({ kind: "notifications", value })}
        />
      </SettingRow>
      <SettingRow id="default-folder" label={t("general.defaultFolder")} help={t("general.defaultFolderHelp")}>
        <FolderChoice
          label={t("general.defaultFolder")}
          shown={defaultFolder}
          tip={defaultFolder}
          onPick={(folder) => request("workspace.setDefaultFolder", { folder })}
          fail={fail}
        />
      </SettingRow>
      <DataFolderRow dataFolder={dataFolder} onDefault={() => setReturns(true)} fail={fail} />
      {dataFolder.pending !== null && <Note>{t("general.dataFolderPending", { folder: dataFolder.pending })}</Note>}
      {returns && dataFolder.pending === null && dataFolder.folder !== null && (
        <Note kind="warn">{t("general.dataFolderReturns", { folder: dataFolder.folder })}</Note>
      )}
      {platform === "linux" && <TrayPreview />}
    </SettingsSection>
  );
}

/**
 * Three places are in play: `agent` is what shows when no folder is named, `folder` is the named
 * one in force, and `pending` the one waiting to take over.
 */
function DataFolderRow({
  dataFolder: { agent, folder, pending },
  onDefault,
  fail,
}: {
  dataFolder: DataFolder;
  onDefault: () => void;
  fail: Rows["fail"];
}) {
  const t = useT();
  // Sent along with the next pick, so it has to be set before the folder is chosen. While a move
  // is pending the box is hidden, but its last value still counts.
  const [copy, setCopy] = useState(true);
  // The path shown prefers `pending`, while the tip keeps to what is in force. With `agent` "/a",
  // `folder` null and `pending` "/b", the row shows "/b" and the tip "/a". `onDefault` runs only
  // if the request succeeds, so a failure raises no note about a return.
  return (
    <SettingRow id="data-folder" label={t("general.dataFolder")} help={t("general.dataFolderHelp")} top>
      <div className="general-page-stack">
        <FolderChoice
          label={t("general.dataFolder")}
          shown={pending ?? folder ?? agent}
          tip={folder ?? agent}
          onPick={(picked) => request("settings.setDataFolder", { folder: picked, copy })}
          fail={fail}
        />
        {pending === null && (
          <Checkbox
            className="general-page-copy"
            label={t("general.dataFolderCopy")}
            checked={copy}
            onValue={setCopy}
          />
        )}
        {/* Also while the first move only waits: nothing else takes it back. */}
        {(folder ?? pending) !== null && (
          <Button
            onClick={() => request("settings.setDataFolder", { folder: null, copy: false }).then(onDefault, fail)}
          >
            {t("general.dataFolderDefault")}
          </Button>
        )}
      </div>
    </SettingRow>
  );
}

interface FolderChoiceProps {
  /** Of the row, for the button's name. */
  readonly label: string;
  readonly shown: string | undefined;
  readonly tip: string | undefined;
  /**
   * Must return the promise of its request, because the picker waits on it and passes a rejection
   * to `fail`.
   */
  readonly onPick: (folder: string) => Promise<unknown>;
  readonly fail: Rows["fail"];
}

function FolderChoice({ label, shown, tip, onPick, fail }: FolderChoiceProps) {
  const t = useT();

  // Null means that no folder was chosen, and then nothing is sent. Failures of the dialog and of
  // `onPick` both reject here, so the one `catch` on the button covers them.
  async function pick(): Promise<void> {
    const folder = await request("workspace.pickFolder", {});
    if (folder !== null) await onPick(folder);
  }

  return (
    <div className="general-page-folder">
      <span className="mono small dim cut path" data-tip={tip}>
        <bdi>{shown}</bdi>
      </span>
      <Button aria-label={`${t("general.changeFolder")} ${label}`} onClick={() => pick().catch(fail)}>
        {t("general.changeFolder")}
      </Button>
    </div>
  );
}
