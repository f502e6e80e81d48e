// A browser tab: its bar, who drives it, and its page or, while it has none, the start page.
import {
  ArrowUpRight,
  ChevronLeft,
  ChevronRight,
  Hand,
  PanelBottom,
  PanelRight,
  RotateCw,
  SquareDashedMousePointer,
} from "lucide-react";
import { useEffect, useRef } from "react";
import type { BrowserControl, BrowserTabState } from "../../../shared/browser";
import type { DevtoolsDock } from "../../../shared/settings";
import { useT } from "../../i18n";
import { request } from "../../request";
import { useDesktopSettings } from "../../streams";
import { Button, IconButton, Note, Spinner, useReport } from "../../ui";
import { PaneBar } from "../PaneBar";
import type { PaneProps } from "../panes";
import { Address } from "./Address";
import { PageArea } from "./PageArea";
import { StartPage } from "./StartPage";
import "./Browser.css";

/**
 * Stands in until the desktop settings are there. A null width or height means that no size is
 * set.
 */
const DEFAULT_DOCK: DevtoolsDock = { side: "right", width: null, height: null };

/**
 * The pane keeps no state of the tab's own: buttons, notes and page are drawn from `tab`, and each
 * action is a request whose effect shows when a new `tab` comes in. The pane can take the focus by
 * script, which `useTabKeyboard` relies on.
 */
export function BrowserPane({ sessionId, snapshot, tab }: PaneProps & { tab: BrowserTabState }) {
  const t = useT();
  const report = useReport();
  const dock = useDesktopSettings()?.devtoolsDock ?? DEFAULT_DOCK;
  const { pane, page, toPage } = useTabKeyboard(tab);
  const ref = { sessionId, tabId: tab.id };
  // Returns a handler instead of sending at once, so `onClick={go("back")}` sends nothing while
  // rendering. `send` below does send when called and has to be wrapped in a function for a click.
  const go = (action: "back" | "forward" | "reload") => () => request("browser.go", { ...ref, action }).catch(report);
  // For the requests that need nothing but the session and the tab. The control note gets it as
  // `onPass`, with just the two verbs that hand over control.
  const send = (verb: "openOutside" | "inspect" | "takeOver" | "handBack") =>
    request(`browser.${verb}`, ref).catch(report);
  // A tab without an address has the start page in place of the page, and nothing to reload,
  // inspect or open outside. Back and forward follow the tab's own flags instead.
  const blank = tab.url === null;
  // The dock button offers the other side: docked right, it sends "bottom", and the other way
  // round. It sends a null size along, since a width is no measure for a height.
  const right = dock.side === "right";

  return (
    <div className="browser" ref={pane} tabIndex={-1}>
      <PaneBar className="browser-bar">
        <IconButton label={t("browser.back")} icon={<ChevronLeft />} disabled={!tab.canGoBack} onClick={go("back")} />
        <IconButton
          label={t("browser.forward")}
          icon={<ChevronRight />}
          disabled={!tab.canGoForward}
          onClick={go("forward")}
        />
        <IconButton
          label={t("browser.reload")}
          icon={tab.loading ? <Spinner /> : <RotateCw />}
          disabled={blank}
          onClick={go("reload")}
        />
        <Address
          url={tab.url}
          onEnter={(typed) => request("browser.navigate", { ...ref, address: typed }).catch(report)}
          onLeave={toPage}
        />
        <IconButton
          label={t("browser.openOutsideLabel")}
          icon={<ArrowUpRight />}
          disabled={blank}
          onClick={() => send("openOutside")}
        />
        <IconButton
          label={t("browser.inspect")}
          icon={<SquareDashedMousePointer />}
          pressed={tab.devtools}
          disabled={blank}
          onClick={() => send("inspect")}
        />
        {tab.devtools && (
          <IconButton
            label={t(right ? "browser.dockBottom" : "browser.dockRight")}
            icon={right ? <PanelBottom /> : <PanelRight />}
            onClick={() => request("browser.setDock", { side: right ? "bottom" : "right", size: null }).catch(report)}
          />
        )}
      </PaneBar>
      <ControlNote control={tab.control} onPass={send} />
      {tab.signIn && (
        <Note kind="warn">
          <b>{t("browser.signInPage")}</b>
          {t("common.gap")}
          {t("browser.signInStopped")}
        </Note>
      )}
      {blank ? (
        <StartPage sessionId={sessionId} browser={snapshot.browser} onOpen={toPage} />
      ) : (
        <PageArea page={page} sessionId={sessionId} devtools={tab.devtools} dock={dock} />
      )}
    </div>
  );
}

/** One note and one button for both states, so that the keyboard stays on the button. */
function ControlNote({ control, onPass }: { control: BrowserControl; onPass(verb: "takeOver" | "handBack"): void }) {
  const t = useT();
  // With the user in control from the start there is nothing to hand over, so there is no note.
  if (control.kind === "user") return null;
  const taken = control.kind === "taken-over";
  // The verb is both the request's name and the key of the button's label. A tab that was taken
  // over offers "handBack", one that the agent is using "takeOver".
  const verb = taken ? "handBack" : "takeOver";
  return (
    <Note
      kind={taken ? "asks" : "busy"}
      mark={taken ? <Hand className="warn" /> : undefined}
      actions={
        <Button variant={taken ? "primary" : "plain"} onClick={() => onPass(verb)}>
          {t(`browser.${verb}`)}
        </Button>
      }
    >
      {taken ? (
        <>
          <b>{t("browser.youHaveControl")}</b>
          {t("common.gap")}
          {t("browser.tolvanWaits")}
        </>
      ) : (
        // On one line: a note that grew and shrank with each step would resize the page under the agent's hands.
        <p className="cut">
          <b>{t("browser.tolvanUsing")}</b>
          {control.activity && ` · ${control.activity}`}
        </p>
      )}
    </Note>
  );
}

/** `toPage` gives the page the keyboard. Until there is a page, the pane holds it. */
function useTabKeyboard({ url }: BrowserTabState) {
  // Holds the focus for a page that is still to come, so that the effect below can tell that the
  // keyboard was meant for it.
  const pane = useRef<HTMLDivElement>(null);
  // Empty while the start page is shown, because `PageArea` is not drawn then.
  const page = useRef<HTMLDivElement>(null);
  const blank = url === null;
  // Enter in a blank tab's address field calls `toPage`, which finds no page and focuses the pane.
  // When the address arrives, `blank` turns false and the focus moves on to the page. If the user
  // has gone elsewhere meanwhile, the pane is no longer the active element and the focus stays
  // put. Later navigations leave `blank` at false, so they do not move it.
  useEffect(() => {
    if (!blank && document.activeElement === pane.current) page.current?.focus();
  }, [blank]);
  // The refs are read when `toPage` is called, not when it is made, so it finds whichever of the
  // two is there at that moment.
  return { pane, page, toPage: () => (page.current ?? pane.current)?.focus() };
}
