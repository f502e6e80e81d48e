// What a page driver can drive: a window's page, the shell's layer over it, and the site in a view.
import type { ShellPageView } from "../browsing";
import type { Session } from "../engine";
import { settlesWithin } from "../time-limit";
import type { Point } from "../types";
import type { ShellWindow } from "../windows";
import { type Inspector, openInspector, type Subject } from "./page-driver";

/** A site that shows a dialog, or loops, takes no input; the test must go on to deal with that. */
const LONGEST_INPUT_MS = 1000;

const inspectors = new WeakMap<ShellWindow | Session, Promise<Inspector>>();

function inspectorOf(owner: ShellWindow | Session, open: () => Promise<Inspector>): Promise<Inspector> {
  const inspector = inspectors.get(owner) ?? open();
  inspectors.set(owner, inspector);
  return inspector;
}

export function windowSubject(window: ShellWindow, layer: "page" | "shell"): Subject {
  const inspector = () =>
    inspectorOf(window, async () => {
      return openInspector(await window.whenOpen(({ engine, session }) => engine.attachAgain(session.target)));
    });
  return {
    window,
    layer,
    inspector,
    input: async (method, params) => (await inspector()).session.send(method, params),
  };
}

export function viewSubject(view: ShellPageView, window: ShellWindow): Subject {
  const around = windowSubject(window, "page");
  return {
    window,
    layer: "view",
    async inspector() {
      const { tab } = view.page;
      if (!tab || tab.crashed) throw new Error("The view has no page.");
      return inspectorOf(tab.session, async () => openInspector(await tab.engine.attachAgain(tab.session.target)));
    },
    async input(method, params: Partial<Point>) {
      const { bounds } = view;
      const { zoom, world } = window.page;
      const { x, y } = params;
      const place = x !== undefined && y !== undefined && { x: (bounds.x + x) / zoom, y: (bounds.y + y) / zoom };
      await around.input(method, { ...params, ...place });
      await world.evaluate("0"); // what the window has made of it has arrived
      await settlesWithin(LONGEST_INPUT_MS, view.input.delivered());
    },
  };
}
