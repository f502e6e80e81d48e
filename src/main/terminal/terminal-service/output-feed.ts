// What the windows get of a shell's output: the output itself, or the screen's state where that would be too much.
import { TERMINAL_OUTPUT_LIMIT, type TerminalOutputEvent } from "../../../shared/terminals";
import type { TerminalScreen } from "../terminal-screen";
import { CHARS_PER_MS, PacedOutput } from "./paced-output";

/** Output that gets this far ahead of the windows is a flood. */
const FLOOD_CHARS = TERMINAL_OUTPUT_LIMIT;
const FLOOD_FRAME_MS = 80;
/** Ends any sequence that was begun, and resets the terminal. */
const RESET = "\x18\x1bc";
const MAX_UNFINISHED_CHARS = 4_096;
/** An escape sequence or a character of which the rest is still to come. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are escape sequences
const UNFINISHED = /(?:\x1b(?:\[[0-?]*[ -/]*|[\]P_^][^\x07\x1b]*|[ -/]*)|[\ud800-\udbff])$/;
/** What a program asks a terminal: its kind, the cursor's place, a mode, its size, a colour or a setting. */
const QUESTIONS =
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are escape sequences
  /\x1b(?:\[(?:[>=]?\d*c|\??\d+(?:n|\$p)|>\d*q|1[468]t)|(?:\](?:4;\d+|1[012]);\?|P\$q[^\x1b]*)(?:\x07|\x1b\\))/g;

interface OutputFeedOptions {
  readonly onOutput: (event: TerminalOutputEvent) => void;
  /** Types the answer to a question of the program that no window gets to see. */
  readonly answer: (data: string) => void;
}

export class OutputFeed {
  /** Null once it is too long: its end alone lacks the modes and the rows that were set before. */
  private whole: string | null = "";
  /** So much of it came before the last keys, and waits for no answer any more. */
  private answeredChars = 0;
  private end = "";
  private readonly paced = new PacedOutput((data) => this.options.onOutput({ kind: "data", data }));
  private flood: NodeJS.Timeout | undefined;
  private drawingAll = false;
  private skipped = 0;
  private answers = "";
  /** The answers to the last piece of output, until something is typed. */
  private owed = "";

  constructor(
    private readonly screen: TerminalScreen,
    private readonly options: OutputFeedOptions,
  ) {
    screen.onAnswer((answer) => {
      this.answers += answer;
    });
  }

  /**
   * What a new view starts from: all output, or else the screen, whose scrollback follows as an event. The screen's
   * state holds no questions, so one that still waits is answered here.
   */
  start(): string {
    if (this.whole !== null) {
      const sent = this.whole.slice(0, this.whole.length - this.paced.waitingChars);
      // The view would answer them again, and an editor take that for the user's keys.
      return sent.slice(0, this.answeredChars).replace(QUESTIONS, "") + sent.slice(this.answeredChars);
    }
    this.dropWaiting();
    this.answerOwed();
    if (!this.flood) this.drawAll();
    return this.screen.serialize({ scrollback: false }) + this.unfinished();
  }

  /** Takes a piece of output that the screen has just parsed. */
  add(piece: string): void {
    const fits = this.whole !== null && this.whole.length + piece.length <= TERMINAL_OUTPUT_LIMIT;
    this.whole = fits ? this.whole + piece : null;
    this.end = (this.end + piece).slice(-MAX_UNFINISHED_CHARS);
    const { answers } = this;
    this.answers = "";
    if (!this.flood && this.paced.waitingChars + piece.length <= FLOOD_CHARS) {
      this.owed = answers;
      this.paced.add(piece, answers);
      return;
    }
    if (!this.flood) this.dropWaiting();
    this.owed = answers;
    this.whole = null;
    this.skipped += piece.length;
    this.answerOwed();
    this.flood ??= setInterval(() => this.drawFlood(), FLOOD_FRAME_MS);
  }

  typed(): void {
    this.answeredChars = (this.whole?.length ?? 0) - this.paced.waitingChars;
    this.owed = "";
  }

  cleared(): void {
    const state = this.screen.serialize({ scrollback: true });
    // What the windows have yet to get may hold the prompt, or set a mode.
    if (this.paced.waitingChars > 0) {
      this.draw(state);
      return;
    }
    this.whole = state + this.unfinished();
    this.answeredChars = 0;
    this.options.onOutput({ kind: "clear" });
  }

  dispose(): void {
    clearInterval(this.flood);
    this.paced.drop();
  }

  /** Shows the screen as it is by now, and the scrollback too when the flood is over. */
  private drawFlood(): void {
    const over = this.skipped < FLOOD_FRAME_MS * CHARS_PER_MS && this.screen.isSettled();
    this.skipped = 0;
    if (!over) {
      this.draw(this.screen.serialize({ scrollback: false }));
      return;
    }
    clearInterval(this.flood);
    this.screen.serializeInSteps((state) => {
      this.flood = undefined;
      this.draw(state);
    });
  }

  private drawAll(): void {
    if (this.drawingAll) return;
    this.drawingAll = true;
    this.screen.serializeInSteps((state) => {
      this.drawingAll = false;
      this.draw(state);
    });
  }

  private draw(state: string): void {
    this.whole = null;
    this.dropWaiting();
    this.paced.add(RESET + state + this.unfinished());
  }

  private dropWaiting(): void {
    if (this.paced.waitingChars === 0) return;
    this.owed = this.paced.drop();
    this.answerOwed();
  }

  private unfinished(): string {
    return UNFINISHED.exec(this.end)?.[0] ?? "";
  }

  private answerOwed(): void {
    if (this.owed !== "") this.options.answer(this.owed);
    this.owed = "";
  }
}
