// The requests of the design canvas and the visual card.
import type { RequestHandlers } from "../../frame/requests";
import type { Services } from "../wiring";

/**
 * Hands the canvas requests to the design service. `design()` gives it as a promise and is called
 * inside each handler, so building this table does not ask for it yet; a failure to get it fails
 * only the request at hand.
 */
export function designHandlers({ design }: Services) {
  return {
    "design.place": async (params) => (await design()).place(params),
    "design.snapshot": async (params, window) => (await design()).snapshot(params, window),
    "design.present": async (params) => (await design()).present(params),
    "design.export": async (params, window) => (await design()).export(params, window),
    "design.save": async (params) => (await design()).save(params),
    "design.import": async ({ sessionId }, window) => (await design()).import(sessionId, window),
    "design.putVisual": async ({ sessionId, itemId }) => (await design()).putVisual(sessionId, itemId),
  } satisfies RequestHandlers;
}
