/*
 * Turns pointer drags and arrow keys on a separator into panel widths. A press measures the parent
 * and notes where the pointer would be at width zero; moves report clamped widths from there, and
 * the loss of the pointer capture hands over the last one. Arrow keys hand over a width at once,
 * without a drag.
 */
import { type KeyboardEvent, type PointerEvent, useRef } from "react";
import { MAX_PANE_WIDTH } from "../../shared/panes";
import { useT } from "../i18n";
import { clampWidth, MIN_PANEL_WIDTH } from "./panel-width";

const KEY_STEP = 16;
/**
 * The edge is on the left, so moving it left widens the panel.
 */
const KEY_STEPS: Readonly<Record<string, number>> = { ArrowLeft: KEY_STEP, ArrowRight: -KEY_STEP };

interface ResizeEdgeProps {
  readonly width: number | null;
  /** Told every width on the way. */
  readonly onDrag: (width: number) => void;
  readonly onDone: (width: number) => void;
}

/** The strip over the left border of the element it stands in, which it measures. */
export function ResizeEdge({ width, onDrag, onDone }: ResizeEdgeProps) {
  const t = useT();
  const drag = useRef<{ readonly leftmost: number; width: number } | null>(null);

  function press(event: PointerEvent<HTMLElement>): void {
    if (event.button !== 0) return;
    const start = measure(event.currentTarget);
    // Pressed at 900 on a panel 400 wide, leftmost is 1300; a move to 880 then gives 420, before
    // clamping.
    drag.current = { leftmost: start + event.clientX, width: clampWidth(start, innerWidth) };
    event.currentTarget.setPointerCapture(event.pointerId);
    // Or the drag would select the text it passes.
    event.preventDefault();
  }

  function move(event: PointerEvent): void {
    if (!drag.current) return;
    drag.current.width = clampWidth(drag.current.leftmost - event.clientX, innerWidth);
    onDrag(drag.current.width);
  }

  // Runs after a release as well as a cancelled drag. With the ref cleared, mere hovering changes
  // nothing.
  function end(): void {
    if (drag.current) onDone(drag.current.width);
    drag.current = null;
  }

  function step(event: KeyboardEvent<HTMLElement>): void {
    const by = KEY_STEPS[event.key];
    if (!by || event.altKey) return;
    event.preventDefault();
    onDone(clampWidth(measure(event.currentTarget) + by, innerWidth));
  }

  return (
    <hr
      className="panel-edge"
      tabIndex={0}
      aria-orientation="vertical"
      aria-label={t("panel.resize")}
      aria-valuenow={width ?? undefined}
      aria-valuemin={MIN_PANEL_WIDTH}
      aria-valuemax={MAX_PANE_WIDTH}
      onPointerDown={press}
      onPointerMove={move}
      onPointerUp={move}
      onLostPointerCapture={end}
      onKeyDown={step}
    />
  );
}

function measure(edge: HTMLElement): number {
  return edge.parentElement?.offsetWidth ?? MIN_PANEL_WIDTH;
}
