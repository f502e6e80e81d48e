// How what floats takes, keeps and returns the keyboard.
import { type RefObject, useLayoutEffect } from "react";
import { arrowStep } from "../keys";

const FOCUSABLE =
  ':is(button, input, select, summary, textarea, [tabindex]):not(:disabled, [tabindex="-1"], [inert] *)';

/** Where Tab stops inside `box`. A group of radios is one stop: its checked one. */
export function tabStops(box: HTMLElement): HTMLElement[] {
  const chosen = new Set(
    [...box.querySelectorAll<HTMLInputElement>('[type="radio"]:checked')].map((radio) => radio.name),
  );
  const passedOver = (stop: HTMLElement) =>
    stop instanceof HTMLInputElement && stop.type === "radio" && !stop.checked && chosen.has(stop.name);
  return [...box.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (stop) => stop.checkVisibility() && !passedOver(stop),
  );
}

export function markedForFocus(box: HTMLElement): HTMLElement | null {
  return box.querySelector("[data-autofocus]:not(:disabled)");
}

/** Focuses without scrolling, and selects the text of a field that asks for it. */
export function giveFocus(taker: HTMLElement | null | undefined): void {
  taker?.focus({ preventScroll: true });
  if (taker instanceof HTMLInputElement && taker.dataset["autofocus"] === "select") taker.select();
}

/** The place after a step through `count` places, wrapping around; from nowhere (-1) the first or the last. */
export function stepIndex(index: number, step: 1 | -1, count: number): number {
  return index < 0 && step < 0 ? count - 1 : (index + step + count) % count;
}

export function stepFocus(box: HTMLElement, selector: string, step: 1 | -1): void {
  const items = [...box.querySelectorAll<HTMLElement>(selector)];
  const index = items.findIndex((item) => item.matches(":focus"));
  items[stepIndex(index, step, items.length)]?.focus();
}

/** Down and Up move the focus through what `selector` finds in `box`, and scroll nothing. */
export function stepByArrows(
  event: Pick<KeyboardEvent, "key" | "preventDefault">,
  selector: string,
  box: HTMLElement,
): void {
  const step = arrowStep(event);
  if (!step) return;
  event.preventDefault();
  stepFocus(box, selector, step);
}

/** Focuses the next of `items` whose text begins so. The same letter again goes on to the next that begins with it. */
export function focusNamed(items: readonly HTMLElement[], typed: string): void {
  const letters = typed.toLowerCase();
  const [first = ""] = letters;
  const again = letters === first.repeat(letters.length);
  const from = items.findIndex((item) => item.matches(":focus")) + (again ? 1 : 0);
  const inTurn = [...items.slice(Math.max(0, from)), ...items.slice(0, Math.max(0, from))];
  inTurn.find((item) => item.textContent.toLowerCase().startsWith(again ? first : letters))?.focus();
}

/** Gives the focus to what `first` finds when the box appears, and back when it goes, unless the user took it elsewhere. */
export function useBorrowedFocus(
  ref: RefObject<HTMLElement | null>,
  first: (box: HTMLElement) => HTMLElement | null | undefined,
): void {
  useLayoutEffect(() => {
    const box = ref.current;
    if (!box) return;
    const lender = document.activeElement;
    giveFocus(first(box));
    return () => {
      const held = box.contains(document.activeElement) || document.activeElement === document.body;
      if (held && lender instanceof HTMLElement) lender.focus({ preventScroll: true });
    };
  }, [ref, first]);
}
