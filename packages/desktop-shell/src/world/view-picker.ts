// The calendars, clocks and palettes of a site's fields. The engine draws them where nobody sees them, so that of an
// unseen field of the same kind opens over the view.
import type { Point } from "../types";
import type { Picked, PickedField } from "../world-messages";
import { element } from "./elements";

const WITH_PICKER = ["date", "time", "month", "week", "datetime-local", "color"];

export class ViewPicker {
  private field: HTMLInputElement | undefined;

  constructor(
    private readonly box: HTMLElement,
    private readonly send: (picked: Picked) => void,
  ) {}

  open({ x, y }: Point, { width, height, type, value, ...limits }: PickedField): void {
    this.field?.remove();
    if (!WITH_PICKER.includes(type)) return;
    const field = element("input", { type, tabIndex: -1, ariaHidden: "true", ...limits, value });
    const { left, top } = this.box.getBoundingClientRect();
    const px = (length: number) => `${length}px`;
    Object.assign(field.style, { left: px(x - left), top: px(y - top), width: px(width), height: px(height) });
    for (const event of ["input", "change"] as const)
      field.addEventListener(event, () => this.send({ event, value: field.value }));
    this.box.append(field);
    this.field = field;
    // Before it has been drawn, its place is unknown, and a calendar would open in the window's corner.
    requestAnimationFrame(() => requestAnimationFrame(() => field.isConnected && field.showPicker()));
  }
}
