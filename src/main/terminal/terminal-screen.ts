// A shell tab's output mirrored on a headless emulator, so that the main process knows what the user sees.
import { createRequire } from "node:module";
import type * as Serialize from "@xterm/addon-serialize";
import type * as Unicode11 from "@xterm/addon-unicode11";
import type * as Headless from "@xterm/headless";
import { limitEmulator, writeInPieces } from "../../shared/terminal-emulator";
import { TerminalModes } from "./terminal-modes";

const SCROLLBACK = 2_000;
const SERIALIZED_AT_ONCE = 100;
const TO_ALTERNATE = "\x1b[?1049h";

/** A row that is followed while older rows leave the scrollback. */
export interface RowMark {
  /** Null once the row was erased or left the scrollback itself. */
  row(): number | null;
  dispose(): void;
}

export function withoutBlankEnd(lines: readonly string[]): string[] {
  return lines.slice(0, lines.findLastIndex((line) => line.trim() !== "") + 1);
}

export class TerminalScreen {
  private readonly emulator: Headless.Terminal;
  private readonly serializer: Serialize.SerializeAddon;
  private readonly modes: TerminalModes;
  private parsed = Promise.resolve();
  /** The writes that are not parsed yet. A disposed emulator would never complete them. */
  private readonly pending = new Set<() => void>();

  constructor(cols: number, rows: number) {
    // Loaded with the first tab; tabs open without waiting, so this cannot be an `import()`.
    const require = createRequire(import.meta.url);
    const { Terminal }: typeof Headless = require("@xterm/headless");
    const { SerializeAddon }: typeof Serialize = require("@xterm/addon-serialize");
    const { Unicode11Addon }: typeof Unicode11 = require("@xterm/addon-unicode11");
    this.emulator = new Terminal({ cols, rows, scrollback: SCROLLBACK, allowProposedApi: true, logLevel: "off" });
    this.serializer = new SerializeAddon();
    this.emulator.loadAddon(this.serializer);
    this.emulator.loadAddon(new Unicode11Addon());
    this.emulator.unicode.activeVersion = "11";
    limitEmulator(this.emulator);
    // Where a text links to is for the windows alone, and the emulator follows each linked line as it moves.
    this.emulator.parser.registerOscHandler(8, () => true);
    this.modes = new TerminalModes(this.emulator);
  }

  /** `onParsed` gets the text piece by piece, each at the moment when the screen shows it and nothing later. */
  write(text: string, onParsed: (piece: string) => void): void {
    this.parsed = new Promise((resolve) => {
      this.pending.add(resolve);
      writeInPieces(this.emulator, text, onParsed);
      this.emulator.write("", () => {
        this.pending.delete(resolve);
        resolve();
      });
    });
  }

  /** Hears what a terminal answers when a program asks for its kind or the cursor's place. */
  onAnswer(listener: (answer: string) => void): void {
    this.emulator.onData(listener);
  }

  /** The text that brings a new emulator into this one's state. */
  serialize({ scrollback }: { scrollback: boolean }): string {
    const screens = this.serializer.serialize(scrollback ? {} : { scrollback: 0 });
    // The serializer ends each screen in the present colours, and draws the next as if none were set.
    return screens.replace(TO_ALTERNATE, `\x1b[0m${TO_ALTERNATE}`) + this.modes.serialize();
  }

  /**
   * The same with the scrollback, which takes too long for one go. The steps stand in the emulator's own queue, so no
   * output comes between them, nor between the last and `done`.
   */
  serializeInSteps(done: (state: string) => void): void {
    const { emulator } = this;
    let [text, start] = ["", 0];
    const step = () => {
      const { normal } = emulator.buffer;
      let end = Math.min(start + SERIALIZED_AT_ONCE, normal.baseY);
      while (end < normal.baseY && normal.getLine(end)?.isWrapped) end++;
      if (end <= start) return;
      const range = { start, end: end - 1 };
      text += `${this.serializer.serialize({ range, excludeModes: true, excludeAltBuffer: true })}\x1b[0m\r\n`;
      start = end;
    };
    for (let rows = 0; rows < SCROLLBACK; rows += SERIALIZED_AT_ONCE) emulator.write("", step);
    emulator.write("", () =>
      done(`${text}${"\n".repeat(emulator.rows - 1)}\x1b[H${this.serialize({ scrollback: false })}`),
    );
  }

  /** Resolves when everything written so far is on the screen. */
  settled(): Promise<void> {
    return this.parsed;
  }

  isSettled(): boolean {
    return this.pending.size === 0;
  }

  resize(cols: number, rows: number): void {
    this.emulator.resize(cols, rows);
  }

  /** Empties screen and scrollback but for the cursor's line. */
  clear(): void {
    this.emulator.clear();
  }

  /** Rows count from the oldest one in the scrollback. */
  cursorRow(): number {
    const { baseY, cursorY } = this.emulator.buffer.active;
    return baseY + cursorY;
  }

  /** A full-screen program, such as an editor, shows. */
  isAlternate(): boolean {
    return this.emulator.buffer.active.type === "alternate";
  }

  /** A shell that takes a command says so, and so do other programs while the user edits a line in them. */
  takesLine(): boolean {
    return this.emulator.modes.bracketedPasteMode;
  }

  /** A program keeps a picture here, of which it redraws only what changes. Some, like top, do so on the normal screen. */
  holdsPicture(): boolean {
    return this.isAlternate() || (this.modes.cursorHidden && this.emulator.modes.applicationCursorKeysMode);
  }

  markCursorRow(): RowMark {
    const row = this.cursorRow();
    // The alternate screen has no scrollback, so its rows keep their numbers.
    const marker = this.isAlternate() ? undefined : this.emulator.registerMarker(0);
    if (!marker) return { row: () => row, dispose: () => {} };
    return { row: () => (marker.isDisposed ? null : marker.line), dispose: () => marker.dispose() };
  }

  /** The row's text with the spaces that the program wrote at its end. */
  row(row: number): string {
    return this.emulator.buffer.active.getLine(row)?.translateToString(true) ?? "";
  }

  /** The text of the rows up to `end`, not included; rows that the emulator wrapped are one line. */
  lines(first: number, end: number): string[] {
    const buffer = this.emulator.buffer.active;
    const lines: string[] = [];
    for (let index = Math.max(first, 0); index < Math.min(end, buffer.length); index++) {
      const row = buffer.getLine(index);
      if (!row) continue;
      const start = row.isWrapped ? (lines.pop() ?? "") : "";
      // A wide character that did not fit leaves a never-written cell, which is no space of the line.
      lines.push(start + row.translateToString(true));
    }
    return lines.map((line) => line.trimEnd());
  }

  tail(count: number): string[] {
    return withoutBlankEnd(this.lines(0, Number.POSITIVE_INFINITY)).slice(-count);
  }

  dispose(): void {
    this.emulator.dispose();
    for (const resolve of this.pending) resolve();
  }
}
