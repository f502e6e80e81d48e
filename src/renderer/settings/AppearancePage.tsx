// How the app looks. Every window applies the values itself, from the settings stream.

import { errorMessage } from "@tolvan-ai/base/portable";
import { useState } from "react";
import { ACCENTS, APPEARANCES, CODE_FONTS, UI_FONTS } from "../../shared/settings";
import type { DesktopChange, DesktopSettings } from "../../shared/settings-schemas";
import { inAgentFolder } from "../agent-folder";
import { useT } from "../i18n";
import { request } from "../request";
import { useDesktopSettings } from "../streams";
import { Select } from "../ui";
import type { SettingsPageProps } from "./controls";
import { Choice, FootNote, Page, SettingRow, SettingsSection, useFieldFocus } from "./controls";
import "./AppearancePage.css";

/**
 * Taken from the settings type, so the swatches and the stored value cannot drift apart.
 */
type Accent = DesktopSettings["accent"];

// Samples of looks that are not in force, which is why no token can give them.
const ACCENT_COLORS = { violet: "#7C3AED", cyan: "#0E7490", pink: "#BE185D", blue: "#2563EB" };
/**
 * `ThemeCard` uses the colours as React keys, so no colour may stand twice in one of these lists.
 */
const DARK_COLORS = ["#0E0F13", "#A78BFA", "#4ADE80"];
const LIGHT_COLORS = ["#FFFFFF", "#7C3AED", "#15803D"];

/**
 * A table, because `system` is worded by `appearance.systemUi` and not by a key of its own name,
 * as the code fonts are. `as const` keeps the keys literal, so `t` gets a known key and not just
 * some string.
 */
const UI_FONT_KEYS = { inter: "appearance.inter", system: "appearance.systemUi" } as const;

/**
 * Keeps no copy of the settings: the rows read `desktop` from the stream, and a change goes out as
 * a request. The only state held here is the text of the last failure.
 */
export function AppearancePage({ field }: SettingsPageProps) {
  const t = useT();
  const desktop = useDesktopSettings();
  const [error, setError] = useState<string | null>(null);
  // The rows exist only once the settings have come, so the focus on `field` has to wait for that.
  useFieldFocus(field, desktop !== null);

  // Turns the outcome of a request into the page's error: success gives null, failure gives its
  // text, and both reach `setError`. A change that works therefore clears the message an earlier
  // one left. With two requests under way, the one that settles last decides what is shown.
  function follow(sent: Promise<unknown>): void {
    void sent.then(() => null, errorMessage).then(setError);
  }
  // For settings of the desktop app itself. Density does not go through here, because it is
  // written as a shared setting.
  const set = (change: DesktopChange) => follow(request("settings.setDesktop", { change }));

  // Read as a word from `desktop.density` but written as the number `outputPad` in the shared
  // settings: "compact" sends 0 and "comfortable" sends 1. The row and this function must keep to
  // the same pair of words, since anything but "compact" becomes 1.
  function setDensity(density: DesktopSettings["density"]): void {
    follow(request("settings.setShared", { change: { key: "outputPad", value: density === "compact" ? 0 : 1 } }));
  }

  // While `desktop` is null the page is drawn with its title and no rows, so no control can show a
  // made-up value or send a change before the real one is known.
  return (
    <Page title={t("settings.appearance")} error={error}>
      {desktop && (
        <>
          <SettingRow id="mode" label={t("appearance.mode")} help={t("appearance.modeHelp")}>
            <Choice
              label={t("appearance.mode")}
              value={desktop.appearance}
              options={APPEARANCES.map((value) => ({ value, label: t(`appearance.${value}`) }))}
              onChange={(value) => set({ kind: "appearance", value })}
            />
          </SettingRow>
          <SettingRow id="theme" label={t("appearance.theme")} help={t("appearance.themeHelp")} top>
            <ThemeCard name={t("appearance.tolvanDark")} use={t("appearance.forDark")} colors={DARK_COLORS} />
            <ThemeCard name={t("appearance.tolvanLight")} use={t("appearance.forLight")} colors={LIGHT_COLORS} />
          </SettingRow>
          <SettingRow id="accent" label={t("appearance.accent")}>
            <Swatches current={desktop.accent} onChange={(value) => set({ kind: "accent", value })} />
          </SettingRow>
          <SettingRow id="ui-font" label={t("appearance.uiFont")}>
            <Select
              aria-label={t("appearance.uiFont")}
              value={desktop.uiFont}
              options={UI_FONTS.map((value) => ({ value, label: t(UI_FONT_KEYS[value]) }))}
              onValue={(value) => set({ kind: "uiFont", value })}
            />
          </SettingRow>
          <SettingRow id="code-font" label={t("appearance.codeFont")} help={t("appearance.fontNote")}>
            <Select
              aria-label={t("appearance.codeFont")}
              value={desktop.codeFont}
              options={CODE_FONTS.map((value) => ({ value, label: t(`appearance.${value}`) }))}
              onValue={(value) => set({ kind: "codeFont", value })}
            />
          </SettingRow>
          <SettingRow id="density" label={t("appearance.density")} help={t("appearance.densityHelp")}>
            <Choice
              label={t("appearance.density")}
              value={desktop.density}
              options={[
                { value: "compact", label: t("appearance.compact") },
                { value: "comfortable", label: t("appearance.comfortable") },
              ]}
              onChange={setDensity}
            />
          </SettingRow>
          <SettingsSection title={t("appearance.files")}>
            <SettingRow
              id="theme-files"
              label={t("appearance.folders")}
              help={
                <span className="mono">
                  {t("appearance.foldersHelp", { folder: inAgentFolder(desktop, "themes") })}
                </span>
              }
              readOnly
            />
            <FootNote>{t("appearance.filesNote")}</FootNote>
          </SettingsSection>
        </>
      )}
    </Page>
  );
}

/**
 * Only a picture of a theme: it takes no handler, so a click on it chooses nothing. The name and
 * the use arrive already translated.
 */
function ThemeCard({ name, use, colors }: { name: string; use: string; colors: readonly string[] }) {
  return (
    <div className="appearance-page-theme">
      {colors.map((color) => (
        <i key={color} style={{ background: color }} />
      ))}
      <b>{name}</b>
      <span className="fig">{use}</span>
    </div>
  );
}

/**
 * Buttons that act as one choice: `aria-pressed` is true for the accent equal to `current`, and a
 * click reports the accent without changing anything here. The colour alone would tell a screen
 * reader nothing, hence the worded label; the tip gives the same name to the eye. An accent added
 * to `ACCENTS` needs a sample colour and an `appearance.` string too.
 */
function Swatches({ current, onChange }: { current: Accent; onChange: (accent: Accent) => void }) {
  const t = useT();
  return (
    <fieldset className="appearance-page-swatches" aria-label={t("appearance.accent")}>
      {ACCENTS.map((accent) => (
        <button
          key={accent}
          type="button"
          style={{ background: ACCENT_COLORS[accent] }}
          aria-label={t("appearance.accentLabel", { name: t(`appearance.${accent}`) })}
          aria-pressed={accent === current}
          data-tip={t(`appearance.${accent}`)}
          onClick={() => onChange(accent)}
        />
      ))}
    </fieldset>
  );
}
