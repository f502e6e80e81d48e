// Where a floating box stands against its anchor.

/** The least distance to the window's edges. */
const MARGIN = 8;
const GAP = 4;

type Edges = Pick<DOMRectReadOnly, "left" | "top" | "right" | "bottom">;

export type PopoverAnchor =
  | { readonly kind: "point"; readonly x: number; readonly y: number }
  | { readonly kind: "below" | "above"; readonly rect: Edges; readonly align?: "end" | undefined };

interface Size {
  readonly width: number;
  readonly height: number;
}

interface Position {
  readonly left: number;
  readonly top: number;
}

/**
 * The edges are a snapshot in window coordinates: a page that scrolls afterwards does not move the
 * anchor.
 */
export function anchorBelow(element: Element, align?: "end"): PopoverAnchor {
  return { kind: "below", rect: element.getBoundingClientRect(), align };
}

export function anchorAbove(element: Element, align?: "end"): PopoverAnchor {
  return { kind: "above", rect: element.getBoundingClientRect(), align };
}

export function anchorAtPointer(event: { readonly clientX: number; readonly clientY: number }): PopoverAnchor {
  return { kind: "point", x: event.clientX, y: event.clientY };
}

/**
 * The lower bound is applied last, so a box larger than the window keeps its top left corner in
 * view: 900 high in 600 gives -308, then 8.
 */
export function place(anchor: PopoverAnchor, box: Size, view: Size): Position {
  const { left, top } = wanted(anchor, box, view);
  return {
    left: Math.max(MARGIN, Math.min(left, view.width - box.width - MARGIN)),
    top: Math.max(MARGIN, Math.min(top, view.height - box.height - MARGIN)),
  };
}

function wanted(anchor: PopoverAnchor, box: Size, view: Size): Position {
  if (anchor.kind === "point") return { left: anchor.x, top: anchor.y };
  const { rect } = anchor;
  const fits = (top: number) => top >= MARGIN && top + box.height <= view.height - MARGIN;
  const below = rect.bottom + GAP;
  const above = rect.top - box.height - GAP;
  const [first, other] = anchor.kind === "below" ? [below, above] : [above, below];
  return {
    left: anchor.align === "end" ? rect.right - box.width : rect.left,
    top: !fits(first) && fits(other) ? other : first,
  };
}

/** Moves a fixed box to its place, on whole pixels so that its hairlines stay sharp. */
export function moveTo(box: HTMLElement, anchor: PopoverAnchor): void {
  // The box must already be laid out, since its measured size decides both the flip and the clamp.
  const { left, top } = place(anchor, box.getBoundingClientRect(), { width: innerWidth, height: innerHeight });
  box.style.left = `${Math.round(left)}px`;
  box.style.top = `${Math.round(top)}px`;
}
