// The empty boxes over which the main process lays a tab's page and its DevTools, and the split between them.
import {
  type KeyboardEvent,
  type PointerEvent,
  type RefObject,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
} from "react";
import type { BrowserBounds, PageBounds } from "../../../shared/browser";
import type { DevtoolsDock } from "../../../shared/settings";
import { useT } from "../../i18n";
import { request } from "../../request";
import { useOverlayOpen, useReport } from "../../ui";

/** Of DevTools, and of the page beside them. */
const LEAST_SIZE = 160;
const KEY_STEP = 16;

const AXES = {
  right: { length: "width", position: "clientX", grow: "ArrowLeft", shrink: "ArrowRight", line: "vertical" },
  bottom: { length: "height", position: "clientY", grow: "ArrowUp", shrink: "ArrowDown", line: "horizontal" },
} as const;

type Box = RefObject<HTMLDivElement | null>;

interface PageAreaProps {
  readonly page: Box;
  readonly sessionId: string;
  readonly devtools: boolean;
  readonly dock: DevtoolsDock;
}

export function PageArea({ page, sessionId, devtools, dock }: PageAreaProps) {
  const report = useReport();
  const tools = useRef<HTMLDivElement>(null);
  const [dragged, setDragged] = useState<number | null>(null);
  usePlacement(sessionId, page, tools);
  const noteChord = useKeyboardBack();
  const size = dragged ?? dock[AXES[dock.side].length];

  async function save(wanted: number): Promise<void> {
    setDragged(wanted);
    await request("browser.setDock", { side: dock.side, size: wanted }).catch(report);
    // A held arrow key may have moved on since.
    setDragged((shown) => (shown === wanted ? null : shown));
  }

  // A box hands the focus on to the view that covers it, which has a name of its own.
  const covered = { "data-shell-view": true, tabIndex: 0, onKeyDown: noteChord };
  return (
    <div className="browser-area" data-side={dock.side}>
      <div className="browser-page" ref={page} data-pane-keyboard {...covered} />
      {devtools && (
        <>
          <Split side={dock.side} size={size} tools={tools} onDrag={setDragged} onDone={save} />
          <div className="browser-devtools" ref={tools} style={{ flexBasis: size ?? "40%" }} {...covered} />
        </>
      )}
    </div>
  );
}

/** Looks on every frame, since nothing tells of a box that moves without changing its size. */
function usePlacement(sessionId: string, page: Box, tools: Box): void {
  const report = useReport();
  // A view is drawn above the window's page, and so would hide a menu or a dialog.
  const covered = useOverlayOpen();
  const failed = useEffectEvent(report);
  useEffect(() => {
    if (covered) return;
    const place = (bounds: BrowserBounds | null) => void request("browser.place", { sessionId, bounds }).catch(failed);
    let sent = "";
    let frame = 0;
    function measure(): void {
      const box = boundsOf(page.current);
      const bounds = box && { page: box, devtools: boundsOf(tools.current) };
      if (JSON.stringify(bounds) !== sent) place(bounds);
      sent = JSON.stringify(bounds);
      frame = requestAnimationFrame(measure);
    }
    measure();
    return () => {
      cancelAnimationFrame(frame);
      place(null);
    };
  }, [sessionId, covered, page, tools]);
}

/**
 * A chord that a site leaves alone arrives at its box, and may open a dialog. That cannot give the keyboard back to a
 * view which it has taken off the screen.
 */
function useKeyboardBack(): (event: KeyboardEvent<HTMLElement>) => void {
  const covered = useOverlayOpen();
  const lender = useRef<HTMLElement | null>(null);
  useEffect(() => {
    if (covered) return;
    if (document.activeElement === document.body) lender.current?.focus();
    lender.current = null;
  }, [covered]);
  return (event) => {
    lender.current = event.currentTarget;
  };
}

function boundsOf(element: HTMLElement | null): PageBounds | null {
  const box = element?.getBoundingClientRect();
  return box?.width ? { x: box.x, y: box.y, width: box.width, height: box.height } : null;
}

interface SplitProps {
  readonly side: DevtoolsDock["side"];
  readonly size: number | null;
  readonly tools: Box;
  readonly onDrag: (size: number) => void;
  readonly onDone: (size: number) => void;
}

function Split({ side, size, tools, onDrag, onDone }: SplitProps) {
  const t = useT();
  const axis = AXES[side];
  const drag = useRef<{ readonly farEdge: number; size: number } | null>(null);
  const lengthOf = (element: HTMLElement | null | undefined) => element?.getBoundingClientRect()[axis.length];
  const present = () => lengthOf(tools.current) ?? LEAST_SIZE;
  const bounded = (wanted: number) =>
    Math.max(LEAST_SIZE, Math.round(Math.min(wanted, (lengthOf(tools.current?.parentElement) ?? 0) - LEAST_SIZE)));

  function press(event: PointerEvent<HTMLElement>): void {
    if (event.button !== 0) return;
    drag.current = { farEdge: present() + event[axis.position], size: bounded(present()) };
    event.currentTarget.setPointerCapture(event.pointerId);
    event.preventDefault();
  }

  function move(event: PointerEvent): void {
    if (!drag.current) return;
    drag.current.size = bounded(drag.current.farEdge - event[axis.position]);
    onDrag(drag.current.size);
  }

  function end(): void {
    if (drag.current) onDone(drag.current.size);
    drag.current = null;
  }

  function step(event: KeyboardEvent): void {
    if (event.key !== axis.grow && event.key !== axis.shrink) return;
    event.preventDefault();
    onDone(bounded(present() + (event.key === axis.grow ? KEY_STEP : -KEY_STEP)));
  }

  return (
    <hr
      className="browser-split"
      tabIndex={0}
      aria-orientation={axis.line}
      aria-label={t("browser.resizeDevtools")}
      aria-valuenow={size ?? undefined}
      aria-valuemin={LEAST_SIZE}
      onPointerDown={press}
      onPointerMove={move}
      onPointerUp={move}
      onLostPointerCapture={end}
      onKeyDown={step}
    />
  );
}
