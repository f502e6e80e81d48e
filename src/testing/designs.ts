// Sessions that hold designs and visuals. Benchmarks use this too, so nothing here imports the test runner.
import type { SessionEntry } from "@tolvan-ai/cli";
import type { Design } from "../shared/design";
import type { RunningApp } from "./app";
import { answered, asked, branchOf, call, customEntry, returned } from "./entries";
import { openStoredSession } from "./stored-session";
import type { Files } from "./write-files";

export function prototype(name: string, html: string, viewports: Design["viewports"] = ["phone"]): Design {
  return { name, title: name, kind: "prototype", html, viewports };
}

export function deck(name: string, html: string): Design {
  return { name, title: name, kind: "deck", html, viewports: [] };
}

export function branchWithDesigns(designs: readonly Design[]): SessionEntry[] {
  return branchOf(asked("Draw"), answered("Drawn."), customEntry("tolvan.design-snapshot", { designs }));
}

/** A turn for each page; the visuals are called "Visual 1" and so on. */
export function branchWithVisuals(pages: readonly string[]): SessionEntry[] {
  return branchOf(
    ...pages.flatMap((html, index) => [
      asked(`Show ${index + 1}`),
      answered([call(`v${index}`, "show_visual", { title: `Visual ${index + 1}`, html })], { stopReason: "toolUse" }),
      returned(`v${index}`, "Shown.", { toolName: "show_visual", details: { shown: true } }),
      answered("There it is."),
    ]),
  );
}

/** Shows a session with these designs, its Design pane over the whole view. */
export async function showCanvas(app: RunningApp, designs: readonly Design[], files: Files = {}) {
  const opened = await openStoredSession(app, branchWithDesigns(designs), files);
  await app.request("panel.open", { sessionId: opened.sessionId, pane: "design" });
  await app.page.click({ label: "Maximize the panel" });
  await app.page.click({ label: "Fit all" });
  return opened;
}

export function pngSize(png: Uint8Array): number[] {
  return [16, 20].map((at) => Buffer.from(png).readUInt32BE(at));
}
