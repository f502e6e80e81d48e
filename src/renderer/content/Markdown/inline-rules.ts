// Rules that the tokenizer tries before its own, inside a paragraph, a heading or a cell.
import type { Code, Construct, Effects, Extension, State, TokenizeContext } from "micromark-util-types";

/** Pairing marks costs the square of their number, and each word after an open bracket looks back to it. */
const MOST_MARKS = 300;
const MOST_EVENTS = 6000;
const MARKS = "*_~[]<";
/** Marks in a longer row are a line or a blank to fill in. */
const LONGEST_RUN = 12;

const DOLLAR = "$".charCodeAt(0);
const BACKTICK = "`".charCodeAt(0);
/** The tokenizer's codes for line ends are this and lower. */
const LINE_ENDS = -3;
const SPACE = " ".charCodeAt(0);

/** Each block has a tokenizer of its own. */
const marksSeen = new WeakMap<TokenizeContext, number>();

/** The rest of a block that is over a bound is plain text, and so is a long row of one mark. */
const bounded: Construct = {
  tokenize(effects, ok, nok) {
    return (mark) => {
      effects.enter("data");
      return run(effects, mark, (length) => {
        if (length > LONGEST_RUN) return endData(effects, ok);
        const seen = (marksSeen.get(this) ?? 0) + Math.ceil(length / 2);
        marksSeen.set(this, seen);
        return seen > MOST_MARKS ? endData(effects, plainRest(effects, ok)) : nok;
      })(mark);
    };
  },
};

/** Tried at each word, for words need no marks to pile up. */
const overlong: Construct = {
  tokenize(effects, ok, nok) {
    return this.events.length > MOST_EVENTS ? plainRest(effects, ok) : nok;
  },
};

/** The parser takes anything between two dollar signs for math, prices and variables too. */
const plainDollars: Construct = {
  tokenize: (effects, ok, nok) =>
    effects.check(formula, nok, (code) => {
      effects.enter("data");
      return run(effects, DOLLAR, () => endData(effects, ok))(code);
    }),
};

/** Between single dollar signs it has no blank at either end and no digit after it. It never ends inside code. */
const formula: Construct = {
  partial: true,
  tokenize(effects, ok, nok) {
    let size = 0;
    let openCode = 0;
    const inside: State = (code) => {
      if (code === null) return nok(code);
      if (code === DOLLAR) return run(effects, DOLLAR, closing(this.previous))(code);
      if (code === BACKTICK) return run(effects, BACKTICK, afterBackticks)(code);
      effects.consume(code);
      return inside;
    };
    const afterBackticks = (length: number) => {
      if (openCode === 0 || openCode === length) openCode = length - openCode;
      return inside;
    };
    const closing = (before: Code) => (length: number, next: Code) => {
      if (length !== size) return inside;
      return openCode > 0 || (size === 1 && (isBlank(before) || isDigit(next))) ? nok : endData(effects, ok);
    };
    effects.enter("data");
    return run(effects, DOLLAR, (length, next) => {
      size = length;
      return size === 1 && isBlank(next) ? nok : inside;
    });
  },
};

export const inlineRules: Extension = {
  text: {
    ...Object.fromEntries([...MARKS].map((mark) => [mark.charCodeAt(0), bounded])),
    [BACKTICK]: { ...bounded, previous: beginsBackticks },
    null: overlong,
    [DOLLAR]: [bounded, plainDollars],
  },
};

/** Where one rule is tried, all are, and code must not begin in the middle of a row. */
function beginsBackticks(this: TokenizeContext, before: Code): boolean {
  return before !== BACKTICK || this.events.at(-1)?.[1].type === "characterEscape";
}

/** Takes every `mark` in a row, and goes on with the state that `after` names. */
function run(effects: Effects, mark: Code, after: (length: number, next: Code) => State): State {
  let length = 0;
  return function inRun(code) {
    if (code !== mark) return after(length, code)(code);
    length += 1;
    effects.consume(code);
    return inRun;
  };
}

/** Line ends need tokens of their own: by them the tokenizer puts the lines back into their quotes and items. */
function plainRest(effects: Effects, ok: State): State {
  const between: State = (code) => {
    if (code === null) return ok(code);
    if (!isLineEnd(code)) {
      effects.enter("data");
      return inLine(code);
    }
    effects.enter("lineEnding");
    effects.consume(code);
    effects.exit("lineEnding");
    return between;
  };
  const inLine: State = (code) => {
    if (code === null || isLineEnd(code)) return endData(effects, between)(code);
    effects.consume(code);
    return inLine;
  };
  return between;
}

function endData(effects: Effects, ok: State): State {
  effects.exit("data");
  return ok;
}

/** Tabs and line ends have codes below zero. */
export function isBlank(code: Code): boolean {
  return code === null || code <= SPACE;
}

export function isLineEnd(code: number): boolean {
  return code <= LINE_ENDS;
}

function isDigit(code: Code): boolean {
  return code !== null && code > 0 && /\d/.test(String.fromCharCode(code));
}
