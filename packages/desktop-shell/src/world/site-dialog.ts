// What a site in a page view asks the user.

import type { SiteAnswer, SiteQuestion } from "../world-messages";
import { openDialog } from "./dialog";
import { button, element } from "./elements";
import { isTyping, isWriting, keepWordsFrom, writingEnds } from "./layer";

/** By view. */
const withdrawals = new Map<number, () => void>();

/** A page can ask at any moment: its question waits for the words that the user is writing elsewhere, and takes none. */
export async function askForSite(view: number, question: SiteQuestion): Promise<SiteAnswer> {
  withdrawQuestion(view);
  let withdrawn = false;
  withdrawals.set(view, () => {
    withdrawn = true;
  });
  const unexpected = isWriting() || (isTyping() && question.fields.length > 0);
  await writingEnds(() => withdrawn);
  return withdrawn ? { button: -1, typed: [] } : ask(view, question, unexpected);
}

function ask(
  view: number,
  { title, text, fields, buttons: labels }: SiteQuestion,
  unexpected: boolean,
): Promise<SiteAnswer> {
  return new Promise((resolve) => {
    const inputs = fields.map(({ label, value, secret }) =>
      element("input", { value, type: secret ? "password" : "text", ariaLabel: label || text || title }),
    );
    const answer = (index: number) => {
      withdrawals.delete(view);
      close();
      resolve({ button: index, typed: inputs.map(({ value }) => value) });
    };
    const last = labels.length - 1;
    const buttons = labels.map((label, index) => button(label, index === last ? "accept" : "", () => answer(index)));
    const close = openDialog({
      title,
      className: "message site",
      alone: false,
      body: [
        element("p", {}, text),
        ...inputs.map((input, index) => element("label", { className: "row" }, fields[index]?.label ?? "", input)),
      ],
      footer: buttons,
      onKey(event) {
        if (event.key === "Escape") answer(-1);
        if (event.key !== "Enter" || !inputs.some((input) => input.matches(":focus"))) return;
        event.preventDefault();
        answer(last);
      },
    });
    withdrawals.set(view, () => answer(-1));
    const dialog = buttons[last]?.closest("dialog");
    if (dialog && unexpected) {
      keepWordsFrom(dialog);
      return;
    }
    (inputs[0] ?? buttons[last])?.focus();
    inputs[0]?.select();
  });
}

export function withdrawQuestion(view: number): void {
  withdrawals.get(view)?.();
}
