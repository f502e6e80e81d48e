// Follows the Enter key that is to send a field's form, and tells what kept it back.
import { elementText } from "../methods";
import { isControl, short, targetOf } from "./elements";

const FOLLOWED = ["keydown", "keypress", "invalid", "click", "submit", "keyup"];

/** Gives the function that says, once the key has come, why the form was not sent. */
export function followEnter(form: HTMLFormElement): () => string | null {
  const over = new AbortController();
  const heard = new Map<string, Event>();
  let complaint: string | undefined;
  const isTaken = () => ["keydown", "keypress"].some((type) => heard.get(type)?.defaultPrevented !== false);
  // The engine clicks the first submit button, and some pages listen for that alone.
  const isSent = () => heard.has("click") || heard.has("submit");
  const button = [...form.elements].find((one) => one.matches("button:default, [type=submit]:default"));
  const hear = (event: Event) => {
    heard.set(event.type, event);
    const { target } = event;
    if (event.type === "invalid" && target instanceof Element && isControl(target))
      complaint ??= `${elementText(targetOf(target))} says “${short(target.validationMessage)}”`;
    // Of several fields without a button, the key sends none.
    if (event.type === "keyup" && !button && !isTaken() && !isSent()) form.requestSubmit();
  };
  const root = form.getRootNode();
  for (const type of FOLLOWED) root.addEventListener(type, hear, { capture: true, signal: over.signal });

  return () => {
    over.abort();
    if (complaint !== undefined) return complaint;
    if (isSent()) return null;
    return button && !isTaken()
      ? `${elementText(targetOf(button))} is disabled.`
      : "the page took the Enter key for itself.";
  };
}
