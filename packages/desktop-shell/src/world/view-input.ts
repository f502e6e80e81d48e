// Takes the user's mouse, wheel and text in a page view.

import { modifiersOf } from "../dom-events";
import type { Point } from "../types";
import type { Modifiers, ViewInput } from "../world-messages";

type Send = (input: ViewInput) => void;

const MOUSE_TYPES = { mousedown: "mousePressed", mouseup: "mouseReleased", mousemove: "mouseMoved" } as const;
const OUTSIDE = { x: -1, y: -1 };
/** The share of a wheel's remaining way that one frame covers. */
const GLIDE = 0.3;
const SMALLEST_NOTCH = 40;

function placeIn(box: HTMLElement, { clientX, clientY }: MouseEvent): Point {
  const { x, y } = box.getBoundingClientRect();
  return { x: clientX - x, y: clientY - y };
}

export function takeMouse(box: HTMLElement, keyboard: HTMLElement, send: Send): void {
  const forward = (type: (typeof MOUSE_TYPES)[keyof typeof MOUSE_TYPES], event: MouseEvent, at: Point) => {
    const { button, buttons, detail: clicks } = event;
    send({ kind: "mouse", type, at, button, buttons, clicks, held: modifiersOf(event) });
  };
  // A selection or a drag goes on outside the view.
  box.onpointerdown = ({ pointerId }) => box.setPointerCapture(pointerId);
  for (const name of ["mousedown", "mouseup", "mousemove"] as const)
    box.addEventListener(name, (event) => {
      event.preventDefault();
      if (name === "mousedown") keyboard.focus({ preventScroll: true });
      forward(MOUSE_TYPES[name], event, placeIn(box, event));
    });
  box.onmouseleave = (event) => event.buttons === 0 && forward("mouseMoved", event, OUTSIDE);
  box.oncontextmenu = (event) => {
    event.preventDefault();
    event.stopPropagation();
  };
}

/** The tab jumps by whatever it is sent, so the notch of a mouse wheel is spread over some frames here. */
export function takeWheel(box: HTMLElement, send: Send): void {
  let rest: { at: Point; by: Point; held: Modifiers } | undefined;
  const part = (way: number) => (Math.abs(way) <= 2 ? way : Math.sign(way) * Math.ceil(Math.abs(way) * GLIDE));
  function glide(): void {
    if (!rest) return;
    const by = { x: part(rest.by.x), y: part(rest.by.y) };
    send({ kind: "wheel", ...rest, by });
    rest.by = { x: rest.by.x - by.x, y: rest.by.y - by.y };
    if (rest.by.x === 0 && rest.by.y === 0) rest = undefined;
    else requestAnimationFrame(glide);
  }
  const hear = (event: WheelEvent) => {
    event.preventDefault();
    const turn = { at: placeIn(box, event), by: { x: event.deltaX, y: event.deltaY }, held: modifiersOf(event) };
    const notch = Math.hypot(turn.by.x, turn.by.y) >= SMALLEST_NOTCH && (turn.by.x === 0 || turn.by.y === 0);
    if (!notch || event.ctrlKey || matchMedia("(prefers-reduced-motion)").matches)
      return send({ kind: "wheel", ...turn });
    const before = rest?.by;
    rest = { ...turn, by: { x: turn.by.x + (before?.x ?? 0), y: turn.by.y + (before?.y ?? 0) } };
    if (!before) glide();
  };
  box.addEventListener("wheel", hear, { passive: false });
}

/** What arrives without a key: from an input method, a dead key, a picker of signs. */
export function takeText(keyboard: HTMLTextAreaElement, send: Send): void {
  keyboard.addEventListener("compositionupdate", ({ data }) => send({ kind: "compose", text: data }));
  keyboard.addEventListener("compositionend", ({ data }) => {
    keyboard.value = "";
    send({ kind: data ? "insert" : "compose", text: data });
  });
  keyboard.onbeforeinput = (event) => {
    if (event.isComposing) return;
    event.preventDefault();
    if (event.inputType === "insertText" && event.data) send({ kind: "insert", text: event.data });
  };
}
