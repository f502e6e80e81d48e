import { MAX_PANE_WIDTH } from "../../shared/panes";

export const MIN_PANEL_WIDTH = 280;
/** What the conversation keeps beside the panel. */
export const CENTER_MIN_WIDTH = 360;

export function clampWidth(width: number, windowWidth: number): number {
  return Math.max(MIN_PANEL_WIDTH, Math.min(Math.round(width), MAX_PANE_WIDTH, windowWidth - CENTER_MIN_WIDTH));
}
