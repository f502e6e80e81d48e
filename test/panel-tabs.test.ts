// The strip of the side panel with more tabs than fit.
import { toolCall } from "@tolvan-ai/ai/testing";
import { expect, test } from "vitest";
import { IDLE } from "../src/testing/composer";
import { openApp } from "../src/testing/open-app";
import { showProjectSession } from "../src/testing/panes";

/**
 * The counts further down are worked out from this list's length, so names can be added. readme.md
 * and refunds.ts are clicked by name and have to stay, and refunds.ts has to begin out of sight.
 */
const FILES = ["readme.md", "basket.ts", "checkout.ts", "orders.ts", "refunds.ts", "invoices.ts"];

test("a second click never closes the tab that the first one chose, and the arrows show every tab", async () => {
  const app = await openApp();
  const { page } = app;
  const { sessionId } = await showProjectSession(app, Object.fromEntries(FILES.map((path) => [path, "one\n"])));
  for (const path of FILES) await app.request("files.open", { sessionId, path, lines: null });
  await page.resize(1200, 760);
  const open = async () => (await app.session(sessionId)).panel.tabs.length;
  const chosen = (text: string) => page.see({ selector: ".panel-tab[data-selected]", text });
  await page.click({ selector: '[role="tab"]', text: "readme.md" });
  await chosen("readme.md");

  // Only the beginning of the tab shows, and its × comes to lie where that was.
  const spot = await page.evaluate<{ x: number; y: number }>(`(() => {
    const strip = document.querySelector(".panel-tabs");
    const tab = document.getElementById("tab-file%3Arefunds.ts");
    const { right, y, height } = strip.getBoundingClientRect();
    strip.scrollLeft += tab.getBoundingClientRect().left - right + 60;
    return { x: right - 38, y: y + height / 2 };
  })()`);
  // The scroll put the tab's left edge 60 pixels inside the strip's right end, and the spot is 38
  // from that end, so this lands 22 pixels into the tab.
  await page.click(spot);
  await chosen("refunds.ts");
  // Without this wait the next click could come before the strip has moved, and would not test the
  // ×.
  await page.waitFor(`document.elementFromPoint(${spot.x}, ${spot.y}).closest("[aria-label='Close refunds.ts']")`);
  // None of these three presses over the × may close the tab. The pointer then leaves the strip,
  // and the deliberate click on the × closes it: 6 - 1 = 5 remain.
  await page.click(spot);
  await page.click({ x: spot.x + 2, y: spot.y }, { count: 2 });
  await page.see(".cm-content:focus");
  await page.hover(".panel-body");
  await page.click({ label: "Close refunds.ts" });
  await page.gone({ label: "Close refunds.ts" });
  expect(await open()).toBe(FILES.length - 1);

  const panes = ["design", "files", "changes"];
  app.server.reply(...panes.map((pane) => toolCall("show_pane", { pane })), "Shown.");
  await app.request("session.prompt", { sessionId, text: "Show them", images: [] });
  await page.see({ text: "Shown." });
  await page.see(IDLE);
  // Of those that would be out of sight one waits at the end, and covers none of the others.
  await page.waitFor(`(() => {
    const [strip, ...waiting] = [...document.querySelectorAll(".panel-tabs, .panel-tab[data-unseen]")];
    const end = (one) => Math.round(one.getBoundingClientRect().right);
    return waiting.length === ${panes.length} && waiting.filter((tab) => end(tab) === end(strip)).length === 1;
  })()`);
  await page.evaluate(`document.querySelector(".panel-tab[data-selected] [role='tab']").focus()`);
  const passed = new Set<string>();
  // Five files and three panes make eight steps. The set reaches eight only if each step focuses a
  // different tab.
  for (let step = await open(); step > 0; step--) {
    await page.press("ArrowRight");
    // Both ends of the focused tab, 8 pixels in, must be hit at half its height, so it is neither
    // cut off nor covered.
    await page.waitFor(`(() => {
      const { left, right, y, height } = document.activeElement.getBoundingClientRect();
      return [left + 8, right - 8].every((x) => document.activeElement.contains(document.elementFromPoint(x, y + height / 2)));
    })()`);
    passed.add(await page.evaluate("document.activeElement.id"));
  }
  expect(passed.size).toBe(FILES.length - 1 + panes.length);
  await app.screenshots("many-panel-tabs");
});
