// The record of the settings stream: what is stored, with a default for everything that is not.
import type { DesktopSettings } from "../../shared/settings";
import type { DesktopState } from "./store";

/**
 * What `desktopSettings` does not take from the stored state, so its caller supplies it.
 * `language` is among them, while the stored choice goes out as `languageSetting`.
 */
type Unstored = Pick<DesktopSettings, "dataFolder" | "startAtLogin" | "language" | "density" | "mermaid">;

/** The seconds that the agent's questions wait, or "off". */
export function questionTimeout(settings: DesktopState["settings"]): DesktopSettings["questionTimeout"] {
  // Only a missing value becomes "60"; a stored "off" passes through.
  return settings.questionTimeout ?? "60";
}

/**
 * The defaults go in by `??`, so a stored false survives: `autoUpdate` false stays false, and only
 * null or undefined gives true. Without a stored panel the sizes are null and the dock's side is
 * "right".
 */
export function desktopSettings({ settings, panel }: DesktopState, unstored: Unstored): DesktopSettings {
  return {
    ...unstored,
    autoUpdate: settings.autoUpdate ?? true,
    transcriptDetail: settings.transcriptDetail ?? "normal",
    panelWidth: panel?.widths["panel"] ?? null,
    devtoolsDock: {
      side: panel?.devtools?.side ?? "right",
      width: panel?.devtools?.width ?? null,
      height: panel?.devtools?.height ?? null,
    },
    languageSetting: settings.language,
    notifications: settings.notifications ?? true,
    closeLastWindow: settings.closeLastWindow ?? "tray",
    appearance: settings.appearance ?? "system",
    accent: settings.accent ?? "violet",
    uiFont: settings.uiFont ?? "inter",
    codeFont: settings.codeFont ?? "jetbrains",
    sendWhileRunning: settings.sendWhileRunning ?? "steer",
    enterKey: settings.enterKey ?? "enter",
    questionTimeout: questionTimeout(settings),
    editor: settings.editor ?? "",
  };
}
