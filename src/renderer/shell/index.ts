// The windows: their frame, the views and overlays that each kind shows, and what it takes over at its start.
import { lazyView } from "../lazy-view";

export { keepDrafts } from "./resume";
export { Shell } from "./Shell";
export { type WindowRoute, windowKind } from "./window-kind";

export const PanelWindow = lazyView(async () => (await import("./PanelWindow")).PanelWindow);
