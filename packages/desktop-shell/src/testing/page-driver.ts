// Drives the page of a window or of a view with real keyboard and mouse input.
import { mkdir, writeFile } from "node:fs/promises";
import { dirname } from "node:path";
import { describeException, type Session } from "../engine";
import { GoneError } from "../failures";
import type { Point, Rect } from "../types";
import type { ShellWindow } from "../windows";
import type { Finder } from "./finder";
import finderScript from "./finder?script";
import { chordEvents, type Modifier, modifierBits } from "./keyboard";
import { Hopeless, insist } from "./patience";
import { describeTarget, type Need, type Target, toQuery } from "./target";

export interface ClickOptions {
  readonly button?: "left" | "middle" | "right";
  /** 2 is a double click. */
  readonly count?: number;
  readonly modifiers?: readonly Modifier[];
}

/** A target, or a point in the page's pixels. */
export type Spot = Target | Point;

type Rest<Values> = Values extends [unknown, ...infer Others] ? Others : never;

const BUTTON_BITS = { left: 1, right: 2, middle: 4 };
const DRAG_STEPS = 6;
const COPY = 1;
const MOST_AIMS = 5;

function isPoint(spot: Spot): spot is Point {
  return typeof spot === "object" && "x" in spot;
}

/** The driver's own session of a window's page, with the errors that it has heard. */
export interface Inspector {
  readonly session: Session;
  readonly errors: string[];
}

/** What a driver drives. */
export interface Subject {
  /** The one that shows it. */
  readonly window: ShellWindow;
  /** "shell": targets are looked for in the menus and dialogs that the shell draws over the page. */
  readonly layer: "page" | "shell" | "view";
  inspector(): Promise<Inspector>;
  /** A command of the protocol's "Input" domain, with its place in the page's pixels. */
  input(method: string, params: object): Promise<unknown>;
}

export async function openInspector(session: Session): Promise<Inspector> {
  const errors: string[] = [];
  session.on("Runtime.exceptionThrown", ({ exceptionDetails }) => errors.push(describeException(exceptionDetails)));
  session.on("Runtime.consoleAPICalled", ({ type, args }) => {
    if (type === "error") errors.push(args.map(({ value, description }) => description ?? String(value)).join(" "));
  });
  session.on("Log.entryAdded", ({ entry: { level, text, url } }) => {
    if (level === "error") errors.push(url ? `${text} (${url})` : text);
  });
  // Both begin by telling what has happened so far.
  await Promise.all([
    session.send("Runtime.enable"),
    // As in the shell's own session, or the page would be slower while it is driven. An error keeps its own stack.
    session.send("Runtime.setMaxCallStackSizeToCapture", { size: 0 }),
    session.send("Log.enable"),
  ]);
  return { session, errors };
}

/**
 * Whatever takes a target waits for it. Actions also wait until it is enabled, still and not covered, and scroll it
 * into view. Failures say what was looked for and what shows instead.
 */
export class PageDriver {
  private readonly window: ShellWindow;
  private readonly inspector: () => Promise<Inspector>;
  private readonly layer: Subject["layer"];

  constructor(private readonly subject: Subject) {
    this.window = subject.window;
    this.inspector = subject.inspector;
    this.layer = subject.layer;
  }

  /** The expression's value as plain data, awaited. */
  async evaluate<Value>(expression: string): Promise<Value> {
    if (this.layer === "shell") return this.window.page.world.evaluate(expression);
    return (await this.inspector()).session.evaluate(expression);
  }

  /** Until the expression is truthy. */
  async waitFor(expression: string, ms?: number): Promise<void> {
    const attempt = async () => {
      if (await this.evaluate(`(async () => Boolean(await (${expression}\n)))()`)) return;
      throw new Error("it stays false.");
    };
    await this.insist(`Waited for ${expression}`, attempt, ms).catch(async (error: Error) => {
      error.message += await this.ask("whatShows").then(
        (text) => ` What shows: ${text}`,
        () => "",
      );
      throw error;
    });
  }

  /** Until the target is visible. */
  async see(target: Target, ms?: number): Promise<void> {
    await this.find("see", target, "visible", ms);
  }

  /** Until nothing visible matches the target. */
  gone(target: Target, ms?: number): Promise<void> {
    const attempt = async () => {
      const [text] = await this.texts(target);
      if (text !== undefined) throw new Error(`it still shows: "${text.slice(0, 200)}"`);
    };
    return this.insist(`Waited for ${describeTarget(target)} to go`, attempt, ms);
  }

  /** What the target shows, or a field's value. */
  async text(target: Target = "body"): Promise<string> {
    return (await this.find("read", target, "visible")).text;
  }

  /** Of all visible matches, as they are now: for `expect.poll`. */
  texts(target: Target): Promise<string[]> {
    return this.ask("texts", toQuery(target));
  }

  async box(target: Target): Promise<Rect> {
    return (await this.find("measure", target, "visible")).box;
  }

  async hover(spot: Spot): Promise<void> {
    await this.moveTo("hover over", spot, "reachable");
  }

  async click(spot: Spot, { button = "left", count = 1, modifiers = [] }: ClickOptions = {}): Promise<void> {
    const watched = this.layer === "page" && !isPoint(spot);
    for (let aim = 0; aim < MOST_AIMS; aim++) {
      const at = { ...(await this.moveTo("click", spot, "usable")), button, modifiers: modifierBits(modifiers) };
      if (watched) await this.ask("watchClick", toQuery(spot));
      for (let clickCount = 1; clickCount <= count; clickCount++) {
        await this.mouse({ type: "mousePressed", ...at, clickCount, buttons: BUTTON_BITS[button] });
        await this.mouse({ type: "mouseReleased", ...at, clickCount });
      }
      // A click that ended its page has arrived.
      if (!watched || !(await this.ask("clickMissed").catch(() => false))) return;
    }
    throw new Error(`Cannot click ${JSON.stringify(spot)}: it keeps slipping from under the pointer.`);
  }

  /** With the left button held; also for what is `draggable`. */
  async drag(from: Spot, to: Spot | { readonly by: Point }): Promise<void> {
    const { session } = await this.inspector();
    const start = await this.moveTo("drag", from, "usable");
    const end =
      typeof to === "object" && "by" in to
        ? { x: start.x + to.by.x, y: start.y + to.by.y }
        : await this.pointOf("drag to", to, "visible");
    let data: object | undefined;
    const stop = session.on("Input.dragIntercepted", (dragged) => {
      data = dragged.data;
    });
    await this.send("Input.setInterceptDrags", { enabled: true });
    await this.mouse({ type: "mousePressed", ...start, button: "left", buttons: 1, clickCount: 1 });
    for (let step = 1; step <= DRAG_STEPS && !data; step++) {
      const along = (axis: "x" | "y") => start[axis] + ((end[axis] - start[axis]) * step) / DRAG_STEPS;
      await this.mouse({ type: "mouseMoved", x: along("x"), y: along("y"), button: "left", buttons: 1 });
    }
    await this.send("Input.setInterceptDrags", { enabled: false }).finally(stop);
    if (data) await this.drop(end, data);
    await this.mouse({ type: "mouseReleased", ...end, button: "left", clickCount: 1 });
  }

  /** Positive `y` scrolls down. */
  async wheel(spot: Spot, { x = 0, y = 0, modifiers = [] }: Partial<Point> & Pick<ClickOptions, "modifiers">) {
    const at = await this.moveTo("scroll", spot, "reachable");
    await this.mouse({ type: "mouseWheel", ...at, deltaX: x, deltaY: y, modifiers: modifierBits(modifiers) });
    await this.settle();
  }

  async dropFiles(spot: Spot, paths: readonly string[]): Promise<void> {
    const at = await this.pointOf("drop files on", spot, "reachable");
    await this.drop(at, { items: [], files: paths, dragOperationsMask: COPY });
  }

  /** "Enter", "Escape", "ArrowDown", "Shift+Tab", "Control+K"; several are pressed one after the other. */
  async press(...chords: string[]): Promise<void> {
    for (const event of chords.flatMap(chordEvents)) await this.input("Input.dispatchKeyEvent", event);
  }

  /** Key by key, where the focus is; "\n" is Enter. */
  type(text: string): Promise<void> {
    return this.press(...text);
  }

  /** At once and without key events, as an input method or an emoji picker does it. */
  insertText(text: string): Promise<void> {
    return this.input("Input.insertText", { text });
  }

  /** Clicks into a field and replaces what it holds. */
  async fill(target: Target, text: string): Promise<void> {
    await this.click(target);
    await this.press("CmdOrCtrl+A");
    await (text ? this.insertText(text) : this.press("Backspace"));
  }

  /** Shows an input method's unfinished text; `insertText` ends the composition, "" cancels it. */
  compose(text: string): Promise<void> {
    return this.input("Input.imeSetComposition", { text, selectionStart: text.length, selectionEnd: text.length });
  }

  /** Resizes the window so that its page has this size. */
  async resize(width: number, height: number): Promise<void> {
    await this.insist(`Cannot resize the page to ${width} × ${height}`, async () => {
      const inner = await this.evaluate<[number, number]>("[innerWidth, innerHeight]");
      if (inner[0] === width && inner[1] === height) return;
      await this.window.whenOpen(({ engine, windowId }) =>
        engine.browser.send("Browser.setContentsSize", { windowId, width, height }),
      );
      throw new Error(`it stays ${inner.join(" × ")}; is that the window's smallest size?`);
    });
    await this.settle();
  }

  /** Loads the page again, and waits for that. */
  async reload(): Promise<void> {
    const origin = await this.evaluate<number>("performance.timeOrigin");
    await this.send("Page.reload");
    await this.waitFor(`performance.timeOrigin !== ${origin} && document.readyState === "complete"`);
  }

  /** Until fonts are in, and what fades or slides has arrived. */
  settle(): Promise<void> {
    return this.ask("settle");
  }

  /** A PNG of the page, or of one target, once that has settled; also written to `file`. */
  async screenshot(file?: string, target?: Target): Promise<Uint8Array> {
    await this.settle();
    const clip = target && { clip: { ...(await this.box(target)), scale: 1 } };
    const { data } = await (await this.inspector()).session.send("Page.captureScreenshot", { ...clip });
    const png = Buffer.from(data, "base64");
    if (file) await mkdir(dirname(file), { recursive: true }).then(() => writeFile(file, png));
    return png;
  }

  /** Uncaught errors, `console.error` calls, policy violations and failed loads since the page opened. */
  async errors(): Promise<string[]> {
    const { session, errors } = await this.inspector();
    if (!this.window.isDestroyed()) await session.evaluate("0"); // what was said before this has arrived
    return [...errors];
  }

  /** Any command of the DevTools protocol, on this page. */
  async send<Result = unknown>(method: string, params?: object): Promise<Result> {
    return (await this.inspector()).session.send(method, params) as Promise<Result>;
  }

  private ask<Name extends keyof Finder>(name: Name, ...values: Rest<Parameters<Finder[Name]>>) {
    const root = this.layer === "shell" ? "shellRoot()" : "document";
    return this.evaluate<Awaited<ReturnType<Finder[Name]>>>(
      `new Promise((offerFinder) => {${finderScript}}).then((finder) => finder.${name}(${root}, ...${JSON.stringify(values)}))`,
    );
  }

  private insist<Value>(what: string, attempt: () => Promise<Value>, ms?: number): Promise<Value> {
    const guarded = () =>
      attempt().catch((error: Error) => {
        if (this.window.isDestroyed()) throw new Hopeless("the window has closed.");
        throw /^(SyntaxError|DOMException)/.test(error.message) ? new Hopeless(error.message) : error;
      });
    return insist(what, guarded, ms).catch(async (error: Error) => {
      const errors = await this.errors().catch(() => []);
      if (errors.length > 0) error.message += `\nThe page's errors:\n${errors.slice(-3).join("\n")}\n`;
      throw error;
    });
  }

  private find(verb: string, target: Target, need: Need, ms?: number) {
    const attempt = async () => {
      const sighting = await this.ask("find", toQuery(target), need);
      if (sighting.kind === "missing") throw new Error(sighting.reason);
      return sighting;
    };
    return this.insist(`Cannot ${verb} ${describeTarget(target)}`, attempt, ms);
  }

  private async pointOf(verb: string, spot: Spot, need: Need): Promise<Point> {
    return isPoint(spot) ? spot : (await this.find(verb, spot, need)).point;
  }

  /** The pointer's arrival may itself move or cover the target, so it is looked for again. */
  private async moveTo(verb: string, spot: Spot, need: Need): Promise<Point> {
    const first = await this.pointOf(verb, spot, need);
    await this.mouse({ type: "mouseMoved", ...first });
    const point = await this.pointOf(verb, spot, need);
    if (point.x !== first.x || point.y !== first.y) await this.mouse({ type: "mouseMoved", ...point });
    return point;
  }

  private async drop(at: Point, data: object): Promise<void> {
    for (const type of ["dragEnter", "dragOver", "drop"])
      await this.input("Input.dispatchDragEvent", { type, ...at, data });
  }

  private mouse(event: object): Promise<void> {
    return this.input("Input.dispatchMouseEvent", event);
  }

  /** Input may close the very window that it goes to. */
  private async input(method: string, params: object): Promise<void> {
    await this.subject.input(method, params).catch((error: unknown) => {
      if (!(error instanceof GoneError)) throw error;
    });
  }
}
