// The frame of every dialog, and the message box.
import type { MessageOptions } from "../types";
import { button, element } from "./elements";
import { guardFirstLook, showModal } from "./layer";
import { closeMenus } from "./menus";

interface DialogParts {
  readonly title: string;
  readonly className: string;
  /** It fills a window that is only there for it. */
  readonly alone: boolean;
  /** It may come while the user does something else. */
  readonly unexpected?: boolean;
  readonly body: readonly Node[];
  readonly footer: readonly Node[];
  onKey(event: KeyboardEvent): void;
}

let lastId = 0;

/** Shows a dialog. Gives the function that closes it. */
export function openDialog({ title, className, alone, unexpected, body, footer, onKey }: DialogParts): () => void {
  // Menus go first, so that none is left open over the dialog or keeps taking keys meant for it.
  closeMenus();
  const dialog = element(
    "dialog",
    { id: `dialog-${++lastId}`, className: `dialog ${className}`, ariaLabel: title },
    element("h2", {}, title),
    ...body,
    element("footer", {}, ...footer),
  );
  dialog.classList.toggle("alone", alone);
  if (unexpected) guardFirstLook(dialog);
  return showModal(dialog, (event) => {
    // Enter and space press the focused button, so both count as answers. Space is exempt while an
    // input has the focus, where it types a character or toggles the checkbox.
    const answers = event.key === "Enter" || (event.key === " " && !dialog.querySelector("input:focus"));
    if (event.key === "Tab") keepFocusInside(dialog, event);
    else if (answers && dialog.hasAttribute("data-fresh")) event.preventDefault();
    else onKey(event);
  });
}

/** Past the last control the focus would leave the page for the browser. */
function keepFocusInside(dialog: HTMLElement, event: KeyboardEvent): void {
  const controls = [...dialog.querySelectorAll<HTMLElement>("button:enabled, input, select, [tabindex='0']")];
  // Controls in a hidden part, such as the closed new folder row, match the selector but cannot
  // take the focus. Counted as stops, they would break the test for the last one.
  const stops = controls.filter((control) => control.checkVisibility());
  // Reversing lets one test serve both directions: the last stop is always the one from which this
  // key would leave the dialog. On any other stop the browser moves the focus itself.
  if (event.shiftKey) stops.reverse();
  if (!stops.at(-1)?.matches(":focus")) return;
  event.preventDefault();
  stops[0]?.focus();
}

export function messageBox(options: Omit<MessageOptions, "title">, alone: boolean, className = ""): Promise<number> {
  return new Promise((resolve) => {
    // `close` is assigned further down, which works because an answer comes only from a click or a
    // key, after `openDialog` has returned.
    const answer = (index: number) => {
      close();
      resolve(index);
    };
    const buttons = options.buttons.map((label, index) => button(label, "", () => answer(index)));
    const close = openDialog({
      title: options.message,
      className: `message ${className}`,
      alone,
      unexpected: className === "",
      body: [element("p", {}, options.detail)],
      footer: buttons,
      onKey({ key }) {
        if (key === "Escape") answer(options.cancel);
        const at = buttons.findIndex((one) => one.matches(":focus"));
        // An index outside the array finds no button, so the focus stops at the ends: from button
        // 0, ArrowLeft looks up -1 and nothing moves.
        if (key === "ArrowLeft" || key === "ArrowRight") buttons[at + (key === "ArrowLeft" ? -1 : 1)]?.focus();
      },
    });
    // The cancelling button starts with the focus, so a plain Enter picks the answer that changes
    // least.
    buttons[options.cancel]?.focus();
  });
}
