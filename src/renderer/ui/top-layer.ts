// An open modal dialog stands above the whole page and makes it inert. What must show and work over a dialog
// therefore lives in one element, which moves into whichever dialog is on top.
import type { ReactNode } from "react";
import { createPortal } from "react-dom";

const modals: HTMLDialogElement[] = [];
let floats: HTMLElement | undefined;

function placedFloats(): HTMLElement {
  floats ??= Object.assign(document.createElement("div"), { className: "ui-floats" });
  const host = modals.at(-1) ?? document.body;
  if (floats.parentNode !== host) host.append(floats);
  return floats;
}

/** Shows its children, which place themselves with `position: fixed`, over the page and every dialog. */
export function Floating({ children }: { children: ReactNode }) {
  return createPortal(children, placedFloats());
}

/** Opens a dialog as the topmost. Gives the function that closes it and returns the focus. */
export function showModal(dialog: HTMLDialogElement): () => void {
  dialog.showModal();
  modals.push(dialog);
  placedFloats();
  return () => {
    modals.splice(modals.indexOf(dialog), 1);
    placedFloats();
    dialog.close();
  };
}
