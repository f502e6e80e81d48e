// The agent opens pages, reads them and their logs, clicks and types.
import { setTimeout as sleep } from "node:timers/promises";
import { within } from "@tolvan-ai/base";
import type { DevServerState } from "../../../shared/dev-servers";
import { stringField } from "../../base/fields";
import { type KeyEvent, keyEvents, parseKeys } from "../browser-keys";
import type { ConsoleEntry, NetworkEntry } from "../browser-log";
import { SERVER_TIMEOUT_SECONDS } from "../dev-servers";
import { bareReference, elementText, isSignInPage, type PageAgent, readsAs, referenceText } from "../page-agent";
import { isLocalPage, requireNoUser, webAddress, webPage, withoutUser } from "../site-approval";
import {
  agent,
  agentsInFrames,
  clickAt,
  movePointer,
  NAVIGATION_TIMEOUT_MS,
  pageState,
  refused,
  requireTab,
  SilentPage,
  sendKeys,
  settle,
  unlessLeft,
  use,
  usePage,
  withTimeout,
} from "./machinery";
import type { BrowserSessionContext } from "./options";
import type {
  ActOutcome,
  AgentCall,
  CallFacts,
  HistoryAction,
  LogOutcome,
  NavigateOutcome,
  OpenPageOutcome,
  OpenTarget,
  ReadOutcome,
  ScreenshotOutcome,
  TypeOutcome,
} from "./outcomes";
import type { BrowserTab } from "./tab";
import type { BrowserTabs } from "./tabs";

const READ_LIMIT = 12_000;
const SCREENSHOT_WIDTH = 1_280;
const FRAME_PATIENCE_MS = 5_000;
/** A few frames. Until a page has drawn what was typed, its handlers may hold the old text. */
const REDRAW_MS = 100;
/** The arguments that name an element of the page. */
const REFERENCES = ["ref", "from", "to"];

export class PageOperations {
  constructor(
    private readonly tabs: BrowserTabs,
    private readonly context: BrowserSessionContext,
  ) {}

  /**
   * The arguments of a call that acts on a page, with that page, and with what its references stand for. Each reads as
   * it was `shown` while it is the same.
   */
  async settle<Args extends object>(
    args: Args,
    subagentId: string | undefined,
    shown?: object,
  ): Promise<Args & CallFacts> {
    const tab = requireTab(this.tabs, { tab: stringField(args, "tab"), subagentId });
    const named: Record<string, string | null> = { page: this.tabs.pageOf(tab), ...(await meaningOf(args, tab)) };
    for (const [name, now] of Object.entries(named)) {
      const before = stringField(shown, name);
      if (before !== undefined && readsAs(before, now)) named[name] = before;
    }
    return { ...args, ...named, tab: tab.id };
  }

  /** Whether the call is about a page that is not of this computer. */
  isAbroad(args: object, subagentId: string | undefined): boolean {
    const tab = this.tabs.meant(stringField(args, "tab"), subagentId);
    return tab !== undefined && tab.state.url !== null && !tab.isLocal;
  }

  /** Whether the address is one of this computer that neither the user nor the app has opened before. */
  isUnknownServer(address: string): boolean {
    const url = webAddress(address);
    requireNoUser(url);
    return isLocalPage(url) && !this.tabs.userOrigins.has(url.origin) && !this.context.devServers.serves(url);
  }

  async open(target: OpenTarget, newTab: boolean, call: AgentCall): Promise<OpenPageOutcome> {
    if (target.kind === "url") return this.openPage(webAddress(target.url), null, newTab, call);
    const { devServers } = this.context;
    await devServers.start(target.name, "tolvan", call.command ?? null);
    const server = await devServers.settled(target.name, SERVER_TIMEOUT_SECONDS * 1000, call.signal);
    if (server.status.kind === "starting") return { kind: "server-silent", server, seconds: SERVER_TIMEOUT_SECONDS };
    if (server.status.kind !== "running") return { kind: "server-failed", server };
    return this.openPage(webAddress(devServers.url(server)), server, newTab, call);
  }

  async read(call: AgentCall): Promise<ReadOutcome> {
    const tab = await usePage(this.tabs, call, this.context.t("browser.activity.read"));
    const read = await agent(tab, "read", READ_LIMIT);
    const url = withoutUser(tab.page.address);
    return { tab: tab.id, url, read, signIn: tab.control.stopAtSignIn(url, isSignInPage(read.fields)) };
  }

  async click(call: AgentCall, ref: string): Promise<ActOutcome> {
    const { t } = this.context;
    const tab = await usePage(this.tabs, call, t("browser.activity.click"));
    const at = await agent(tab, "point", ref, t("browser.mark.hover"));
    // What has no size can still be clicked.
    if (at.kind !== "point" && at.kind !== "hidden") return refused(tab, at);
    // Many menus and lists choose what the pointer was last over, whatever is clicked.
    if (at.kind === "point") await movePointer(tab, at);
    // Its name may change as the pointer comes.
    const answer = await agent(tab, "click", bareReference(ref), t("browser.mark.click"));
    if (answer.kind !== "clicked" && answer.kind !== "awaits-press") return refused(tab, answer);
    const { target } = answer;
    const by = answer.kind === "awaits-press" && (await clickAt(tab, answer));
    if (by) return refused(tab, { kind: "covered", target, by });
    tab.control.showActivity(t("browser.activity.clicked", { target: elementText(target) }));
    return { kind: "done", tab: tab.id, target, page: await settle(tab) };
  }

  async type(call: AgentCall, ref: string, text: string, submit: boolean): Promise<TypeOutcome> {
    const { t } = this.context;
    const tab = await usePage(this.tabs, call, t("browser.activity.type"));
    const answer = await agent(tab, "type", ref, text, t("browser.mark.type"));
    if (answer.kind === "awaits-keys") {
      await sleep(REDRAW_MS); // Editors take in only then that they have the focus.
      const keys = [...press("ControlOrMeta+A"), ...(text === "" ? press("Backspace") : [])];
      if (await sendKeys(tab, keys, text)) return refused(tab, { kind: "lost-focus", target: answer.target });
    } else if (answer.kind !== "typed") return refused(tab, answer);
    // The text may be the name of what it was typed into.
    const field = bareReference(ref);
    const activity = t("browser.activity.typed", { target: elementText(answer.target) });
    tab.control.showActivity(activity);
    await sleep(REDRAW_MS);
    const ended = tab.standsStill || tab.leaving ? null : await agent(tab, "endTyping", field, text).catch(() => null);
    const typed = { target: answer.target, changed: ended?.kind === "ended" ? ended.changed : null };
    if (!submit)
      return { kind: "done", tab: tab.id, ...typed, sent: null, obstacle: null, page: await pageState(tab, true) };
    // The user may have taken the tab or ended the run while the page was busy with the text.
    await tab.control.take(activity, call.signal);
    const enter = await agent(tab, "submit", field);
    if (enter.kind !== "awaits-keys") return refused(tab, enter);
    if (await sendKeys(tab, press("Enter"))) return refused(tab, { kind: "lost-focus", target: enter.target });
    const page = await settle(tab);
    const obstacle = (await unlessLeft(tab, agent(tab, "unsent"))) ?? null;
    return { kind: "done", tab: tab.id, ...typed, sent: enter.sends ? "submitted" : "pressed", obstacle, page };
  }

  async screenshot(call: AgentCall): Promise<ScreenshotOutcome> {
    const tab = await usePage(this.tabs, call, this.context.t("browser.activity.screenshot"));
    try {
      await Promise.all([agent(tab, "maskSecrets", true), maskFrames(tab, this.tabs.secrets.anyTyped)]);
      return { tab: tab.id, png: Buffer.from(await capture(tab)).toString("base64") };
    } finally {
      // A silent page gets both calls when it wakes; one that has left took the mask with it.
      for (const send of [agent, agentsInFrames]) send(tab, "maskSecrets", false).catch(() => {});
    }
  }

  async consoleLog(call: AgentCall): Promise<LogOutcome<ConsoleEntry>> {
    const tab = await use(this.tabs, call, this.context.t("browser.activity.console"));
    return { tab: tab.id, entries: tab.recorder.current().console, stopped: tab.detached ?? null };
  }

  async networkLog(call: AgentCall): Promise<LogOutcome<NetworkEntry>> {
    const tab = await use(this.tabs, call, this.context.t("browser.activity.network"));
    // Before they are filtered, or a secret could be found out letter by letter.
    const hide = (url: string) => this.tabs.secrets.hide(url, !this.isAbroad(call, call.subagentId));
    const entries = tab.recorder.current().network.map((one) => ({ ...one, url: hide(one.url) }));
    return { tab: tab.id, entries, stopped: tab.detached ?? null };
  }

  async navigateHistory(call: AgentCall, action: HistoryAction): Promise<NavigateOutcome> {
    const activity = this.context.t(`browser.activity.${action}`);
    const tab = await use(this.tabs, call, activity);
    if (action !== "reload") {
      const address = tab.page.historyAddress(action === "back" ? -1 : 1);
      if (address === null) return { kind: "no-history", tab: tab.id };
      const url = webPage(address);
      if (url && !(await this.tabs.approve(url, tab.control.onceSites, call.signal)))
        return { kind: "denied", tab: tab.id, url: address };
      // The user may have taken the tab while the question was open.
      await tab.control.take(activity, call.signal);
    }
    tab.go(action, "tolvan");
    // First the page must let go, which may take it longer than `settle` gives it.
    await tab.nextChange(AbortSignal.timeout(NAVIGATION_TIMEOUT_MS));
    return { kind: "done", tab: tab.id, page: await settle(tab) };
  }

  private async openPage(
    url: URL,
    server: DevServerState | null,
    newTab: boolean,
    { subagentId, signal }: AgentCall,
  ): Promise<OpenPageOutcome> {
    const { tabs, context } = this;
    const onceSites = new Set<string>();
    if (!(await tabs.approve(url, onceSites, signal))) return { kind: "denied", url: url.href };
    signal.throwIfAborted();
    const { id } = (newTab ? undefined : tabs.ownTabs.get(subagentId)) ?? tabs.create();
    const activity = context.t("browser.activity.open", { url: url.host + url.pathname });
    const tab = await use(tabs, { tab: id, subagentId, signal }, activity);
    for (const site of onceSites) tab.control.onceSites.add(site);
    if (!tabs.active || !context.watching()) tabs.show(tab);
    context.showTab(id);
    return { kind: "opened", tab: id, page: await pageState(tab, await tab.load(url.href, "tolvan")), server };
  }
}

/** What the page has for the call's references, for the values of a list, and for keys that name no element. */
async function meaningOf(args: object, tab: BrowserTab): Promise<Record<string, string | null>> {
  const named: Record<string, string | null> = {};
  for (const name of REFERENCES) {
    const ref = stringField(args, name);
    const answer = ref ? await ask(tab, "target", ref) : undefined;
    if (answer?.kind === "found") named[name] = referenceText(answer.target, answer.ref);
  }
  const ref = stringField(args, "ref") ?? "";
  if ("values" in args && isTexts(args.values)) {
    const answer = await ask(tab, "select", ref, args.values, null);
    const chosen = answer?.kind === "selected" ? answer.chosen.join(", ") : undefined;
    // A value may be a mere number.
    if (chosen !== undefined && chosen !== args.values.join(", ")) named["chosen"] = chosen;
  }
  if ("key" in args && !ref) {
    const focus = await ask(tab, "focus");
    if (focus !== undefined) named["focus"] = focus && elementText(focus);
  }
  return named;
}

/**
 * Fails where the page does not answer: nobody is to allow a click on "e4", and a busy page could hide a name so. Nothing
 * while a dialog holds the page, where the call will say so by itself.
 */
async function ask<Method extends "target" | "focus" | "select">(
  tab: BrowserTab,
  method: Method,
  ...args: Parameters<PageAgent[Method]>
): Promise<ReturnType<PageAgent[Method]> | undefined> {
  return tab.standsStill ? undefined : agent(tab, method, ...args);
}

function isTexts(value: unknown): value is string[] {
  return Array.isArray(value) && value.every((each) => typeof each === "string");
}

function press(keys: string): KeyEvent[] {
  return keyEvents(parseKeys(keys, process.platform), process.platform);
}

/** A frame that hangs or waits for its server keeps the picture back only where it may hold what the user typed. */
async function maskFrames(tab: BrowserTab, secretTyped: boolean): Promise<void> {
  const masked = agentsInFrames(tab, "maskSecrets", true);
  if (secretTyped) await masked;
  // A capture draws the page anew, but takes another site's frame as that was drawn last.
  const drawn = masked.then(() => agentsInFrames(tab, "masksDrawn"));
  await within(FRAME_PATIENCE_MS, drawn);
}

function capture(tab: BrowserTab): Promise<Uint8Array> {
  return withTimeout(tab, tab.page.capture(SCREENSHOT_WIDTH)).catch((cause: unknown) => {
    if (cause instanceof SilentPage || tab.closed || tab.navigation.kind === "error") throw cause;
    throw new Error(
      "The tab has not been on screen yet, so there is nothing drawn to capture. Ask the user to show it in the Browser pane, or read it with browser_read.",
      { cause },
    );
  });
}
