// What a program sets in a terminal and the emulator's serializer leaves out.
import type { Terminal } from "@xterm/headless";

const CURSOR_SHOWN = 25;
const MOUSE_ENCODINGS = [1006, 1016];

export class TerminalModes {
  cursorHidden = false;
  private mouseEncoding = "";
  private cursorShape = "";
  /** The rows that scroll, for each of the two screens. */
  private readonly regions = new Map<string, string>();

  constructor(private readonly emulator: Terminal) {
    const { parser, buffer } = emulator;
    /** The handler only listens: the emulator still acts on the sequence. */
    function on(id: Parameters<typeof parser.registerCsiHandler>[0], listener: (values: number[]) => void): void {
      parser.registerCsiHandler(id, (values) => {
        listener(values.flat());
        return false;
      });
    }
    on({ prefix: "?", final: "h" }, (modes) => this.switched(modes, true));
    on({ prefix: "?", final: "l" }, (modes) => this.switched(modes, false));
    on({ intermediates: " ", final: "q" }, ([shape = 0]) => {
      this.cursorShape = `\x1b[${shape} q`;
    });
    on({ final: "r" }, (rows) => this.regions.set(buffer.active.type, `\x1b[${rows.join(";")}r`));
    on({ intermediates: "!", final: "p" }, () => this.reset());
    parser.registerEscHandler({ final: "c" }, () => {
      this.reset();
      this.mouseEncoding = "";
      return false;
    });
    buffer.onBufferChange(() => this.regions.delete("alternate"));
    emulator.onResize(() => this.regions.clear());
  }

  /** Sets them in another emulator. The cursor is placed last: a region moves it, and so does a full last row. */
  serialize(): string {
    const { type, cursorX, cursorY } = this.emulator.buffer.active;
    const region = this.regions.get(type) ?? "";
    const row = region === "" ? "" : `\x1b[${cursorY + 1}d`;
    // Past the last column the cursor waits to wrap, which no movement brings about.
    const column = cursorX < this.emulator.cols || region !== "" ? `\x1b[${cursorX + 1}G` : "";
    const shown = `\x1b[?${CURSOR_SHOWN}${this.cursorHidden ? "l" : "h"}`;
    return this.mouseEncoding + this.cursorShape + shown + region + row + column;
  }

  private switched(modes: readonly number[], on: boolean): void {
    for (const mode of modes) {
      if (mode === CURSOR_SHOWN) this.cursorHidden = !on;
      else if (MOUSE_ENCODINGS.includes(mode)) this.mouseEncoding = on ? `\x1b[?${mode}h` : "";
    }
  }

  private reset(): void {
    this.cursorHidden = false;
    this.cursorShape = "";
    this.regions.clear();
  }
}
