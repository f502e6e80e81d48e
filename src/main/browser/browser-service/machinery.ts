// What all of the agent's operations share: taking a tab, talking to its page, and telling what the page is afterwards.
import { setTimeout as sleep } from "node:timers/promises";
import { errorMessage, within } from "@tolvan-ai/base";
import type { Point } from "desktop-shell";
import type { KeyEvent } from "../browser-keys";
import {
  AGENT_WORLD,
  agentScript,
  type ElementTarget,
  isSignInPage,
  type PageAgent,
  type Refusal,
  silentPage,
} from "../page-agent";
import { notAllowed, webPage } from "../site-approval";
import type { AgentCall, BrowserPageState, Refused } from "./outcomes";
import type { BrowserTab } from "./tab";
import type { BrowserTabs } from "./tabs";

const AGENT_TIMEOUT_MS = 15_000;
const NAVIGATION_START_MS = 400;
/** The same on a busy machine. */
const LATE_START_MS = 3_000;
export const NAVIGATION_TIMEOUT_MS = 10_000;
const OUTSIDE: Point = { x: -1, y: -1 };

/** The page did not answer in time. */
export class SilentPage extends Error {}

export function requireTab(tabs: BrowserTabs, { tab: id, subagentId }: Omit<AgentCall, "signal">): BrowserTab {
  const tab = tabs.meant(id, subagentId);
  if (!tab && id) throw new Error(`No browser tab "${id}". ${tabs.describe(subagentId)}`);
  if (!tab) throw new Error("No browser tab is open. Open a page with browser_open first.");
  return tab;
}

/** Finds the tab that a call means, and makes it the agent's. */
export async function use(tabs: BrowserTabs, call: AgentCall, activity: string): Promise<BrowserTab> {
  const { subagentId, signal, page } = call;
  const tab = requireTab(tabs, call);
  if (tab.unasked) await askAbout(tabs, tab, signal);
  await tab.control.take(activity, signal);
  // The page can go elsewhere while the user is asked, and they allowed the call for the one that they read of.
  if (page !== undefined && webPage(tabs.pageOf(tab))?.origin !== webPage(page)?.origin) throw goneElsewhere(tab);
  tabs.ownTabs.set(subagentId, tab);
  if (subagentId) tab.control.subagents.add(subagentId);
  return tab;
}

/** The same for an operation that needs the page's answer. */
export async function usePage(...call: Parameters<typeof use>): Promise<BrowserTab> {
  const tab = await use(...call);
  if (tab.standsStill) throw heldByDialog(tab);
  return tab;
}

/** A new window opens unguarded, for the user. A link with a target must not get the agent past the question. */
async function askAbout(tabs: BrowserTabs, tab: BrowserTab, signal: AbortSignal): Promise<void> {
  await tab.loadingStopped(NAVIGATION_TIMEOUT_MS);
  const url = webPage(tab.state.url);
  if (url && !(await tabs.approve(url, tab.control.onceSites, signal)))
    throw new Error(tabs.secrets.hide(notAllowed(url.href)));
  if (tab.leaving || tab.page.address === "" || webPage(tab.state.url)?.host !== url?.host) throw stillLoading(tab);
  tab.unasked = false;
}

export function stillLoading({ id }: BrowserTab): SilentPage {
  return new SilentPage(`The page in tab ${id} is loading another one. Try again in a moment.`);
}

export function goneElsewhere({ id }: BrowserTab): Error {
  return new Error(`The page in tab ${id} has gone to another site since this call was made. Try again.`);
}

/** Ends only the wait: the call goes on in the page, and its late answer is dropped. */
export async function withTimeout<Value>(tab: BrowserTab, call: Promise<Value>): Promise<Value> {
  const answer = await within(AGENT_TIMEOUT_MS, Promise.all([call])).catch((cause: unknown) => {
    const sentence = whyUnanswered(tab, errorMessage(cause));
    throw sentence ? new Error(sentence, { cause }) : cause;
  });
  if (answer) return answer[0];
  if (tab.asking !== undefined) throw heldByDialog(tab);
  if (tab.leaving) throw stillLoading(tab);
  throw new SilentPage(silentPage(tab.id, AGENT_TIMEOUT_MS / 1000, tab.state.devtools));
}

/** Told to try again, the model would click a second time what has worked. */
function heldByDialog({ id }: BrowserTab): SilentPage {
  return new SilentPage(
    `The page in tab ${id} shows a dialog and stands still until the user answers it. Do not repeat what opened it: ask the user to answer, then read the page with browser_read.`,
  );
}

function whyUnanswered({ id, closed, detached, navigation }: BrowserTab, message: string): string | undefined {
  if (closed) return `The user closed browser tab ${id}.`;
  if (detached !== undefined && navigation.kind === "error")
    return `The page in tab ${id} is gone (${detached}). Open it again with browser_open.`;
  if (/Cannot find context|context was destroyed|navigated or closed/.test(message))
    return `The page in tab ${id} went to another one before it answered. Read it again with browser_read.`;
  return undefined;
}

/** Calls the agent in the tab's page. */
export async function agent<Method extends keyof PageAgent>(
  tab: BrowserTab,
  method: Method,
  ...args: Parameters<PageAgent[Method]>
): Promise<ReturnType<PageAgent[Method]>> {
  // As after the user's own click, the page may then open a window or begin a download.
  const asUser = method === "click" || method === "type";
  const call = tab.page.evaluateIsolated(AGENT_WORLD, agentScript(method, args), { asUser });
  // The script is ours, and no script of the page reaches its world.
  return (await withTimeout(tab, call)) as ReturnType<PageAgent[Method]>;
}

/** Calls it in every frame inside the page. */
export async function agentsInFrames<Method extends keyof PageAgent>(
  tab: BrowserTab,
  method: Method,
  ...args: Parameters<PageAgent[Method]>
): Promise<void> {
  return withTimeout(tab, tab.page.evaluateInFrames(AGENT_WORLD, agentScript(method, args)));
}

/** Sends a command of the debugger protocol. */
export async function cdp(tab: BrowserTab, method: string, params?: object): Promise<unknown> {
  const session = await tab.debugger();
  return withTimeout(tab, session.send(method, params));
}

/** After the page's agent has been told to guard them. Gives whether it had to stop any. */
export async function sendKeys(tab: BrowserTab, events: readonly KeyEvent[], text = ""): Promise<boolean> {
  let blocked = false;
  try {
    for (const event of events) await cdp(tab, "Input.dispatchKeyEvent", event);
    if (text) await cdp(tab, "Input.insertText", { text });
  } finally {
    blocked = (await unlessLeft(tab, agent(tab, "keysDone")))?.blocked ?? false;
  }
  return blocked;
}

/** What the page's agent says of some input, which may have sent the page elsewhere, and its agent with it. */
export async function unlessLeft<Value>(tab: BrowserTab, asked: Promise<Value>): Promise<Value | undefined> {
  const answer = asked.catch(() => undefined);
  return answers(tab) ? answer : undefined;
}

/** Not while a server keeps the next document waiting, or a dialog the user: no question gets through to the page. */
function answers(tab: BrowserTab): boolean {
  return tab.navigation.kind === "page" && !tab.standsStill;
}

export function movePointer(tab: BrowserTab, { x, y }: Point): Promise<unknown> {
  return cdp(tab, "Input.dispatchMouseEvent", { type: "mouseMoved", x, y });
}

/** Clicks there. Gives what the press met in place of the element that the page's agent guards. */
export async function clickAt(tab: BrowserTab, at: Point): Promise<ElementTarget | null> {
  const mouse = (type: string, { x, y }: Point) =>
    cdp(tab, "Input.dispatchMouseEvent", { type, x, y, button: "left", clickCount: 1 });
  await mouse("mousePressed", at).catch((error: unknown) => {
    // Or the button would stay down in a page that comes to itself later.
    mouse("mouseReleased", at).catch(() => {});
    throw error;
  });
  const pressed = await unlessLeft(tab, agent(tab, "pressDone"));
  // A press that is let go elsewhere is no click.
  await mouse("mouseReleased", pressed?.met ? OUTSIDE : (pressed ?? at));
  return pressed?.met ?? null;
}

/** The page once a navigation that an action may have begun is over. */
export async function settle(tab: BrowserTab): Promise<BrowserPageState> {
  await sleep(NAVIGATION_START_MS);
  // One that comes late is known of by the time that the page has answered.
  if (!tab.busy && tab.asking === undefined) await within(LATE_START_MS, agent(tab, "target", "")).catch(() => {});
  return pageState(tab, await tab.loadingStopped(NAVIGATION_TIMEOUT_MS));
}

export async function pageState(tab: BrowserTab, finished: boolean): Promise<BrowserPageState> {
  const { page, navigation } = tab;
  const fields = answers(tab) ? await agent(tab, "fields").catch(() => []) : [];
  const { blocked = null, opened = null, cancelled = null } = tab.news;
  tab.news = {};
  const url = tab.state.url ?? page.address;
  const failed = navigation.kind === "error" ? navigation.reason : null;
  const signIn = tab.control.stopAtSignIn(url, isSignInPage(fields));
  return { url, title: page.title, loading: !finished, failed, blocked, opened, cancelled, signIn };
}

export function refused(tab: BrowserTab, refusal: Refusal): Refused {
  return { kind: "refused", tab: tab.id, refusal };
}
