// A session's side panel, and the side task in it.
import { Type } from "@sinclair/typebox";
import { BUILT_PANES, MAX_PANE_WIDTH } from "../panes";
import { FilePath, Id, oneOf, request, SessionId, text, variant, whole, YesNo } from "../schema";
import { ChangeScopeSchema } from "./git";

const PaneSchema = oneOf(BUILT_PANES);
const PanelTabSchema = Type.Union([
  variant("terminal", { id: Id }),
  variant("browser", { id: Id }),
  variant("file", { path: FilePath }),
  Type.Object({ kind: oneOf(BUILT_PANES.filter((pane) => pane !== "terminal" && pane !== "browser")) }),
]);
const ChangesOptionsSchema = Type.Partial(Type.Object({ scope: ChangeScopeSchema, turnId: Id, commit: YesNo }));
const TabRef = { ...SessionId, tab: PanelTabSchema };

export const panelRequests = {
  "panel.open": request({ ...SessionId, pane: PaneSchema }),
  "panel.select": request(TabRef),
  "panel.close": request(TabRef),
  "panel.toggle": request(SessionId),
  "panel.seen": request(TabRef),
  "panel.popOut": request(SessionId),
  /** Answers whether the panel has a window of its own, which then got the options. */
  "panel.passChanges": request({ ...SessionId, options: ChangesOptionsSchema }).answers<boolean>(),
  "panel.setWidth": request({ width: whole(280, MAX_PANE_WIDTH) }),

  "side.send": request({ ...SessionId, text: text(1, 100_000) }),
  "side.clear": request(SessionId),
};
