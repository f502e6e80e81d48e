// The root of every window: the app's facts, the appearance, the language, and the frame of the window's kind.
import { useLayoutEffect, useState } from "react";
import type { DesktopSettings } from "../shared/settings-schemas";
import type { AppInfo, WindowState } from "../shared/window";
import { LanguageProvider } from "./i18n";
import { PanelWindow, Shell, type WindowRoute } from "./shell";
import { useDesktopSettings, useStreamUpdates } from "./streams";
import { Boundary, Tooltips } from "./ui";

export function App({ route, started }: { route: WindowRoute; started: AppInfo }) {
  const settings = useDesktopSettings();
  const windowState = useWindowState();
  // While the settings are null, the language the app started with stands in. Once they are there
  // theirs wins, so a start in "en" with settings in "de" gives "de" to the views and the document
  // alike.
  const info = { ...started, language: settings?.language ?? started.language };
  useAppearance(settings, info.language);
  return (
    <LanguageProvider language={info.language}>
      <Boundary>
        {route.kind === "panel" ? (
          <PanelWindow info={info} windowState={windowState} sessionId={route.sessionId} />
        ) : (
          <Shell
            info={info}
            windowState={windowState}
            sessionOnly={route.kind === "main" ? null : route.sessionId}
            start={route.kind === "main" ? route.start : null}
          />
        )}
      </Boundary>
      <Tooltips />
    </LanguageProvider>
  );
}

function useWindowState(): WindowState {
  const [state, setState] = useState<WindowState>({ focused: true, fullscreen: false });
  // A snapshot and an event both carry the whole window state, so either one replaces what is held
  // and nothing is merged.
  useStreamUpdates<WindowState, WindowState>("window", null, (update) =>
    setState(update.kind === "snapshot" ? update.snapshot : update.event),
  );
  return state;
}

/** On the document's own element, because what floats is drawn outside the frame. */
function useAppearance(settings: DesktopSettings | null, language: string): void {
  // A layout effect runs before the browser paints, so a change of accent or density does not show
  // a frame in the old look first.
  useLayoutEffect(() => {
    const root = document.documentElement;
    root.lang = language;
    // The language is set even without settings. The rest has to wait, as there is nothing to read
    // it from.
    if (!settings) return;
    const { accent, uiFont, codeFont, density } = settings;
    // The dataset writes uiFont as data-ui-font and codeFont as data-code-font, which is how a
    // style selector has to spell them.
    Object.assign(root.dataset, { accent, uiFont, codeFont, density });
  }, [settings, language]);
}
