// Carries what the user does in a view to its tab.
import { TaskQueue } from "@tolvan-ai/base";
import { latinKey } from "../accelerators";
import type { Session } from "../engine";
import { logAs } from "../failures";
import { edit, isKept, keyEvent, modifierBits } from "../key-events";
import { MAC_COMMANDS } from "../mac-commands";
import { settlesWithin } from "../time-limit";
import type { Point } from "../types";
import type { Chord, KeyStroke, ViewInput } from "../world-messages";
import type { ClipboardPassage } from "./clipboard";
import type { ViewPage } from "./page";
import type { Tab } from "./tab";

const BUTTONS = ["left", "middle", "right", "back", "forward"];
const HELD_BUTTONS = [
  [1, "left"],
  [2, "right"],
  [4, "middle"],
] as const;
const COMMANDS: Readonly<Record<string, string>> = { a: "selectAll", c: "copy", x: "cut", v: "paste", z: "undo" };
const SHIFTED_COMMANDS: Readonly<Record<string, string>> = { v: "pasteAndMatchStyle", z: "redo" };
/** More moves than this are not sent to a page that takes none. */
const MOST_UNANSWERED = 16;
/** A page that is silent this long has left the chord alone. */
const CHORD_WAIT_MS = 700;
/** What a site opens within this time, it opens for the user. */
const RECENT_MS = 5000;

interface InputOptions {
  readonly page: ViewPage;
  readonly clipboard: ClipboardPassage;
  /** One of the user's that the site has left alone. */
  onChord(chord: Chord): void;
}

function macCommandOf(stroke: KeyStroke): string | undefined {
  const held = [stroke.shift && "Shift", stroke.control && "Control", stroke.alt && "Alt", stroke.meta && "Meta"];
  const key = stroke.key.length === 1 ? latinKey(stroke) : stroke.key;
  return MAC_COMMANDS[[...held.filter(Boolean), key].join("+")];
}

export function commandOf(stroke: KeyStroke, platform = process.platform): string | undefined {
  if (stroke.type === "up") return undefined;
  const command = platform === "darwin" ? macCommandOf(stroke) : undefined;
  // A key that types does so by itself.
  if (command) return command.startsWith("insert") ? undefined : command;
  if (stroke.alt) return undefined;
  if (stroke.key === "Insert" && stroke.shift) return "paste";
  if (!(platform === "darwin" ? stroke.meta : stroke.control)) return undefined;
  return (stroke.shift ? SHIFTED_COMMANDS : COMMANDS)[latinKey(stroke)];
}

const isChord = ({ type, key, control, meta, alt }: KeyStroke) =>
  type === "down" && !/^(Control|Meta|Alt|Shift)$/.test(key) && (control || meta || alt || /^F\d/.test(key));

function isTyping(input: ViewInput): boolean {
  if (input.kind !== "key") return input.kind === "compose" || input.kind === "insert";
  const { key, control, meta, alt } = input.stroke;
  return /^([^ ]|Backspace|Shift)$/u.test(key) && !control && !meta && !alt;
}

export class UserInput {
  /** In the pixels of the tab's page. */
  pointer: Point = { x: 0, y: 0 };
  private lastPress = 0;
  private readonly queue = new TaskQueue();
  private readonly unanswered = new Set<Promise<unknown>>();
  /** The user's last ones, until the site has left them alone. */
  private chords: KeyStroke[] = [];

  constructor(private readonly options: InputOptions) {}

  /** `zoom`: of the window's page, in whose pixels the input counts. */
  take(input: ViewInput, zoom: number): void {
    const { page } = this.options;
    if (input.kind === "key" && isKept(input.stroke, (press) => page.emit("key", press))) return;
    if (input.kind === "key" && isChord(input.stroke)) this.chords = [...this.chords.slice(-7), input.stroke];
    const { tab } = page;
    if (!tab || tab.crashed) {
      if (input.kind === "key") this.noteLeftAlone(input.stroke);
      return;
    }
    const moves = input.kind === "wheel" || (input.kind === "mouse" && input.type === "mouseMoved");
    if (moves && this.unanswered.size > MOST_UNANSWERED) return;
    if (!moves) this.notePress(input);
    // Nothing waits for the page's answer but a paste, which later keys must not overtake.
    this.queue.run(async () => this.deliver(tab, input, zoom)).catch(logAs("Failed to pass input to a page"));
  }

  /** A site, or a debugger, can make key events too; only the user's may reach the app. */
  noteLeftAlone(chord: Chord): void {
    const pressed = this.chords.find((one) => one.code === chord.code && modifierBits(one) === modifierBits(chord));
    if (!pressed) return;
    this.chords = this.chords.filter((one) => one !== pressed);
    this.options.onChord(pressed);
  }

  /** Whether what the site opens now is the user's doing, and not that of an agent beside them. */
  isRecent(): boolean {
    return Date.now() - this.lastPress < RECENT_MS && this.lastPress > this.options.page.gestures.lastOfApp;
  }

  /** Settles when the page has taken all input so far. */
  async delivered(): Promise<void> {
    await this.queue.run(async () => {});
    await Promise.all(this.unanswered);
  }

  private notePress(input: ViewInput): void {
    this.lastPress = Date.now();
    const ends = input.kind === "key" ? input.stroke.type === "up" : input.kind === "mouse" && input.buttons === 0;
    if (!ends) this.options.page.gestures.note();
    void this.queue.run(() => this.options.clipboard.expectCopy(isTyping(input)));
  }

  private deliver(tab: Tab, input: ViewInput, zoom: number): Promise<void> | undefined {
    const { session } = tab;
    const send = (method: string, params: object) => this.track(session.send(method, params));
    const inPage = ({ x, y }: Point) => ({ x: x * zoom, y: y * zoom });
    switch (input.kind) {
      case "key":
        return this.strike(session, input.stroke);
      case "mouse": {
        const { type, at, buttons, clicks: clickCount } = input;
        const held = HELD_BUTTONS.find(([bit]) => buttons & bit)?.[1];
        const button = (type === "mouseMoved" ? held : BUTTONS[input.button]) ?? "none";
        this.pointer = inPage(at);
        const where = { ...tab.toInput(this.pointer), modifiers: modifierBits(input.held) };
        return void send("Input.dispatchMouseEvent", { type, ...where, button, buttons, clickCount });
      }
      case "wheel": {
        const { at, by } = input;
        const where = { ...tab.toInput(inPage(at)), modifiers: modifierBits(input.held) };
        return void send("Input.dispatchMouseEvent", { type: "mouseWheel", ...where, deltaX: by.x, deltaY: by.y });
      }
      case "compose": {
        const { text } = input;
        return void send("Input.imeSetComposition", { text, selectionStart: text.length, selectionEnd: text.length });
      }
      case "insert":
        return void send("Input.insertText", { text: input.text });
      case "edit": {
        const run = () => this.track(edit(session, input.command));
        return input.command === "paste" ? this.options.clipboard.lend(run) : void run();
      }
    }
  }

  private strike(session: Session, stroke: KeyStroke): Promise<void> | undefined {
    const command = commandOf(stroke);
    const send = () =>
      this.track(session.send("Input.dispatchKeyEvent", { ...keyEvent(stroke), commands: command && [command] }));
    if (command?.startsWith("paste")) return this.options.clipboard.lend(send);
    const answer = send();
    if (isChord(stroke) && !command)
      void settlesWithin(CHORD_WAIT_MS, answer).then((answered) => answered || this.noteLeftAlone(stroke));
    return undefined;
  }

  private track(command: Promise<unknown>): Promise<unknown> {
    const answer = command.catch(logAs("A page refused input")).finally(() => this.unanswered.delete(answer));
    this.unanswered.add(answer);
    return answer;
  }
}
