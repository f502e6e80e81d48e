// The frame of a session's side panel. It changes nothing itself: every action is a request, and the snapshot answers.
import { AppWindow, Maximize2, Minimize2, Plus } from "lucide-react";
import { type KeyboardEvent, useEffect, useEffectEvent, useState, useSyncExternalStore } from "react";
import { flushSync } from "react-dom";
import { activeTab, type PanelTab } from "../../shared/panes";
import { focusConversation } from "../decision/DecisionArea";
import { useT } from "../i18n";
import { isChord } from "../keys";
import { lazyView } from "../lazy-view";
import { request } from "../request";
import { useDesktopSettings } from "../streams";
import { Boundary, Empty, IconButton, Menu, type MenuEntry, type PopoverAnchor, useAnchor, useReport } from "../ui";
import { CENTER_MIN_WIDTH, MIN_PANEL_WIDTH } from "./panel-width";
import { MENU_PANES, openPane, PANE_INFO, type PanelCover, type PaneProps, paneChord } from "./panes";
import { ResizeEdge } from "./ResizeEdge";
import { TabStrip } from "./TabStrip";
import { tabLook } from "./tab-look";
import "./Panel.css";

/**
 * Modules of the panes are reached by dynamic import, so this module does not pull them in
 * statically. Each callback picks the component out by name.
 */
const TerminalPane = lazyView(async () => (await import("./Terminal")).TerminalPane);
const DesignPane = lazyView(async () => (await import("./Design")).DesignPane);
const BrowserPane = lazyView(async () => (await import("./Browser")).BrowserPane);
const FilePane = lazyView(async () => (await import("./FilePane")).FilePane);
/** Those of which a panel has one at most. */
const SINGLE_PANES = {
  files: lazyView(async () => (await import("./Files")).FilesPane),
  changes: lazyView(async () => (await import("./Changes")).ChangesPane),
  "side-task": lazyView(async () => (await import("./SideTask")).SideTaskPane),
};

/** Loads those ahead in which somebody who opens them writes at once. */
export async function prepareToWrite(): Promise<void> {
  // One after another: a pane that fails to load ends the loop, and the rejection goes to the
  // caller.
  for (const pane of [TerminalPane, SINGLE_PANES["side-task"], SINGLE_PANES.files]) await pane.prepare();
}

interface PanelProps extends PaneProps {
  /** Null in a panel window. Docked, the panel is the last child of a flex row. */
  readonly cover: PanelCover | null;
}

/**
 * Draws the strip over the body of the active tab, or a note when there is none. The body's
 * Boundary is keyed by path for a file and by kind for the rest: going from one file to another
 * mounts the body anew, while going from one terminal to another keeps it.
 */
export function Panel({ cover, ...pane }: PanelProps) {
  const t = useT();
  const report = useReport();
  const { sessionId, snapshot } = pane;
  const { width, setDragged, store } = usePanelWidth();
  const menu = useAnchor();
  const tab = activeTab(snapshot.panel);
  // True in a panel window, where there is no cover, when maximized, and when cover.side is set.
  // The panel then gets no inline width and no resize edge. Otherwise it has the dragged or stored
  // width, or half the row while neither is known, and always leaves CENTER_MIN_WIDTH to its
  // neighbours.
  const fills = !cover || cover.on || cover.side;
  useSeenMark(pane);

  /** The chord that leads to a pane leads back from it: to the programs of a terminal every other key may mean something. */
  function leave(event: KeyboardEvent): void {
    // Falsy without a tab, for a file, and for a kind that has no chord; the key then goes on
    // untouched.
    const chord = tab && tab.kind !== "file" && PANE_INFO[tab.kind].chord;
    if (!cover || !chord || !isChord(event.nativeEvent, chord)) return;
    event.preventDefault();
    event.stopPropagation();
    // A maximized panel has to give way before the conversation takes the focus. Without
    // flushSync, React could draw the change only after the next line has run.
    if (cover.on) flushSync(() => cover.set(false));
    focusConversation(sessionId);
  }

  return (
    <aside
      className="panel"
      aria-label={t("panel.label")}
      data-fills={fills || undefined}
      data-beside={cover?.side || undefined}
      style={
        fills
          ? undefined
          : { width: width ?? "50%", minWidth: MIN_PANEL_WIDTH, maxWidth: `calc(100% - ${CENTER_MIN_WIDTH}px)` }
      }
    >
      {!fills && <ResizeEdge width={width} onDrag={setDragged} onDone={store} />}
      <div className="panel-strip">
        <TabStrip
          sessionId={sessionId}
          panel={snapshot.panel}
          terminals={snapshot.terminals}
          browser={snapshot.browser}
        />
        <IconButton
          label={t("panel.add")}
          icon={<Plus />}
          aria-haspopup="menu"
          aria-expanded={menu.anchor !== null}
          onClick={menu.open}
        />
        <span className="gap" />
        {cover && (
          <>
            <IconButton
              label={t(cover.on ? "panel.restore" : "panel.maximize")}
              icon={cover.on ? <Minimize2 /> : <Maximize2 />}
              pressed={cover.on}
              onClick={() => cover.set(!cover.on)}
            />
            <IconButton
              label={t("panel.popOut")}
              icon={<AppWindow />}
              disabled={!tab}
              onClick={() => request("panel.popOut", { sessionId }).catch(report)}
            />
          </>
        )}
      </div>
      {tab ? (
        <div
          className="panel-body"
          role="tabpanel"
          tabIndex={-1}
          aria-label={t(tabLook(tab, snapshot, t)?.body ?? "panel.label")}
          onKeyDown={leave}
        >
          <Boundary key={tab.kind === "file" ? `file:${tab.path}` : tab.kind}>
            <TabBody tab={tab} cover={cover} {...pane} />
          </Boundary>
        </div>
      ) : (
        <Empty className="panel-empty">{t("panel.empty")}</Empty>
      )}
      {menu.anchor && <TabMenu sessionId={sessionId} anchor={menu.anchor} onClose={menu.close} />}
    </aside>
  );
}

/**
 * Picks the pane for the tab's kind. Browser, terminal and file tabs carry only an id or a path,
 * which is looked up in the snapshot; when the snapshot has no match, nothing is drawn.
 */
function TabBody({ tab, cover, ...pane }: PanelProps & { readonly tab: PanelTab }) {
  if (tab.kind === "design") return <DesignPane key={pane.sessionId} {...pane} cover={cover} />;
  if (tab.kind === "browser") {
    const page = pane.snapshot.browser.tabs.find(({ id }) => id === tab.id);
    // Keyed by session and page, so that no state of one page's pane carries over to another.
    return page && <BrowserPane key={`${pane.sessionId} ${page.id}`} {...pane} tab={page} />;
  }
  if (tab.kind === "terminal") {
    const terminal = pane.snapshot.terminals.tabs.find(({ id }) => id === tab.id);
    // Without a key here, a switch between two terminals may reach the same component as a new tab
    // prop. A maximized panel still counts as docked, since cover is null only in a panel window.
    return terminal && <TerminalPane {...pane} tab={terminal} docked={cover !== null} />;
  }
  if (tab.kind === "file") {
    const target = pane.snapshot.files.open.find(({ path }) => path === tab.path);
    return target && <FilePane {...pane} target={target} />;
  }
  // The branches above have returned for the other kinds, so the type of tab.kind is narrowed to
  // the keys of SINGLE_PANES. A new kind of tab needs a branch above or an entry there.
  const Pane = SINGLE_PANES[tab.kind];
  return <Pane {...pane} />;
}

interface TabMenuProps {
  readonly sessionId: string;
  readonly anchor: PopoverAnchor;
  readonly onClose: () => void;
}

function TabMenu({ sessionId, anchor, onClose }: TabMenuProps) {
  const t = useT();
  const report = useReport();
  const entries = MENU_PANES.map((pane): MenuEntry => {
    // Renamed with a capital, because JSX takes a lowercase name for an HTML element.
    const { label, icon: Icon } = PANE_INFO[pane];

    return {
      kind: "item",
      label: t(label),
      icon: <Icon />,
      hint: paneChord(pane),
      onSelect: () => openPane(sessionId, pane).catch(report),
    };
  });
  return <Menu anchor={anchor} label={t("panel.add")} entries={entries} onClose={onClose} />;
}

/** A width that is being dragged shows at once, and gives way to the stored one when that has arrived. */
function usePanelWidth() {
  const report = useReport();
  // Null until the settings have arrived, and also when they hold no width.
  const stored = useDesktopSettings()?.panelWidth ?? null;
  const [dragged, setDragged] = useState<number | null>(null);
  // Shows the width, sends it, then lets go of it. If two arrow steps store 416 and then 432, the
  // end of the first request finds 432 shown and leaves it; the end of the second clears it. A
  // failed request is reported and clears it too, so the panel falls back to the stored width.
  async function store(width: number): Promise<void> {
    setDragged(width);
    await request("panel.setWidth", { width }).catch(report);
    // A held arrow key may have moved on since.
    setDragged((shown) => (shown === width ? null : shown));
  }
  return { width: dragged ?? stored, setDragged, store };
}

/** The active tab loses its dot once the user can have looked at it. */
function useSeenMark({ sessionId, snapshot: { panel } }: PaneProps): void {
  const report = useReport();
  const focused = useWindowFocused();
  // The key of the active tab while the window has the focus and the tab is unseen, else null.
  // Being a string, it stays equal across new snapshots, so the effect below does not send the
  // same request for each of them.
  const due = focused && panel.active !== null && panel.unseen.includes(panel.active) ? panel.active : null;
  // An effect event reads the newest panel without making it a dependency of the effect.
  const markSeen = useEffectEvent((id: string) => {
    const tab = activeTab(panel);
    if (tab) request("panel.seen", { sessionId: id, tab }).catch(report);
  });
  // Once the snapshot no longer lists the tab as unseen, due turns null; if the tab is marked
  // again later, the effect runs again.
  useEffect(() => {
    if (due !== null) markSeen(sessionId);
  }, [due, sessionId]);
}

/**
 * One signal removes both listeners. The function stands outside the hook so that it stays the
 * same between renders; a new one each time would make React subscribe anew.
 */
function subscribeToFocus(listener: () => void): () => void {
  const listening = new AbortController();
  for (const type of ["focus", "blur"]) window.addEventListener(type, listener, { signal: listening.signal });
  return () => listening.abort();
}

function useWindowFocused(): boolean {
  return useSyncExternalStore(subscribeToFocus, () => document.hasFocus());
}
