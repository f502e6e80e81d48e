// What both terminal emulators, a window's and the main process's, hold to: no text that a program shows keeps them busy.

/** An emulator parses one write without a pause: this much fits into a frame even when it is all line breaks. */
const WRITE_CHARS = 16_384;
/** Any sequence but those that move the cursor, erase within a line, colour or ask may take it a millisecond. */
const MANY_SEQUENCES =
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are escape sequences
  /^(?:[^\x1b\x80-\x9f]*(?:\x1b(?:\[[\d;:]*[A-HKPXcdmn]|\([0B])[^\x1b\x80-\x9f]*)*[\x1b\x80-\x9f](?!\[[\d;:]*[A-HKPXcdmn]|\([0B])){9}/;
/** The sequences that an emulator follows as often as they say: for rows, and for columns. */
const ROW_REPEATS = "LMST";
const COLUMN_REPEATS = "IZb";
/** Nothing that people write piles up more on a letter, and drawing thousands takes a window minutes. */
const MAX_MARKS = 16;

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are escape sequences
const REPORT = /^(?:\x1b(?:\[[?>]?[\d;]*(?:[Rcnt]|\$y)|\[[IO]|[\]P][^\x07\x1b]*(?:\x07|\x1b\\)))+$/;

interface Sequence {
  readonly params: Int32Array;
}

/** The parts behind the emulator's own interface, which shows numbers but lets nobody change them. */
interface Core {
  registerCsiHandler(id: { prefix?: string; final: string }, handler: (sequence: Sequence) => boolean): unknown;
  /** Gives a character's properties: whether it joins the one before, its width (two bits), and a number that we keep. */
  readonly unicodeService: { charProperties(character: number, before: number): number };
}

interface Emulator {
  readonly rows: number;
  readonly cols: number;
  readonly buffer: { readonly active: { readonly cursorX: number; readonly cursorY: number } };
}

function isCore(value: unknown): value is Core {
  return typeof value === "object" && value !== null && "registerCsiHandler" in value && "unicodeService" in value;
}

/** Called before anything is written. */
export function limitEmulator(emulator: Emulator): void {
  const core = "_core" in emulator ? emulator._core : undefined;
  if (!isCore(core)) throw new Error("This terminal emulator cannot be limited.");

  for (const final of ROW_REPEATS + COLUMN_REPEATS) {
    core.registerCsiHandler({ final }, ({ params }) => {
      params[0] = Math.min(params[0] ?? 0, ROW_REPEATS.includes(final) ? emulator.rows : emulator.cols);
      return false;
    });
  }

  // Asked to erase up to the last cell of a new screen, the emulator fails for good. That is the whole screen.
  for (const id of [{ final: "J" }, { prefix: "?", final: "J" }]) {
    core.registerCsiHandler(id, ({ params }) => {
      const { cursorX, cursorY } = emulator.buffer.active;
      if (params[0] === 1 && cursorX >= emulator.cols - 1 && cursorY === emulator.rows - 1) params[0] = 2;
      return false;
    });
  }

  const { unicodeService } = core;
  const propertiesOf = unicodeService.charProperties.bind(unicodeService);
  unicodeService.charProperties = (character, before) => {
    const properties = propertiesOf(character, before);
    if ((properties & 1) === 0) return properties;
    const marks = (before >> 3) + 1;
    // One too many gets a cell of its own.
    return marks > MAX_MARKS ? 1 << 1 : properties | (marks << 3);
  };
}

/** The start of a text: as much as an emulator may be given at once. */
export function firstPiece(text: string, most = WRITE_CHARS): string {
  const piece = text.slice(0, most);
  return MANY_SEQUENCES.exec(piece)?.[0].slice(0, -1) ?? piece;
}

/** The emulator rests between the pieces when they take long. `onParsed` gets each at the moment when it is on the screen. */
export function writeInPieces(
  emulator: { write(text: string, parsed: () => void): void },
  text: string,
  onParsed?: (piece: string) => void,
): void {
  for (let rest = text; rest !== ""; ) {
    const piece = firstPiece(rest);
    rest = rest.slice(piece.length);
    emulator.write(piece, () => onParsed?.(piece));
  }
}

/** Whether an emulator sent it by itself: answers about its cursor, kind and colours, and changes of focus. */
export function isReport(data: string): boolean {
  return REPORT.test(data);
}
