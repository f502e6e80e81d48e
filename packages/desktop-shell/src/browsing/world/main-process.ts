// The way from the shell's world in a tab to the main process.
import type { Point } from "../../types";
import type { Spot, TabNotice } from "../messages";

declare const tellShell: (text: string) => void;

let pointer: Point | undefined;

export function tell(notice: TabNotice): void {
  tellShell(JSON.stringify(notice));
}

export function notePointer({ clientX, clientY }: MouseEvent): void {
  pointer = { x: clientX, y: clientY };
}

export function spotOf(x: number, y: number): Spot {
  if (window === window.top) return { x, y, from: "corner" };
  return { x: x - (pointer?.x ?? x), y: y - (pointer?.y ?? y), from: "pointer" };
}
