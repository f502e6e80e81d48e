// Formulas that are written `\( … \)` and `\[ … \]`, as the nodes that dollar signs make.
import type { Code, Construct, Extension, State, Token } from "micromark-util-types";
import { isBlank, isLineEnd } from "./inline-rules";

declare module "micromark-util-types" {
  /** The names of the dollar signs' own tokens, so that the same nodes come of them. */
  interface TokenTypeMap {
    mathFlow: "mathFlow";
    mathFlowFence: "mathFlowFence";
    mathFlowValue: "mathFlowValue";
    mathText: "mathText";
    mathTextData: "mathTextData";
    mathTextSequence: "mathTextSequence";
  }
}

const BACKSLASH = "\\".charCodeAt(0);
const BACKTICK = "`".charCodeAt(0);
const CLOSING = new Map<Code, number>([
  ["(".charCodeAt(0), ")".charCodeAt(0)],
  ["[".charCodeAt(0), "]".charCodeAt(0)],
]);
const [OPEN_BRACKET, CLOSE_BRACKET] = ["[".charCodeAt(0), "]".charCodeAt(0)];
const BRACKETS = new Set<Code>([...CLOSING].flat());

const COMMAND_OR_INDEX = /\\[a-z]|[_^]\{/i;
const WORD = /\p{L}\p{Ll}{3}|\p{Script=Han}/u;
/** It looks ahead once: tried from each place, a long text without a blank at its end would hold the window. */
const SIGN_OR_ROOM = /[=^_+<>]|^\s(?=.*\S).*\s$/s;

/** The same backslashes also keep brackets as they are, as in `\[1\]`, `\(see below\)` and, within a word, `file\(s\)`. */
function isFormula(written: string, inWord = false): boolean {
  const inside = written.trim().slice(2, -2);
  if (COMMAND_OR_INDEX.test(inside)) return true;
  if (inWord || WORD.test(inside)) return false;
  return written.startsWith("\\(") ? inside.trim() !== "" : SIGN_OR_ROOM.test(inside);
}

/** Not of Chinese, which has no blank before a formula. */
function isLetter(code: Code): boolean {
  return code !== null && code > 0 && /[a-z]/i.test(String.fromCodePoint(code));
}

/** It ends in its paragraph, and holds no code and no other formula: so a text full of openings is read only once. */
const inText: Construct = {
  name: "bracketFormula",
  tokenize(effects, ok, nok) {
    const start = this.now();
    const inWord = isLetter(this.previous);
    let mark: Token;
    let closing: number | undefined;
    const opened: State = (code) => {
      closing = CLOSING.get(code);
      if (closing === undefined) return nok(code);
      effects.consume(code);
      effects.exit("mathTextSequence");
      return between;
    };
    const between: State = (code) => {
      if (code === null || code === BACKTICK) return nok(code);
      if (isLineEnd(code)) {
        effects.enter("lineEnding");
        effects.consume(code);
        effects.exit("lineEnding");
        return between;
      }
      if (code === BACKSLASH) {
        mark = effects.enter("mathTextSequence");
        effects.consume(code);
        return afterBackslash;
      }
      effects.enter("mathTextData");
      return inside(code);
    };
    const inside: State = (code) => {
      if (code === null || code === BACKTICK || code === BACKSLASH || isLineEnd(code)) {
        effects.exit("mathTextData");
        return between(code);
      }
      effects.consume(code);
      return inside;
    };
    const afterBackslash: State = (code) => {
      if (code === closing) {
        effects.consume(code);
        effects.exit("mathTextSequence");
        effects.exit("mathText");
        return isFormula(this.sliceSerialize({ start, end: this.now() }), inWord) ? ok : nok;
      }
      if (BRACKETS.has(code)) return nok(code);
      mark.type = "mathTextData";
      if (code !== BACKSLASH) return inside(code);
      effects.consume(code);
      return inside;
    };
    return (code) => {
      effects.enter("mathText");
      effects.enter("mathTextSequence");
      effects.consume(code);
      return opened;
    };
  },
};

/** A line of its own, or all lines from a `\[` that stands alone: there a sign at a line's start begins no list. */
const inLines: Construct = {
  name: "bracketFormulaLines",
  concrete: true,
  tokenize(effects, ok, nok) {
    const start = this.now();
    let mark: Token;
    let [firstLine, empty, closed] = [true, true, false];
    const opened: State = (code) => {
      if (code !== OPEN_BRACKET) return nok(code);
      effects.consume(code);
      effects.exit("mathFlowFence");
      return between;
    };
    const between: State = (code) => {
      if (code === null || isLineEnd(code)) return lineEnd(code);
      if (code === BACKSLASH) {
        mark = effects.enter("mathFlowFence");
        effects.consume(code);
        return afterBackslash;
      }
      effects.enter("mathFlowValue");
      return inside(code);
    };
    const inside: State = (code) => {
      if (code === null || code === BACKSLASH || isLineEnd(code)) {
        effects.exit("mathFlowValue");
        return between(code);
      }
      if (!isBlank(code)) {
        if (firstLine && closed) return nok(code);
        empty = false;
      }
      effects.consume(code);
      return inside;
    };
    const afterBackslash: State = (code) => {
      if (firstLine && closed) return nok(code);
      if (code === CLOSE_BRACKET) {
        effects.consume(code);
        effects.exit("mathFlowFence");
        closed = true;
        return between;
      }
      empty = false;
      mark.type = "mathFlowValue";
      if (code !== BACKSLASH) return inside(code);
      effects.consume(code);
      return inside;
    };
    const lineEnd: State = (code) => {
      if (firstLine && (closed ? !isFormula(this.sliceSerialize({ start, end: this.now() })) : !empty))
        return nok(code);
      firstLine = false;
      // Whether it ends the paragraph above is all that is asked then.
      if (closed || this.interrupt) return end(code);
      return effects.attempt(nextLine, between, end)(code);
    };
    const end: State = (code) => {
      effects.exit("mathFlow");
      return ok(code);
    };
    return (code) => {
      effects.enter("mathFlow");
      effects.enter("mathFlowFence");
      effects.consume(code);
      return opened;
    };
  },
};

/** Not a line that has left the quote or the item. */
const nextLine: Construct = {
  partial: true,
  tokenize(effects, ok, nok) {
    const begun: State = (code) => (this.parser.lazy[this.now().line] ? nok(code) : ok(code));
    return (code) => {
      if (code === null) return nok(code);
      effects.enter("lineEnding");
      effects.consume(code);
      effects.exit("lineEnding");
      return begun;
    };
  },
};

export const bracketFormulas: Extension = { text: { [BACKSLASH]: inText }, flow: { [BACKSLASH]: inLines } };
