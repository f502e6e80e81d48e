/*
 * Draws the panel's tabs in a strip that scrolls sideways, each with a button to close it. Tabs,
 * selection and unseen marks come in as props; clicks send requests, and the strip changes when
 * new props arrive. Its own state is small: the tab that has the keyboard focus, the click that
 * last chose a tab, and on each tab whether the closing question is open.
 */
import { X } from "lucide-react";
import {
  type ComponentProps,
  type FocusEvent,
  type MouseEvent,
  memo,
  useEffect,
  useRef,
  useState,
  type WheelEvent,
} from "react";
import type { BrowserState } from "../../shared/browser";
import { type PanelState, type PanelTab, tabKey } from "../../shared/panes";
import type { TerminalsState } from "../../shared/terminals";
import { UnsavedMark } from "../files/UnsavedMark";
import { ChangesCount } from "../git/ChangesCount";
import { useT } from "../i18n";
import { focusPane, requestPane } from "../pane-keyboard";
import { request } from "../request";
import { Button, classes, Dialog, Dot, TabList, useReport } from "../ui";
import { tabLook } from "./tab-look";

/** In pixels; between two clicks a hand is not quite still. */
const TREMOR = 5;

interface TabStripProps {
  readonly sessionId: string;
  readonly panel: PanelState;
  readonly terminals: TerminalsState;
  readonly browser: BrowserState;
}

/** Takes only its own parts of the snapshot, so that a streaming reply does not draw it again. */
export const TabStrip = memo(function TabStrip(props: TabStripProps) {
  const t = useT();
  const strip = useRef<HTMLDivElement>(null);
  const { active, tabs, unseen } = props.panel;
  const clickGuard = useClickGuard();
  const [visited, setVisited] = useState<string | null>(null);
  // The one tab that the Tab key stops at: the one last focused, as long as it exists, else the
  // active one. Closing the focused tab therefore does not leave the strip out of reach.
  const stop = tabs.some((tab) => tabKey(tab) === visited) ? visited : active;
  // Keeps the selected tab in sight when the strip or the tab changes size, and at once on
  // starting, since an observer first reports what it is given. The counts are dependencies
  // because more tabs or dots can push the selected one out of view without resizing it.
  useEffect(() => {
    const selected = strip.current?.querySelector("[data-selected]");
    if (active === null || tabs.length === 0 || !strip.current || !selected) return;
    const sizes = new ResizeObserver(() => reveal(selected));
    sizes.observe(strip.current);
    sizes.observe(selected);
    return () => sizes.disconnect();
  }, [active, tabs.length, unseen.length]);

  // React's blur event bubbles, so this also hears moves within the strip, which change nothing.
  // When the focus goes elsewhere, the active tab becomes the stop again.
  function leave({ currentTarget, relatedTarget }: FocusEvent): void {
    if (!currentTarget.contains(relatedTarget)) setVisited(null);
  }

  return (
    <TabList
      ref={strip}
      className="panel-tabs"
      label={t("panel.tabs")}
      tabIds={tabs.map(idOf)}
      onWheel={scrollSideways}
      onFocus={({ target }) => target.matches(":focus-visible") && reveal(target)}
      onBlur={leave}
      {...clickGuard}
    >
      {tabs.map((tab) => (
        <Tab
          key={tabKey(tab)}
          tab={tab}
          focus={{ tabIndex: tabKey(tab) === stop ? 0 : -1, onFocus: () => setVisited(tabKey(tab)) }}
          {...props}
        />
      ))}
    </TabList>
  );
});

/**
 * The tab that the pointer chooses scrolls into sight, which may bring another tab or a × under the pointer. The second
 * half of a double click chooses no other tab, and a × closes nothing before the pointer has moved.
 */
function useClickGuard() {
  // The click that last chose a tab, until the pointer has moved away from it; null means that the
  // guard is off.
  const chosenAt = useRef<MouseEvent>(null);

  // In the capture phase, so that stopping the event keeps it from the handlers of the tab and the
  // ×. After a first click on a tab, the second of a double click is stopped, and so is a click on
  // a × at the same spot. A separate single click on another tab passes and takes the first one's
  // place.
  function onClickCapture(event: MouseEvent): void {
    // A click made with Enter or Space has a detail of 0 and no pointer that could have stayed in
    // place.
    const byKeyboard = event.detail === 0;
    if (byKeyboard) return;
    follow(event); // a finger moves unseen
    const onTab = event.target instanceof Element && event.target.closest('[role="tab"]') !== null;
    if (chosenAt.current && (event.detail > 1 || !onTab)) {
      event.stopPropagation();
      focusPane();
    } else if (onTab) chosenAt.current = event;
  }

  function follow({ clientX, clientY }: MouseEvent): void {
    const from = chosenAt.current;
    // A shift of 3 by 4 pixels is a distance of exactly 5 and keeps the guard; 4 by 4, about 5.7,
    // lifts it.
    if (from && Math.hypot(clientX - from.clientX, clientY - from.clientY) > TREMOR) chosenAt.current = null;
  }

  return { onClickCapture, onPointerMove: follow, onPointerLeave: follow };
}

function idOf(tab: PanelTab): string {
  // Encoded because a key may contain spaces, as a file's path can, and an id must not. TabList
  // and the tab buttons both take their ids from here and have to agree.
  return `tab-${encodeURIComponent(tabKey(tab))}`;
}

/** Clear of a tab that waits at an end; the browser's own scrolling to the focus may stop under it. */
function reveal(element: Element): void {
  element.scrollIntoView({ block: "nearest", inline: "nearest" });
}

function scrollSideways(event: WheelEvent): void {
  // Only for a purely vertical wheel; a gesture with a sideways part is left to the browser.
  if (event.deltaX === 0) event.currentTarget.scrollLeft += event.deltaY;
}

interface TabProps extends TabStripProps {
  readonly tab: PanelTab;
  /** For the tab and its close button: of all in the strip, the Tab key stops only at one tab's. */
  readonly focus: Pick<ComponentProps<"button">, "tabIndex" | "onFocus">;
}

function Tab({ tab, focus, sessionId, panel, terminals, browser }: TabProps) {
  const t = useT();
  const report = useReport();
  const [asks, setAsks] = useState(false);
  // A ref, not state: it changes at once, so a second click finds it set even before the next
  // render.
  const closing = useRef(false);
  const look = tabLook(tab, { terminals, browser }, t);
  // Comes after the hooks, which must run in the same order on every render.
  if (!look) return null;
  const selected = tabKey(tab) === panel.active;
  const unseen = panel.unseen.includes(tabKey(tab));
  // A dot from the tab's own look wins over the one for an unseen tab.
  const dot = look.dot ?? (unseen ? "panel.openedByTolvan" : null);

  async function close(): Promise<void> {
    await requestPane("panel.close", { sessionId, tab });
  }

  /** Once for a double click. */
  async function askAndClose(): Promise<void> {
    if (closing.current) return;
    closing.current = true;
    try {
      // Only terminals are asked about; other tabs close directly. If the request fails, nothing
      // is closed and the error goes to the caller, which reports it.
      const runs = tab.kind === "terminal" && (await request("terminal.runsProgram", { sessionId, tabId: tab.id }));
      if (runs) setAsks(true);
      else await close();
    } finally {
      closing.current = false;
    }
  }

  return (
    <div className="panel-tab" data-selected={selected || undefined} data-unseen={unseen || undefined}>
      <button
        type="button"
        id={idOf(tab)}
        role="tab"
        {...focus}
        className={classes(look.faint && "faint")}
        aria-selected={selected}
        aria-label={look.name}
        data-tip={look.hint}
        onClick={() => requestPane("panel.select", { sessionId, tab }).catch(report)}
      >
        <look.icon />
        <span className="cut">{look.title}</span>
        {tab.kind === "changes" && <ChangesCount sessionId={sessionId} />}
        {tab.kind === "file" && <UnsavedMark sessionId={sessionId} path={tab.path} />}
        {dot && <Dot tone={dot === "browser.tolvanUsing" ? "accent" : "info"} label={t(dot)} />}
      </button>
      <button
        type="button"
        className="panel-tab-close"
        {...focus}
        aria-label={look.close}
        onClick={() => askAndClose().catch(report)}
      >
        <X size={12} />
      </button>
      {asks && (
        <CloseQuestion
          name={look.title}
          onKeep={() => {
            setAsks(false);
            // The closing dialog first gives the focus back to the ×.
            queueMicrotask(focusPane);
          }}
          onClose={() => {
            setAsks(false);
            // Needs its own catch, since askAndClose has long returned when the user answers.
            close().catch(report);
          }}
        />
      )}
    </div>
  );
}

interface CloseQuestionProps {
  readonly name: string;
  readonly onKeep: () => void;
  readonly onClose: () => void;
}

/**
 * Dismissing the dialog counts as keeping the terminal, since both lead to onKeep.
 */
function CloseQuestion({ name, onKeep, onClose }: CloseQuestionProps) {
  const t = useT();
  const footer = (
    <>
      <Button data-autofocus onClick={onKeep}>
        {t("close.keep")}
      </Button>
      <Button variant="danger" onClick={onClose}>
        {t("common.close")}
      </Button>
    </>
  );
  return (
    <Dialog
      title={t("terminal.closeTitle", { tab: name })}
      subtitle={t("terminal.closeBody")}
      footer={footer}
      onClose={onKeep}
    />
  );
}
