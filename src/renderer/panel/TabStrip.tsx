import { X } from "lucide-react";
import { memo, useEffect, useRef, type WheelEvent } from "react";
import type { BrowserState } from "../../shared/browser";
import { type PanelState, type PanelTab, tabKey } from "../../shared/panes";
import type { TerminalsState } from "../../shared/terminals";
import { UnsavedMark } from "../files/UnsavedMark";
import { ChangesCount } from "../git/ChangesCount";
import { useT } from "../i18n";
import { requestPane } from "../pane-keyboard";
import type { Report } from "../ui";
import { classes, Dot, TabList } from "../ui";
import { tabLook } from "./tab-look";

interface TabStripProps {
  readonly sessionId: string;
  readonly panel: PanelState;
  readonly terminals: TerminalsState;
  readonly browser: BrowserState;
  readonly report: Report;
}

/** Takes only its own parts of the snapshot, so that a streaming reply does not draw it again. */
export const TabStrip = memo(function TabStrip(props: TabStripProps) {
  const t = useT();
  const strip = useRef<HTMLDivElement>(null);
  const { active, tabs } = props.panel;
  useEffect(() => {
    const selected = strip.current?.querySelector("[data-selected]");
    if (active === null || tabs.length === 0 || !strip.current || !selected) return;
    const sizes = new ResizeObserver(() => selected.scrollIntoView({ block: "nearest", inline: "nearest" }));
    sizes.observe(strip.current);
    sizes.observe(selected);
    return () => sizes.disconnect();
  }, [active, tabs.length]);
  return (
    <TabList
      ref={strip}
      className="panel-tabs"
      label={t("panel.tabs")}
      tabIds={tabs.map(idOf)}
      onWheel={scrollSideways}
    >
      {tabs.map((tab) => (
        <Tab key={tabKey(tab)} tab={tab} {...props} />
      ))}
    </TabList>
  );
});

function idOf(tab: PanelTab): string {
  return `tab-${encodeURIComponent(tabKey(tab))}`;
}

function scrollSideways(event: WheelEvent): void {
  if (event.deltaX === 0) event.currentTarget.scrollLeft += event.deltaY;
}

function Tab({ tab, sessionId, panel, terminals, browser, report }: TabStripProps & { readonly tab: PanelTab }) {
  const t = useT();
  const look = tabLook(tab, { terminals, browser }, t);
  if (!look) return null;
  const selected = tabKey(tab) === panel.active;
  const dot = look.dot ?? (panel.unseen.includes(tabKey(tab)) ? "panel.openedByTolvan" : null);

  return (
    <div className="panel-tab" data-selected={selected || undefined}>
      <button
        type="button"
        id={idOf(tab)}
        role="tab"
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
        aria-label={look.close}
        onClick={() => requestPane("panel.close", { sessionId, tab }).catch(report)}
      >
        <X size={12} />
      </button>
    </div>
  );
}
