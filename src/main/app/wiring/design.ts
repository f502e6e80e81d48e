// The design service and the addresses of designs and visuals. Their code loads when the first of them is needed.
import { once } from "@tolvan-ai/base";
import { DESIGN_PREFIX } from "../../../shared/design";
import { itemById } from "../../../shared/session";
import { designResourceFolder, designSkill, readDesignResource } from "../../design/design-resources";
import type { DesignService } from "../../design/design-service";
import { summarize } from "../../design/designs";
import type { SessionHostOptions } from "../../session/session-host";
import type { Frame } from "../frame";
import type { Sessions } from "./sessions";

/**
 * Connects the design code to the agent's tools, the open sessions and the app's own address
 * scheme, loading the heavy modules on demand. The tools are wired first, because the sessions are
 * made with their host options; the service is wired later, because it listens to the sessions.
 * Both sides draw with the same renderer.
 */
type DesignTools = ReturnType<typeof wireDesignTools>;

/** What the agent's design tools work with, and the one renderer that they share with the canvas. */
export function wireDesignTools({ shell }: Frame) {
  const folder = designResourceFolder(shell.facts);
  // The import sits inside the callback, so wiring the tools does not load the render code; the
  // first screenshot or the first use of the service does.
  const renderer = once(async () => new (await import("../../design/design-render")).DesignRenderer(shell));
  const hostOptions = {
    extensionFactories: [designSkill(folder)],
    designResource: (path) => readDesignResource(folder, path),
    async screenshotDesign(token, design, board, theme) {
      // The hash comes from the design as it is now, so a changed summary hash tells the renderer
      // of other content under the same token, board and theme.
      const image = await (await renderer()).png({ token, board, theme, hash: summarize(design).hash }, 1);
      return Buffer.from(image).toString("base64");
    },
  } satisfies Partial<SessionHostOptions>;
  return { renderer, hostOptions };
}

/** Gives the function that gives the service. */
export function wireDesign({ shell, system }: Frame, { host, events }: Sessions, tools: DesignTools) {
  // Gives undefined when the session is not open, the item is not in its snapshot or is of another
  // kind, or no HTML is held for it. Empty HTML still counts as a visual, since the test is
  // against undefined.
  function visual(sessionId: string, itemId: string) {
    const session = host.find(sessionId);
    const item = session && itemById(session.snapshot.items, itemId);
    const html = session?.mapper.visualHtml(itemId);
    return item?.kind === "visual" && html !== undefined ? { title: item.title, html } : undefined;
  }

  async function create(): Promise<DesignService> {
    // None of the three needs another, so they load side by side; if one fails, no service is
    // made.
    const [{ DesignService }, renderer, { openPresentWindow }] = await Promise.all([
      import("../../design/design-service"),
      tools.renderer(),
      import("../../design/design-windows"),
    ]);
    const service = new DesignService({
      renderer,
      canvasOf: (id) => host.session(id).designs,
      designSession: (token) => host.designSession(token),
      visual,
      openPresentWindow: (presentation) => openPresentWindow(shell, presentation),
      saveFile: system.dialogs.saveFile,
      pickFolder: system.dialogs.pickFolder,
    });
    // Subscribed only once the service exists, which is enough: before that it can have opened no
    // present window. A moved session is closed under its former id.
    events.on("moved", (from) => service.closePresent(from));
    events.on("closed", (id) => service.closePresent(id));
    return service;
  }

  const service = once(create);

  shell.answerScheme("tolvan-visual", async (address) => {
    // Only design addresses bring the whole service to life. Other addresses load just the visuals
    // module.
    if (address.startsWith(DESIGN_PREFIX)) return (await service()).respond(address);
    const { visualResponse, visualTarget } = await import("../../design/visuals");
    const target = visualTarget(address);
    // An address without a target, or a target without a visual, reaches `visualResponse` without
    // HTML, and the answer to that is its decision.
    return visualResponse(target && visual(target.sessionId, target.itemId)?.html);
  });

  // Callers get the function, so passing it around starts nothing; calling it does.
  return service;
}
