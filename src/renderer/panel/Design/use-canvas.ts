// What the canvas keeps while its pane shows: the artboards' heights and drags, the selection, and the view.
import { useCallback, useLayoutEffect, useMemo, useRef, useState } from "react";
import type { DesignsState } from "../../../shared/design";
import { request } from "../../request";
import { useReport } from "../../ui";
import {
  type BoardHeight,
  type CanvasView,
  DEFAULT_VIEW,
  firstView,
  fitAll,
  type Heights,
  layout,
  type PlacedBoard,
  type Point,
  withHeight,
  zoomAt,
} from "./layout";

export type Boards = ReturnType<typeof useBoards>;
export type Viewing = ReturnType<typeof useViewing>;

export function useBoards(sessionId: string, designs: DesignsState) {
  const report = useReport();
  const [heights, setHeights] = useState<Heights>({});
  // Places that override the layout while a board is dragged or its new place is being stored.
  // Kept apart from the heights, so a drag does not run the layout again.
  const [moving, setMoving] = useState<Readonly<Record<string, Point>>>({});
  const [selectedKey, select] = useState<string | null>(null);
  const laidOut = useMemo(() => layout(designs, heights), [designs, heights]);
  const all = useMemo(
    () => laidOut.map((board) => (board.key in moving ? { ...board, ...moving[board.key] } : board)),
    [laidOut, moving],
  );

  const actions = useMemo(() => {
    const move = (key: string, to: Point) => setMoving((known) => ({ ...known, [key]: to }));
    /** Unless it has been moved on since. */
    const release = (key: string, at: Point) =>
      setMoving((known) => Object.fromEntries(Object.entries(known).filter(([one, to]) => one !== key || to !== at)));
    return {
      select,
      move,
      release,
      /** It shows there at once, and until its stored place has arrived. */
      async place(key: string, to: Point): Promise<void> {
        move(key, to);
        await request("design.place", { sessionId, places: { [key]: to } }).catch(report);
        // Compares by identity, so this has to be the very object given to move. If the user has
        // dragged on meanwhile, another object is there and stays. After a failed request the
        // board falls back to its stored place.
        release(key, to);
      },
      setHeight({ key, design: { hash } }: PlacedBoard, height: number, source: BoardHeight["source"]): void {
        // The hash is that of the design the board was laid out with, which lets withHeight tell a
        // new version from an old one.
        setHeights((known) => withHeight(known, key, { height, source, hash }));
      },
    };
  }, [sessionId, report]);

  // With nothing selected, or a selected board that is gone, the first board counts as selected;
  // without boards it is undefined.
  return { all, selected: all.find(({ key }) => key === selectedKey) ?? all[0], actions };
}

/** The view is fitted once, when there first is something to fit; after that only the user moves it. */
export function useViewing(boards: readonly PlacedBoard[]) {
  const element = useRef<HTMLDivElement>(null);
  const [size, setSize] = useState({ width: 0, height: 0 });
  const [view, setView] = useState<CanvasView | null>(null);
  const [fitted, setFitted] = useState(false);
  const fit = () => setView(fitAll(boards, size));
  // Setting state while rendering makes React render again before anything is painted, so the
  // unfitted view does not flash. The flag ends the loop, and later boards or sizes leave the view
  // alone.
  if (!fitted && size.width > 0 && boards.length > 0) {
    setFitted(true);
    setView(firstView(boards, size));
  }

  // Runs once, so the element has to be there at the first mount. The observer also reports when
  // it starts, which brings the first size.
  useLayoutEffect(() => {
    const canvas = element.current;
    if (!canvas) return;
    const observer = new ResizeObserver(() => setSize({ width: canvas.clientWidth, height: canvas.clientHeight }));
    observer.observe(canvas);
    return () => observer.disconnect();
  }, []);

  // The updater form needs no current view, so this function keeps its identity across renders.
  const change = useCallback(
    (next: (view: CanvasView) => CanvasView) => setView((shown) => next(shown ?? DEFAULT_VIEW)),
    [],
  );
  // Buttons have no pointer position, so the middle of the canvas is what stays in place.
  const zoomTo = (next: (zoom: number) => number) =>
    change((shown) => zoomAt(shown, next(shown.zoom), { x: size.width / 2, y: size.height / 2 }));

  return { element, size, view: view ?? DEFAULT_VIEW, fitted, change, fit, zoomTo };
}
