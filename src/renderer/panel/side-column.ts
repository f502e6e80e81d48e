// Whether the side column shows. On a narrow page it gives way to a docked panel, and comes back when that goes.
import { createContext, use, useLayoutEffect, useState, useSyncExternalStore } from "react";
import { CENTER_MIN_WIDTH, MIN_PANEL_WIDTH } from "./panel-width";

/** The column and the card's margin. */
const FRAME_WIDTH = 252;
const NARROW = `(width < ${FRAME_WIDTH + CENTER_MIN_WIDTH + MIN_PANEL_WIDTH}px)`;

export const PanelBeside = createContext<(beside: boolean) => void>(() => {});

/** Tells the window that a panel stands beside the conversation. */
export function usePanelBeside(beside: boolean): void {
  const tell = use(PanelBeside);
  useLayoutEffect(() => {
    tell(beside);
    return () => tell(false);
  }, [beside, tell]);
}

function onNarrowChange(listener: () => void): () => void {
  const query = matchMedia(NARROW);
  query.addEventListener("change", listener);
  return () => query.removeEventListener("change", listener);
}

export function useSideColumn(openAtFirst: boolean) {
  const [wanted, setWanted] = useState(openAtFirst);
  const [insisted, setInsisted] = useState(false);
  const [panelBeside, setPanelBeside] = useState(false);
  const crowded = useSyncExternalStore(onNarrowChange, () => matchMedia(NARROW).matches) && panelBeside;
  if (insisted && !crowded) setInsisted(false);
  const open = crowded ? insisted : wanted;
  return { open, toggle: () => (crowded ? setInsisted : setWanted)(!open), setPanelBeside };
}
