// The answers that the user has given so far, and the question that shows.
import type { QuestionAnswer } from "../../shared/transcript";

export interface Sheet {
  readonly page: number;
  readonly answers: readonly (QuestionAnswer | null)[];
  /** The labels chosen on this page, in the order of choosing. */
  readonly picked: readonly string[];
  /** What the field for an answer of one's own holds. */
  readonly own: string;
}

/** A page shows again what was answered on it. */
export function sheetAt(page: number, answers: Sheet["answers"]): Sheet {
  const given = answers[page];
  return {
    page,
    answers,
    picked: given?.kind === "options" ? given.labels : [],
    own: given?.kind === "text" ? given.text : "",
  };
}

/** Turns to the next question without an answer, going round; stays when there is none. */
export function withAnswer(sheet: Sheet, given: QuestionAnswer): Sheet {
  const answers = sheet.answers.with(sheet.page, given);
  const next = [answers.indexOf(null, sheet.page), answers.indexOf(null)].find((page) => page >= 0);
  return sheetAt(next ?? sheet.page, answers);
}

export function withToggled(sheet: Sheet, label: string): Sheet {
  const { picked } = sheet;
  return { ...sheet, picked: picked.includes(label) ? picked.filter((other) => other !== label) : [...picked, label] };
}

export function isUntouched({ answers, picked, own }: Sheet): boolean {
  return answers.every((given) => given === null) && picked.length === 0 && own.trim() === "";
}
