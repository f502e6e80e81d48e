// How a tab of the side panel is named and marked.
import { FileText, type LucideIcon } from "lucide-react";
import type { BrowserState, BrowserTabState } from "../../shared/browser";
import type { PanelTab } from "../../shared/panes";
import type { SessionSnapshot } from "../../shared/session";
import type { StringKey, Translate } from "../../shared/strings";
import type { TerminalsState } from "../../shared/terminals";
import { PANE_INFO } from "./panes";

export interface TabLook {
  readonly icon: LucideIcon;
  readonly title: string;
  /** The tooltip. */
  readonly hint?: string | undefined;
  /** The accessible name, where the title does not say all. */
  readonly name?: string | undefined;
  readonly dot?: StringKey | undefined;
  readonly faint?: boolean;
  /** The name of its close button. */
  readonly close: string;
  /** The name of its pane's region. */
  readonly body: StringKey;
}

/** How a tab shows in the strip; null for one that has nothing to show, such as one whose terminal has gone. */
export function tabLook(
  tab: PanelTab,
  snapshot: Pick<SessionSnapshot, "terminals" | "browser">,
  t: Translate,
): TabLook | null {
  if (tab.kind === "browser") return browserLook(tab.id, snapshot.browser, t);
  if (tab.kind === "terminal") return terminalLook(tab.id, snapshot.terminals, t);
  if (tab.kind === "file") {
    const title = tab.path.slice(tab.path.lastIndexOf("/") + 1);
    return { icon: FileText, title, hint: tab.path, close: t("panel.close", { pane: title }), body: "pane.file" };
  }
  const { icon, label } = PANE_INFO[tab.kind];
  return { icon, title: t(label), close: t("panel.close", { pane: t(label) }), body: label };
}

/** A browser tab's address in short. */
export function tabLabel({ url }: BrowserTabState, t: Translate): string {
  return url === null ? t("browser.newTab") : url.replace(/^https?:\/\/|\/$/g, "");
}

function browserLook(id: string, { tabs }: BrowserState, t: Translate): TabLook | null {
  const page = tabs.find((tab) => tab.id === id);
  if (!page) return null;
  const label = tabLabel(page, t);
  return {
    icon: PANE_INFO.browser.icon,
    title: page.url !== null && page.title && page.title !== page.url ? page.title : label,
    hint: label,
    dot: page.control.kind === "tolvan" ? "browser.tolvanUsing" : undefined,
    close: t("browser.close", { tab: label }),
    body: "pane.browser",
  };
}

function terminalLook(id: string, { tabs, unseen }: TerminalsState, t: Translate): TabLook | null {
  const terminal = tabs.find((tab) => tab.id === id);
  if (!terminal) return null;
  const code = terminal.kind === "shell" && terminal.status.kind === "exited" ? terminal.status.code : null;
  return {
    icon: PANE_INFO.terminal.icon,
    title: terminal.name,
    name: code === null ? undefined : t("terminal.exitedTab", { tab: terminal.name, code }),
    dot: unseen.includes(id) ? "terminal.startedByTolvan" : undefined,
    faint: code !== null,
    close: t("terminal.close", { tab: terminal.name }),
    body: "pane.terminal",
  };
}
