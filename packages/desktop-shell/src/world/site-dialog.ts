// What a site in a page view asks the user.

import type { SiteAnswer, SiteQuestion } from "../world-messages";
import { openDialog } from "./dialog";
import { button, element } from "./elements";
import { isTyping, isWriting, keepWordsFrom, writingEnds } from "./layer";

/** By view. */
const withdrawals = new Map<number, () => void>();

/** A page can ask at any moment: its question waits for the words that the user is writing elsewhere, and takes none. */
export async function askForSite(view: number, question: SiteQuestion): Promise<SiteAnswer> {
  // A view has one question at a time: an earlier one is settled before its entry in the map is
  // replaced.
  withdrawQuestion(view);
  let withdrawn = false;
  // During the wait a withdrawal only sets the flag, which `writingEnds` sees at its next look;
  // `ask` later puts its own function here.
  withdrawals.set(view, () => {
    withdrawn = true;
  });
  // Has to be read before the wait, after which `isWriting` no longer tells that the user was
  // interrupted.
  const unexpected = isWriting() || (isTyping() && question.fields.length > 0);
  await writingEnds(() => withdrawn);
  return withdrawn ? { button: -1, typed: [] } : ask(view, question, unexpected);
}

function ask(
  view: number,
  { title, text, fields, buttons: labels, over }: SiteQuestion,
  unexpected: boolean,
): Promise<SiteAnswer> {
  return new Promise((resolve) => {
    const inputs = fields.map(({ label, value, secret }) =>
      element("input", { value, type: secret ? "password" : "text", ariaLabel: label || text || title }),
    );
    let isOver = false;
    const answer = (index: number) => {
      // Once withdrawn, the entry may already belong to the view's next question, which must keep
      // it.
      if (!isOver) withdrawals.delete(view);
      close();
      // After a withdrawal the promise is already settled, so this second call changes nothing and
      // the button merely closes the dialog.
      resolve({ button: index, typed: inputs.map(({ value }) => value) });
    };
    /** Without the dialog, the rest of a password would end up in the page or the app. */
    const withdraw = () => {
      // With every field as it was at the start, nobody is in the middle of typing, and the dialog
      // can simply go.
      if (inputs.every(({ value }, index) => value === fields[index]?.value)) return answer(-1);
      isOver = true;
      withdrawals.delete(view);
      resolve({ button: -1, typed: [] });
      words.textContent = over;
      // Of two buttons the first stays, as a way to close; Enter in a field does nothing from here
      // on.
      for (const other of buttons) if (other !== buttons[last - 1]) other.remove();
    };
    const last = labels.length - 1;
    const words = element("p", {}, text);
    const buttons = labels.map((label, index) => button(label, index === last ? "accept" : "", () => answer(index)));
    const close = openDialog({
      title,
      className: "message site",
      alone: false,
      unexpected: true,
      body: [
        words,
        ...inputs.map((input, index) => element("label", { className: "row" }, fields[index]?.label ?? "", input)),
      ],
      footer: buttons,
      onKey(event) {
        if (event.key === "Escape") answer(-1);
        if (event.key !== "Enter" || !inputs.some((input) => input.matches(":focus"))) return;
        event.preventDefault();
        if (!isOver) answer(last);
      },
    });
    withdrawals.set(view, withdraw);
    const dialog = buttons[last]?.closest("dialog");
    if (dialog && unexpected) {
      // The focus goes to the dialog itself, so that the rest of a word lands in no field and on
      // no button.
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
