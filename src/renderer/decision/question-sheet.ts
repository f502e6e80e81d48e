// The answers that the user has given so far, and the question that shows.
import type { QuestionAnswer } from "../../shared/transcript";

interface Begun {
  /** The labels chosen on the page, in the order of choosing. */
  readonly picked: readonly string[];
  /** What the field for an answer of one's own holds. */
  readonly own: string;
}

export interface Sheet extends Begun {
  readonly page: number;
  readonly answers: readonly (QuestionAnswer | null)[];
  /** What stood on the pages that the user turned without answering. */
  readonly left: ReadonlyMap<number, Begun>;
}

/** A page shows again what was begun or answered on it. */
export function sheetAt(page: number, answers: Sheet["answers"], left: Sheet["left"] = new Map()): Sheet {
  const given = answers[page];
  const answered = {
    picked: given?.kind === "options" ? given.labels : [],
    own: given?.kind === "text" ? given.text : "",
  };
  return { page, answers, left, ...(left.get(page) ?? answered) };
}

export function turnedTo({ answers, picked, own, ...sheet }: Sheet, page: number): Sheet {
  return sheetAt(page, answers, new Map(sheet.left).set(sheet.page, { picked, own }));
}

/** Turns to the next question without an answer, going round; stays when there is none. */
export function withAnswer(sheet: Sheet, given: QuestionAnswer): Sheet {
  const answers = sheet.answers.with(sheet.page, given);
  const next = [answers.indexOf(null, sheet.page), answers.indexOf(null)].find((page) => page >= 0);
  const left = new Map([...sheet.left].filter(([page]) => page !== sheet.page));
  return sheetAt(next ?? sheet.page, answers, left);
}

export function withToggled(sheet: Sheet, label: string): Sheet {
  const { picked } = sheet;
  return { ...sheet, picked: picked.includes(label) ? picked.filter((other) => other !== label) : [...picked, label] };
}

/** What is ticked on the page, with what the user has written beside it: an answer holds labels or a text, not both. */
export function tickedAnswer({ picked, own }: Begun): QuestionAnswer {
  const words = own.trim();
  return words ? { kind: "text", text: [...picked, words].join("; ") } : { kind: "options", labels: picked };
}

export function isUntouched({ answers, left, ...shown }: Sheet): boolean {
  const blank = ({ picked, own }: Begun) => picked.length === 0 && own.trim() === "";
  return answers.every((given) => given === null) && [shown, ...left.values()].every(blank);
}
