// The application on a small real display, beside another program and with keys that come through the X server.
import { createHold, toolCall } from "@tolvan-ai/ai/testing";
import { type Display, installed, startDisplay } from "desktop-shell/testing";
import { afterAll, beforeAll, describe, expect, test, vi } from "vitest";
import { DOCK, inDock, say, startSession } from "../src/testing/composer";
import { openApp } from "../src/testing/open-app";

// Starts one X display for the whole group and opens an app on it in each test, so focus, window
// state and keys pass through a real X server. The group runs only where the named programs are
// installed. Model replies are scripted, and a hold keeps one back while the test changes focus or
// types, which fixes the state at the moment the reply goes on.
describe.runIf(installed("Xvfb", "openbox", "xdotool", "xmessage"))("on a display of 1366 × 768", () => {
  let display: Display;
  const xdotool = (...words: string[]) => display.run("xdotool", ...words);

  beforeAll(async () => {
    display = await startDisplay(1366, 768);
  });

  afterAll(() => display.end());

  async function appInSession() {
    const app = await openApp({ environment: display.environment });
    // Without a window argument, xdotool sends keys to the focused window, so the app must have
    // focus before a test goes on.
    await expect.poll(() => app.window.isFocused()).toBe(true);
    await startSession(app);
    return app;
  }

  test("the first window has room for its title bar, and knows when the user is in another program", async () => {
    const app = await appInSession();
    expect(await app.page.evaluate("screenY")).toBeGreaterThan(30);
    // Kept because xmessage takes the focus below, and the way back needs the app's window id.
    const own = await xdotool("getactivewindow");
    const notices = vi.spyOn(app.shell.notifications, "show");
    const hold = createHold();
    app.server.reply({ text: "Built.", hold });
    await say(app, "Build it");

    display.start("xmessage", "Another program");
    // The reply may end only after the page has noticed the loss of focus; released earlier, it
    // could finish while the user still counted as present.
    await app.page.see(".frame[data-unfocused]");
    hold.release();
    await expect.poll(() => notices.mock.calls).toMatchObject([[{ title: "Tolvan finished" }]]);

    await xdotool("windowactivate", own);
    await app.page.gone(".frame[data-unfocused]");
    await xdotool("windowminimize", own);
    await expect.poll(() => [app.window.isFocused(), app.window.isMinimized()]).toEqual([false, true]);
  });

  test("an approval leaves the keys to the terminal that is being typed in", async () => {
    const app = await appInSession();
    const { page } = app;
    const hold = createHold();
    app.server.reply({ ...toolCall("bash", { command: "touch made" }), hold }, "Made.");
    await say(app, "Make it");
    await xdotool("key", "ctrl+grave");
    await page.see({ text: /[$#]/, within: ".xterm-rows" });
    await xdotool("type", "id; cat -v\n");
    await page.see({ text: /uid=/, within: ".xterm-rows" }); // until it runs the line, the shell takes the keys itself

    hold.release();
    await page.see(DOCK);
    // The terminal echoes Escape as ^[, so x^[y shows that all three keys arrived there, in order,
    // with the dock open.
    await xdotool("key", "x", "Escape", "y");
    await page.see({ text: /x\^\[y/, within: ".xterm-rows" });
    await page.click(inDock("Allow once"));
    await page.see({ text: "Made." });
    // The last request carries the tool's result. The word would mean that one of those keys had
    // answered the approval.
    expect(app.server.requests.at(-1)?.lastText).not.toContain("denied");
  });
});
