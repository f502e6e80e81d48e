// The agent points, presses keys, chooses options, uploads, drags, waits, runs code and resizes.
import { randomUUID } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";
import { errorMessage } from "@tolvan-ai/base";
import type { Point, Size } from "desktop-shell";
import type { Translate } from "../../../shared/strings";
import { field, stringField } from "../../base/fields";
import type { KeyEvent } from "../browser-keys";
import { elementText, isSignInPage, markedInputScript, readsAs } from "../page-agent";
import { isLocalPage, webPage } from "../site-approval";
import {
  agent,
  cdp,
  goneElsewhere,
  movePointer,
  pageState,
  refused,
  SilentPage,
  sendKeys,
  settle,
  stillLoading,
  use,
  usePage,
} from "./machinery";
import type {
  ActOutcome,
  AgentCall,
  DragOutcome,
  EvaluateOutcome,
  PressOutcome,
  ResizeOutcome,
  SelectOutcome,
  WaitCondition,
  WaitOutcome,
} from "./outcomes";
import type { BrowserTab } from "./tab";
import type { BrowserTabs } from "./tabs";

const WAIT_POLL_MS = 250;
const EVALUATE_TIMEOUT_MS = 10_000;
/**
 * In characters, for a value as well as for the text of an error.
 */
const EVALUATE_LIMIT = 10_000;
const DRAG_STEPS = 5;
/** Far enough for a page's own drag and drop to begin. */
const DRAG_START_PX = 5;
const DROP_PAUSE_MS = 100;
/**
 * Passed both when the input's handle is made and when it is released, so the two calls must name
 * the same group.
 */
const UPLOAD_GROUP = { objectGroup: "tolvan-upload" };

/**
 * Each operation first takes its tab, which can wait long while the user holds it. Whatever must
 * be true of the page is therefore checked after that step. Most then ask the page's agent for a
 * target, act through the debugger and report the page once it has settled; a refusal by the agent
 * is returned as an outcome, not thrown.
 */
export class InputOperations {
  constructor(
    private readonly tabs: BrowserTabs,
    private readonly t: Translate,
  ) {}

  async hover(call: AgentCall, ref: string): Promise<ActOutcome> {
    const tab = await usePage(this.tabs, call, this.t("browser.activity.hover"));
    requireApproval(tab, call);
    const answer = await agent(tab, "point", ref, this.t("browser.mark.hover"));
    if (answer.kind !== "point") return refused(tab, answer);
    await movePointer(tab, answer);
    return { kind: "done", tab: tab.id, target: answer.target, page: await settle(tab) };
  }

  async press(call: AgentCall, keys: string, events: readonly KeyEvent[], ref: string | null): Promise<PressOutcome> {
    const tab = await usePage(this.tabs, call, this.t("browser.activity.press", { keys }));
    // Comes before the agent is told to guard the keys, so that a throw here leaves no guard
    // behind in the page.
    this.requireOnScreen(tab, "key presses");
    const answer = await agent(tab, "keys", ref, this.t("browser.mark.press"));
    if (answer.kind !== "ready") return refused(tab, answer);
    const focus = answer.target && elementText(answer.target);
    // `call.focus` is the element that had the focus when the call was made; undefined means that
    // there is nothing to compare.
    const moved = call.focus !== undefined && !readsAs(call.focus, focus);
    // With no events this still matters: `sendKeys` ends by telling the page's agent that the keys
    // are done, which lifts the guard set above. Throwing first would leave it in place.
    const blocked = await sendKeys(tab, moved ? [] : events);
    if (moved)
      throw new Error(`The focus is on ${focus ?? "no element"} by now. Read the page again with browser_read.`);
    return { kind: "pressed", tab: tab.id, target: answer.target, blocked, page: await settle(tab) };
  }

  async selectOption(call: AgentCall, ref: string, values: readonly string[]): Promise<SelectOutcome> {
    const tab = await usePage(this.tabs, call, this.t("browser.activity.select"));
    const answer = await agent(tab, "select", ref, values, this.t("browser.mark.select"));
    if (answer.kind !== "selected") return refused(tab, answer);
    return { kind: "selected", tab: tab.id, target: answer.target, chosen: answer.chosen, page: await settle(tab) };
  }

  async wait(call: AgentCall, condition: WaitCondition, timeoutSeconds: number): Promise<WaitOutcome> {
    // Waiting a number of seconds asks the page nothing, so it may go on while a dialog holds the
    // page still; the other conditions need answers.
    const take = condition.kind === "seconds" ? use : usePage;
    const tab = await take(this.tabs, call, this.t("browser.activity.wait", { what: awaited(condition) }));
    // Uses `pageState` and not `settle`, because waiting starts no navigation that would have to
    // be awaited.
    const ended = async (kind: "met" | "timeout", seconds: number) =>
      ({ kind, tab: tab.id, seconds, page: await pageState(tab, !tab.leaving) }) as const;
    if (condition.kind === "seconds") {
      await pause(condition.seconds * 1000, call.signal);
      return ended("met", condition.seconds);
    }
    const start = performance.now();
    for (;;) {
      // A page that is silent without leaving, or a closed tab, ends the wait with an error. Other
      // failures count as not met, and polling goes on until the timeout.
      const answer = await agent(tab, "check", condition).catch((error: unknown) => {
        if ((error instanceof SilentPage && !tab.leaving) || tab.closed) throw error;
        // The page is between two documents.
        return { kind: "unmet" } as const;
      });
      if (answer.kind === "bad-selector") return { kind: answer.kind, tab: tab.id, error: answer.error };
      const ms = performance.now() - start;
      // Rounded to tenths: 1,234 ms gives 1.2.
      const seconds = Math.round(ms / 100) / 10;
      if (answer.kind === "met") return ended("met", seconds);
      // Tested after the answer, so the condition is checked at least once even with a timeout of
      // 0, and one met in the last check still counts as met.
      if (ms >= timeoutSeconds * 1000) return ended("timeout", seconds);
      await pause(WAIT_POLL_MS, call.signal);
    }
  }

  async evaluate(call: AgentCall, expression: string): Promise<EvaluateOutcome> {
    const tab = await usePage(this.tabs, call, this.t("browser.activity.evaluate"));
    // Both questions are put to local pages alone, and the second one just when the first has
    // found no sign-in page.
    const signIn = tab.isLocal && (isSignInPage(await agent(tab, "fields")) || (await agent(tab, "reachesSecret")));
    // Code that is sent while the page leaves would run in the next document, which nobody has looked at.
    if (tab.leaving) throw stillLoading(tab);
    // Read again, since the page may have changed during the questions above.
    if (!tab.isLocal) return { kind: "not-local", tab: tab.id, url: tab.page.address };
    if (signIn) return { kind: "sign-in", tab: tab.id, url: tab.page.address };
    let answer: unknown;
    const deadline = performance.now() + EVALUATE_TIMEOUT_MS;
    try {
      // The engine's limit of 10 seconds is shorter than the 15 that `cdp` waits, so endless code
      // is normally cut short before the page counts as silent. `awaitPromise` gives the result of
      // a promise in place of the promise itself.
      const how = { returnByValue: true, awaitPromise: true, timeout: EVALUATE_TIMEOUT_MS };
      answer = await cdp(tab, "Runtime.evaluate", { expression, ...how });
    } catch (failure) {
      // Silence says nothing about the code's result, so it is not reported as something that the
      // code threw.
      if (failure instanceof SilentPage) throw failure;
      // Of code that it has cut short, the engine says only "Internal error".
      const error =
        performance.now() >= deadline
          ? `It ran for ${EVALUATE_TIMEOUT_MS / 1000} seconds and was stopped.`
          : `${errorMessage(failure).replace(/\.$/, "")}. Return JSON data, such as a node's text or attributes.`;
      return { kind: "threw", tab: tab.id, error };
    }
    // An exception in the code arrives as an ordinary answer with details; the catch above is for
    // commands that failed.
    const thrown = field(answer, "exceptionDetails");
    if (thrown) return { kind: "threw", tab: tab.id, error: thrownText(thrown).slice(0, EVALUATE_LIMIT) };
    const whole = valueText(field(answer, "result"));
    const json = whole.slice(0, EVALUATE_LIMIT);
    // `more` counts the characters cut off: a result of 12,500 gives 10,000 and 2,500 more.
    return { kind: "value", tab: tab.id, json, more: whole.length - json.length, page: await settle(tab) };
  }

  /** `locate` gives full paths. It is asked once the tab is free: the user may have kept it for long. */
  async upload(call: AgentCall, ref: string, locate: () => Promise<string[]>): Promise<ActOutcome> {
    const tab = await usePage(this.tabs, call, this.t("browser.activity.upload"));
    const files = await locate();
    // Ties the two steps together: the page's agent marks the input with it, and the script below
    // finds the input by that mark.
    const nonce = randomUUID();
    const answer = await agent(tab, "fileInput", ref, files.length, nonce, this.t("browser.mark.upload"));
    if (answer.kind !== "marked") return refused(tab, answer);
    // Without `returnByValue` the answer is a handle to the element, which the next command needs.
    const found = await cdp(tab, "Runtime.evaluate", { expression: markedInputScript(nonce), ...UPLOAD_GROUP });
    const objectId = stringField(field(found, "result"), "objectId");
    // The input can vanish between marking and finding; that is reported like a ref that no longer
    // exists.
    if (!objectId) return refused(tab, { kind: "missing", ref });
    try {
      await cdp(tab, "DOM.setFileInputFiles", { files, objectId });
    } finally {
      // The handle would otherwise keep the element in memory. Runs after a failed upload too.
      await cdp(tab, "Runtime.releaseObjectGroup", UPLOAD_GROUP);
    }
    return { kind: "done", tab: tab.id, target: answer.target, page: await settle(tab) };
  }

  async drag(call: AgentCall, from: string, to: string): Promise<DragOutcome> {
    const tab = await usePage(this.tabs, call, this.t("browser.activity.drag"));
    this.requireOnScreen(tab, "drags");
    const start = await agent(tab, "point", from, this.t("browser.mark.drag"));
    if (start.kind !== "point") return refused(tab, start);
    // A page's own drag and drop is then handed to the debugger, not to the system.
    const drag: { data?: unknown } = {};
    // Listening starts before interception is turned on, so that no intercepted drag is missed.
    const stop = (await tab.debugger()).onEvent((method, params) => {
      if (method === "Input.dragIntercepted") drag.data = field(params, "data");
    });
    try {
      await cdp(tab, "Input.setInterceptDrags", { enabled: true });
      await pickUp(tab, start);
      // Asked after the pick-up, so the point fits the page as it is in the middle of the drag.
      const end = await agent(tab, "point", to, this.t("browser.mark.drop"));
      if (end.kind !== "point") {
        // The button is down by now and must come up before returning. Letting go at the start,
        // with a cancel, drops nothing on another element.
        await letGo(tab, start, drag.data, ["dragCancel"]);
        return refused(tab, end);
      }
      for (let step = 1; step <= DRAG_STEPS; step++) {
        // From x 100 to 200 the moves go to 120, 140, 160, 180 and 200; the last one lands exactly
        // on the target.
        const along = (axis: "x" | "y") => start[axis] + ((end[axis] - start[axis]) * step) / DRAG_STEPS;
        await mouse(tab, "mouseMoved", { x: along("x"), y: along("y") }, { buttons: 1 });
      }
      // A run stopped during the pause still lets the button go before the error is passed on.
      await pause(DROP_PAUSE_MS, call.signal).catch(async (error: unknown) => {
        await letGo(tab, start, drag.data, ["dragCancel"]);
        throw error;
      });
      // `drag.data` is read here, after the moves and the pause, so an interception reported
      // during them is taken into account.
      await letGo(tab, end, drag.data, ["dragEnter", "dragOver", "drop"]);
      return { kind: "dragged", tab: tab.id, from: start.target, to: end.target, page: await settle(tab) };
    } finally {
      stop();
      // Left on, later drags in this tab, the user's included, would go to the debugger.
      await cdp(tab, "Input.setInterceptDrags", { enabled: false });
    }
  }

  /** Null: back to the pane's size. */
  async resize(call: AgentCall, size: Size | null): Promise<ResizeOutcome> {
    const activity = size
      ? this.t("browser.activity.resize", { size: `${size.width}×${size.height}` })
      : this.t("browser.activity.unresize");
    const tab = await use(this.tabs, call, activity);
    requireApproval(tab, call);
    // Once true it stays true, also after a return to the pane's size.
    tab.resized ||= size !== null;
    // A scale factor of 0 keeps the screen's own.
    if (size) await cdp(tab, "Emulation.setDeviceMetricsOverride", { ...size, deviceScaleFactor: 0, mobile: false });
    else await cdp(tab, "Emulation.clearDeviceMetricsOverride");
    return { tab: tab.id, viewport: size, pane: this.tabs.placement.size };
  }

  private requireOnScreen(tab: BrowserTab, what: string): void {
    if (this.tabs.placement.shows(tab.view)) return;
    throw new Error(
      `Tab ${tab.id} is not on screen: ${what} reach a page only while it shows in the Browser pane. Ask the user to show it there, or use browser_click and browser_type, which work on any tab.`,
    );
  }
}

/** On a page that is not of this computer. The call may have waited for the tab since it was free. */
function requireApproval(tab: BrowserTab, { page }: AgentCall): void {
  // A call made for a page that is not local passes here. One made for a local page, or with no
  // page given, passes only while the tab is still local; if it has moved on meanwhile, the call
  // fails and must be made again.
  const url = webPage(page ?? null);
  if (url && !isLocalPage(url)) return;
  if (tab.leaving) throw stillLoading(tab);
  if (!tab.isLocal) throw goneElsewhere(tab);
}

function pause(ms: number, signal: AbortSignal): Promise<void> {
  // With these arguments the sleep rejects just when the signal aborts, so every failure can be
  // reported as a stopped run.
  return sleep(ms, undefined, { signal }).catch((cause: unknown) => {
    throw new Error("The run was stopped.", { cause });
  });
}

function awaited(condition: WaitCondition): string {
  if (condition.kind === "seconds") return `${condition.seconds}s`;
  return condition.kind === "selector" ? condition.selector : condition.text;
}

function thrownText(details: unknown): string {
  return stringField(field(details, "exception"), "description") ?? stringField(details, "text") ?? "The code threw.";
}

function valueText(result: unknown): string {
  // `JSON.stringify` gives undefined for a missing value, hence the wider type. NaN is then shown
  // by its unserializable form, and undefined by the name of its type.
  const json: string | undefined = JSON.stringify(field(result, "value"), null, 2);
  return stringField(result, "unserializableValue") ?? json ?? stringField(result, "type") ?? "";
}

function mouse(tab: BrowserTab, type: string, { x, y }: Point, more: object): Promise<unknown> {
  // `more` is spread last so that it can replace the button, as the first move of `pickUp` does
  // with "none".
  return cdp(tab, "Input.dispatchMouseEvent", { type, x, y, button: "left", ...more });
}

async function pickUp(tab: BrowserTab, at: Point): Promise<void> {
  await mouse(tab, "mouseMoved", at, { button: "none" });
  await mouse(tab, "mousePressed", at, { clickCount: 1, buttons: 1 });
  // From (40, 60) the pointer goes to (45, 65) with the button held.
  await mouse(tab, "mouseMoved", { x: at.x + DRAG_START_PX, y: at.y + DRAG_START_PX }, { buttons: 1 });
}

/** The drag events are for a page's own drag and drop; sliders and sortable lists follow the pointer alone. */
async function letGo(tab: BrowserTab, { x, y }: Point, data: unknown, dragEvents: readonly string[]): Promise<void> {
  // Data is there only if the page began a drag of its own; otherwise the release alone ends the
  // gesture.
  if (data) for (const type of dragEvents) await cdp(tab, "Input.dispatchDragEvent", { type, x, y, data });
  await mouse(tab, "mouseReleased", { x, y }, { clickCount: 1 });
}
