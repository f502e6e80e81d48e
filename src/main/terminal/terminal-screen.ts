// A shell tab's output mirrored on a headless emulator, so that the main process knows what the user sees.
import { createRequire } from "node:module";
import type * as Headless from "@xterm/headless";
import { WRITE_CHARS } from "../../shared/terminals";

const SCROLLBACK = 2_000;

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
  private parsed = Promise.resolve();
  /** The writes that are not parsed yet. A disposed emulator would never complete them. */
  private readonly pending = new Set<() => void>();

  constructor(cols: number, rows: number) {
    // Loaded with the first tab; tabs open without waiting, so this cannot be an `import()`.
    const { Terminal }: typeof Headless = createRequire(import.meta.url)("@xterm/headless");
    this.emulator = new Terminal({ cols, rows, scrollback: SCROLLBACK, allowProposedApi: true, logLevel: "off" });
  }

  write(text: string): void {
    this.parsed = new Promise((resolve) => {
      this.pending.add(resolve);
      let rest = text;
      for (; rest.length > WRITE_CHARS; rest = rest.slice(WRITE_CHARS)) this.emulator.write(rest.slice(0, WRITE_CHARS));
      this.emulator.write(rest, () => {
        this.pending.delete(resolve);
        resolve();
      });
    });
  }

  /** Resolves when everything written so far is on the screen. */
  settled(): Promise<void> {
    return this.parsed;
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
