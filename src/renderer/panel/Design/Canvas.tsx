// The surface on which the artboards stand, and what the pointer and the keys do there.
import {
  type KeyboardEvent,
  type PointerEvent,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { CANVAS_REACH, type DesignTheme } from "../../../shared/design";
import { useT } from "../../i18n";
import type { DesignDraft } from "../../panel-drafts";
import { Empty, stepIndex } from "../../ui";
import { Artboard, type ArtboardEvents } from "./Artboard";
import { boardKey, type Pick } from "./draft";
import {
  afterWheel,
  approaching,
  type CanvasView,
  inSight,
  liveBoards,
  onScreen,
  type PlacedBoard,
  type Point,
  revealing,
} from "./layout";
import type { Boards, Viewing } from "./use-canvas";
import "./Canvas.css";

/** Pages start and end only once the view has stood still this long: doing so on the way would make it stutter. */
const REST_MS = 120;
/** How far above its artboard a label reaches, in screen pixels. */
const LABEL_REACH = 32;
/** In screen pixels. */
const KEY_PAN = 80;
/** In canvas pixels. */
const KEY_MOVE = 40;
/**
 * Plus and equals do the same, as they share a key on many keyboards. The factors undo each other:
 * 1.25 * 0.8 = 1, so one step in and one out return to the same zoom.
 */
const KEY_ZOOMS: Readonly<Record<string, number>> = { "+": 1.25, "=": 1.25, "-": 0.8 };
/**
 * Unit steps with y growing downwards. They serve to pan the view, to move a board and to tell
 * forwards from backwards among the labels.
 */
const ARROWS: Readonly<Record<string, Point>> = {
  ArrowLeft: { x: -1, y: 0 },
  ArrowRight: { x: 1, y: 0 },
  ArrowUp: { x: 0, y: -1 },
  ArrowDown: { x: 0, y: 1 },
};

interface CanvasProps {
  readonly sessionId: string;
  readonly token: string;
  readonly theme: DesignTheme;
  readonly boards: Boards;
  readonly viewing: Viewing;
  readonly picking: boolean;
  readonly draft: DesignDraft | null;
  readonly onPicked: (pick: Pick) => void;
}

/**
 * Lays the boards out in one layer that is moved and scaled as a whole, so panning and zooming
 * change a single transform. Nothing is drawn until the view has been fitted.
 */
export function Canvas(props: CanvasProps) {
  const { sessionId, token, theme, boards, viewing, picking, draft } = props;
  const { element, view, fitted, change } = viewing;
  const t = useT();
  const events = useArtboardEvents(props);
  const live = useLiveBoards(boards.all, viewing);
  // A label stands above its board, so a board just below the lower edge can still show its label.
  // The added height counts such a board as in sight.
  const withLabels = { ...viewing.size, height: viewing.size.height + LABEL_REACH };
  useWheel(viewing);
  useAimInSight(draft, boards, viewing);

  function pan(press: PointerEvent<HTMLElement>): void {
    // A press on a board bubbles up to here too, and must not pan the canvas beneath it.
    if (press.target !== press.currentTarget) return;
    // The distance is counted from the press, so it is added to the view as it was then. With x at
    // 20, moves to 10 and then 15 give 30 and 35; adding to the shown x would count the first 10
    // twice. The rest comes from the shown view.
    follow(press, ({ x, y }) => change((shown) => ({ ...shown, x: view.x + x, y: view.y + y })));
  }

  function onKeyDown(event: KeyboardEvent): void {
    // A label prevents the default of the arrows that it handles. Without this check the same key
    // would also pan the canvas.
    if (event.defaultPrevented || event.ctrlKey || event.metaKey || event.altKey) return;
    const [arrow, factor] = [ARROWS[event.key], KEY_ZOOMS[event.key]];
    // The layer moves against the arrow: right takes 80 from x, which brings in what lies to the
    // right.
    if (arrow) change((shown) => ({ ...shown, x: shown.x - arrow.x * KEY_PAN, y: shown.y - arrow.y * KEY_PAN }));
    if (factor) viewing.zoomTo((zoom) => zoom * factor);
    if (arrow || factor) event.preventDefault();
  }

  return (
    <div
      ref={element}
      className="canvas"
      data-pane-keyboard
      role="application"
      aria-label={t("design.canvas")}
      aria-description={t("design.canvasKeys")}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keys pan and zoom it
      tabIndex={0}
      onPointerDown={pan}
      onKeyDown={onKeyDown}
    >
      {boards.all.length === 0 && <Empty className="canvas-empty">{t("design.empty")}</Empty>}
      {fitted && (
        <div className="canvas-layer" style={{ transform: `translate(${view.x}px, ${view.y}px) scale(${view.zoom})` }}>
          {boards.all.map((board) => (
            <Artboard
              key={board.key}
              sessionId={sessionId}
              token={token}
              board={board}
              theme={theme}
              live={live.has(board.key)}
              zoom={inSight(board, view, withLabels) ? view.zoom : null}
              selected={board === boards.selected}
              picking={picking}
              aim={draft && boardKey(draft) === board.key ? draft.element.box : null}
              events={events}
            />
          ))}
        </div>
      )}
    </div>
  );
}

/**
 * Chooses the boards that run as pages, from the view as it last stood still and not from the one
 * on screen. Changes to the boards or to the canvas size count at once.
 */
function useLiveBoards(boards: readonly PlacedBoard[], { view, size, fitted }: Viewing): ReadonlySet<string> {
  const [rested, setRested] = useState<CanvasView | null>(null);
  // The first fitted view is taken without the wait, so that the first pages start right away.
  if (fitted && !rested) setRested(view);
  useEffect(() => {
    if (!fitted) return;
    // Each change of the view clears the timer of the one before, so it fires only after 120 ms
    // without a change.
    const timer = setTimeout(() => setRested(view), REST_MS);
    return () => clearTimeout(timer);
  }, [view, fitted]);
  return useMemo(() => (rested ? liveBoards(boards, rested, size) : new Set()), [boards, rested, size]);
}

/** The comment's column takes room from the canvas. */
function useAimInSight(draft: DesignDraft | null, boards: Boards, { size, change }: Viewing): void {
  const element = draft?.element;
  // Sees the current boards and draft, yet runs only when the element or the canvas size changes.
  // Were the boards or the view dependencies, the user could not pan away from the element or drag
  // its board without being pulled back.
  const reveal = useEffectEvent(({ box }: DesignDraft["element"]) => {
    const board = boards.all.find(({ key }) => draft && key === boardKey(draft));
    if (!board) return;
    // The box is measured within its board, so the board's place is added: a board at x 500 with a
    // box at 20 gives 520 on the canvas.
    const aim = { ...box, x: board.x + box.x, y: board.y + box.y };
    change((view) => (inSight(aim, view, size) ? view : revealing(view, aim, size)));
  });
  useEffect(() => {
    if (element) reveal(element);
  }, [element, size]);
}

/** Not React's listener: that is passive, and could not keep the window itself from zooming. */
function useWheel({ element, change }: Viewing): void {
  useEffect(() => {
    const canvas = element.current;
    if (!canvas) return;
    const onWheel = (event: WheelEvent) => {
      event.preventDefault();
      const { left, top } = canvas.getBoundingClientRect();
      const { clientX, clientY, deltaX, deltaY, ctrlKey, metaKey } = event;
      // The position is taken from the canvas's corner, as the view's own offset is. A pinch on a
      // trackpad also arrives as a wheel event with ctrlKey set, and so zooms.
      const turn = { x: clientX - left, y: clientY - top, deltaX, deltaY, zooms: ctrlKey || metaKey };
      change((view) => afterWheel(view, turn));
    };
    canvas.addEventListener("wheel", onWheel, { passive: false });
    return () => canvas.removeEventListener("wheel", onWheel);
  }, [element, change]);
}

/** The same functions at every view, so that panning draws no artboard again. */
function useArtboardEvents({ boards, viewing, onPicked }: CanvasProps): ArtboardEvents {
  const { actions } = boards;
  const { element, change } = viewing;
  // The handlers below are kept from render to render and would go on seeing the boards and view
  // they were made with. They read the current ones from here.
  const latest = useRef({ boards, viewing });
  // Without dependencies, so it runs after each render, and before the browser can pass on the
  // next pointer or key event.
  useLayoutEffect(() => {
    latest.current = { boards, viewing };
  });

  return useMemo(() => {
    // Takes the canvas size at the time of the call, since the comments column may have changed
    // it.
    const reveal = (board: PlacedBoard) => change((view) => revealing(view, board, latest.current.viewing.size));
    function onReached(board: PlacedBoard): void {
      actions.select(board.key);
      reveal(board);
    }
    return {
      onHeight: actions.setHeight,
      onPicked,
      onReached,
      onApproach(board, { clientX, clientY }) {
        const { left = 0, top = 0 } = element.current?.getBoundingClientRect() ?? {};
        const point = { x: clientX - left, y: clientY - top };
        change((view) => approaching(view, board, point, latest.current.viewing.size));
      },
      // The frame measures the pointer within its board. Adding the board's place gives a canvas
      // point, and onScreen turns that into the screen point that afterWheel works from, here just
      // as for a turn over the bare canvas.
      onWheel: (board, turn) =>
        change((view) =>
          afterWheel(view, { ...turn, ...onScreen(view, { x: board.x + turn.x, y: board.y + turn.y }) }),
        ),
      onDrag(board, press) {
        const { key } = board;
        // Read once, at the press, and used for the whole drag.
        const { zoom } = latest.current.viewing.view;
        // Goes through the same rounding and limits as the later positions, so that the comparison
        // at the end is between like values.
        let to = shifted(board, 0, 0);
        const start = to;
        const onMove = ({ x, y }: Point) => {
          // Screen distance becomes canvas distance: at zoom 0.5, 30 pixels of pointer travel move
          // the board by 60. Each position is worked out from the board as it was pressed, so
          // rounding errors do not add up.
          to = shifted(board, x / zoom, y / zoom);
          actions.move(key, to);
        };
        // A press that ends where it began, such as a plain click, only releases the board;
        // otherwise its new place is handed on.
        const onEnd = () =>
          to.x === start.x && to.y === start.y ? actions.release(key, to) : void actions.place(key, to);
        // Another button starts no drag, and so selects nothing either.
        if (follow(press, onMove, onEnd)) actions.select(key);
      },
      onLabelKey(board, event) {
        const arrow = ARROWS[event.key];
        // Shift is let through, since it turns the arrow into a move of the board.
        if (!arrow || event.ctrlKey || event.metaKey || event.altKey) return;
        event.preventDefault();
        if (event.shiftKey) {
          const to = shifted(board, arrow.x * KEY_MOVE, arrow.y * KEY_MOVE);
          void actions.place(board.key, to);
          // The board in hand still has its old place, so the new one is laid over it before the
          // view follows.
          reveal({ ...board, ...to });
          return;
        }
        const labels = [...(element.current?.querySelectorAll<HTMLElement>(".artboard-label") ?? [])];
        // Right and down sum to 1 and go to the next label; left and up sum to -1 and go to the
        // one before.
        const step = arrow.x + arrow.y > 0 ? 1 : -1;
        const index = stepIndex(labels.indexOf(event.currentTarget), step, labels.length);
        // The labels stand in the document in the order of boards.all, so one index fits both
        // lists. Drawing the boards in another order would select a different board from the one
        // focused.
        const next = latest.current.boards.all[index];
        labels[index]?.focus();
        // Called here because the label's own key handler answers only to Tab.
        if (next) onReached(next);
      },
    };
  }, [actions, element, change, onPicked]);
}

function shifted(from: Point, x: number, y: number): Point {
  // Whole canvas pixels, held within CANVAS_REACH on either side of zero: 10 moved by 2.6 becomes
  // 13.
  const whole = (value: number) => Math.min(CANVAS_REACH, Math.max(-CANVAS_REACH, Math.round(value)));
  return { x: whole(from.x + x), y: whole(from.y + y) };
}

/** Tells how far the pointer has come since a press, until it lets go. False for a press of another button. */
function follow(press: PointerEvent<HTMLElement>, onMove: (by: Point) => void, onEnd?: () => void): boolean {
  if (press.button !== 0) return false;
  const target: HTMLElement = press.currentTarget;
  const { pointerId, clientX, clientY } = press;
  const listening = new AbortController();
  const { signal } = listening;
  const end = () => {
    // Drops both listeners before the caller is told, so no move can follow the end.
    listening.abort();
    onEnd?.();
  };
  // Named through globalThis because PointerEvent is React's type in this module, while these
  // listeners get the browser's event.
  const move = (to: globalThis.PointerEvent) => onMove({ x: to.clientX - clientX, y: to.clientY - clientY });
  // With the capture, moves keep coming to this element when the pointer leaves it, even over a
  // frame that would otherwise take them.
  target.setPointerCapture(pointerId);
  target.addEventListener("pointermove", move, { signal });
  // The capture is lost when the button is let go and also when the browser cancels the pointer,
  // so this one event covers both ends.
  target.addEventListener("lostpointercapture", end, { signal });
  return true;
}
