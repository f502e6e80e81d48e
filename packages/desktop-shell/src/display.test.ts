// On a real X display with a window manager, and with keys that come through the X server.
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from "vitest";
import { sampleApp } from "./testing/sample-app";
import { sampleSite, showSite, VIEW_BOUNDS } from "./testing/sample-site";
import { type Display, installed, startDisplay } from "./testing/system";

// Skipped as a whole unless all four programs are installed.
describe.runIf(installed("Xvfb", "openbox", "xdotool", "xclip"))("on a display", () => {
  let display: Display;
  // Looks `display` up at each call, as it is not yet set while these lines run.
  const run: Display["run"] = (...words) => display.run(...words);
  // The page records where it was and how high when its script first ran, and later whether a key
  // came up. The tests read these globals.
  const start = () =>
    sampleApp(
      {
        "pages/index.html":
          "<input autofocus><script>firstPlace = screenX; firstHeight = innerHeight; onkeyup = () => (keyHeard = true)</script>",
      },
      { display: "auto", environment: display.environment },
    );

  // The screen's size returns below as the expected size of maximized and full-screen windows.
  beforeAll(async () => {
    display = await startDisplay(1600, 1000);
  });

  afterAll(() => display.end());

  test("windows load out of sight, show at their place, take the focus, and follow the user", async () => {
    const { shell, open } = start();
    const place = { x: 120, y: 90, width: 700, height: 500 };
    const one = await open("index.html", { position: place, size: place });
    await one.page.waitFor("screenX === 120 && screenY === 90 && outerWidth === 700");
    // The window was asked for at 120, so a first place beyond 1400 shows that it loaded near the
    // right edge, out of the user's sight. The height of 500 shows that it had its final size from
    // the start.
    expect(await one.page.evaluate("firstPlace")).toBeGreaterThan(1400);
    expect(await one.page.evaluate("firstHeight")).toBe(500);
    await expect.poll(() => one.window.isFocused()).toBe(true);

    const two = await open();
    await expect.poll(() => shell.windows().map((window) => window.isFocused())).toEqual([false, true]);
    // The first key of a display changes its key map, and may pass the window manager while that reads it anew.
    await run("xdotool", "key", "shift");
    await two.page.waitFor("self.keyHeard");
    // This key is the window manager's: it closes the second window, and the focus has to fall
    // back to the first.
    await run("xdotool", "key", "alt+F4");
    await expect.poll(() => [two.window.isDestroyed(), one.window.isFocused()]).toEqual([true, true]);

    // The window manager names the active window a moment after that has the focus.
    await run("xdotool", "getwindowfocus", "windowsize", "800", "600");
    // The width was 700, so more than 790 can only come from the resize. Polled, as the news
    // arrives through the window manager.
    await expect.poll(() => one.window.normalBounds().width).toBeGreaterThan(790);
    const resized = one.window.normalBounds();
    one.window.maximize();
    await one.page.waitFor("outerWidth === 1600");
    await run("xdotool", "getactivewindow", "windowminimize");
    await expect.poll(() => one.window.isMinimized()).toBe(true);
    one.window.restore();
    one.window.focus();
    await expect.poll(() => one.window.isFocused()).toBe(true);
    // Restoring from minimized returns to the maximized state, and the normal bounds still hold
    // the size from before maximizing.
    expect([one.window.isMaximized(), one.window.normalBounds()]).toEqual([true, resized]);
  });

  test("a window stays out of the task bar until it shows, and has its own colour where nothing is drawn", async () => {
    // A display of its own, 640 by 480. The window spans about 100 to 500 across and 100 to 400
    // down, so the points read at 200, 200 and 400, 200 lie inside it.
    const own = await startDisplay(640, 480, { watched: true });
    onTestFinished(() => own.end());
    const files = { "pages/index.html": "<title>Hidden</title><body style='background: #00ff00'>" };
    const { shell } = sampleApp(files, { display: "auto", environment: own.environment });
    const place = { x: 100, y: 100, width: 400, height: 300 };
    const window = shell.createWindow({ title: "Sample", position: place, size: place, background: "#14151b" });
    await window.page.load(`${shell.appPrefix}index.html`);
    // `--sync` waits until a window of that name exists. The name is the page's title, not the
    // "Sample" that the window was made with.
    const id = await own.run("xdotool", "search", "--sync", "--name", "^Hidden$");
    const state = () => own.run("obxprop", "--id", id, "_NET_WM_STATE");
    await expect.poll(state).toContain("SKIP_TASKBAR");
    window.show();
    // Green is the page's own colour, so the page and not the window's background is in view.
    await expect.poll(() => own.colorAt(200, 200)).toBe("#00ff00");
    await expect.poll(state).not.toContain("SKIP_TASKBAR");

    // With the engine held still, what comes back onto the screen stays as the server has filled it.
    const engineGroup = -Number(await own.run("xdotool", "getwindowpid", id));
    // A negative number signals the whole process group, so the engine's child processes in it
    // stop too and nothing can redraw the window.
    process.kill(engineGroup, "SIGSTOP");
    // A stopped process cannot shut down in order, so it is continued even when the test fails.
    onTestFinished(() => void process.kill(engineGroup, "SIGCONT"));
    window.setColors("#123456");
    const afterLeaving = async () => {
      // At 560 just the left 80 pixels stay on the screen. The point read at 400 is 300 into the
      // window, so it was at 860, past the edge at 640, and the server has to fill it anew when
      // the window returns.
      await own.run("xdotool", "windowmove", id, "560", "100", "windowmove", id, "100", "100");
      return own.colorAt(400, 200);
    };
    await expect.poll(afterLeaving).toBe("#123456");
  });

  test("real keys reach the page and the menu, never the browser; another program gets what was copied", async () => {
    const { shell, open } = start();
    const ran: string[] = [];
    shell.menu = [
      {
        label: "View",
        submenu: [{ role: "full-screen" }, { label: "New", accelerator: "CmdOrCtrl+N", click: () => ran.push("new") }],
      },
    ];
    const { window, page } = await open("index.html", { menuBar: "shown" });
    await expect.poll(() => window.isFocused()).toBe(true);
    await page.waitFor("document.hasFocus() && document.activeElement.localName === 'input'");

    // `ctrl+w`, `F5` and `ctrl+t` would close, reload or open a tab in a browser. `ctrl+n` runs
    // "New" by its accelerator, and `alt`, two times `Down` and `Return` run it again from the
    // menu. The input ends with "ab": the "a" survived, so nothing was reloaded, and the "b" shows
    // that the focus came back.
    await run("xdotool", "key", "a", "ctrl+w", "F5", "ctrl+t", "ctrl+n", "alt", "Down", "Down", "Return", "b");
    await expect.poll(async () => [await page.text("input"), ran]).toEqual(["ab", ["new", "new"]]);
    await run("xdotool", "key", "F11");
    await page.waitFor("innerWidth === 1600 && innerHeight === 1000");
    expect(window.isFullScreen()).toBe(true);
    await run("xdotool", "key", "F11");
    // 900 is the width of a window that was opened without a size.
    await page.waitFor("outerWidth === 900");

    await shell.clipboard.writeText("text 世界");
    await expect.poll(() => run("xclip", "-o", "-selection", "clipboard")).toBe("text 世界");
  });

  test("a site in a view takes the real mouse and keyboard, shares the clipboard, and rests while minimized", async () => {
    const app = start();
    // The page is taller than the view so that it can scroll, and its drop target sets `over` and
    // `dropped` for the test to wait on.
    const { site } = await sampleSite({
      "/": `<body style="height: 3000px"><input id="field" style="width: 300px"> <select id="list"><option>one<option>two</select>
        <p>Some words to select</p><b draggable="true">drag</b> <i ondragover="over = true; return false" ondrop="dropped = true">drop</i>`,
    });
    const { window, tab, around, overlay } = await showSite(app, site);
    await expect.poll(() => window.isFocused()).toBe(true);
    // The place of the page's top left corner on the screen, taking the frame's borders as equal
    // at the sides and the bottom. With 702 by 525 outside and 700 by 500 inside, the border is 1
    // and the top part is 525 - 500 - 1 = 24.
    const [left = 0, top = 0] = await around.evaluate<number[]>(
      "[screenX + (outerWidth - innerWidth) / 2, screenY + outerHeight - innerHeight - (outerWidth - innerWidth) / 2]",
    );
    // Goes to a point `right` pixels from the element's left edge, at half its height, by adding
    // up the window's, the view's and the element's offsets.
    const moveTo = async (selector: string, right = 5) => {
      const { x, y, height } = await tab.box(selector);
      const place = [left + VIEW_BOUNDS.x + x + right, top + VIEW_BOUNDS.y + y + height / 2];
      await run("xdotool", "mousemove", ...place.map((part) => String(Math.round(part))));
    };

    await moveTo("#field");
    await run("xdotool", "click", "1");
    await tab.waitFor("document.activeElement === field");
    await app.shell.clipboard.writeText("世界");
    // Types "Hi", pastes, and adds "!". `ctrl+w` must not close anything, and `Tab` and `space`
    // then open the list, whose options the overlay draws.
    await run("xdotool", "key", "H", "i", "ctrl+v", "exclam", "ctrl+w", "Tab", "space");
    await overlay.see("[role=menu]");
    await run("xdotool", "key", "Down", "Return");
    await expect.poll(() => tab.evaluate("[field.value, list.value]")).toEqual(["Hi世界!", "two"]);

    await moveTo("p", 1);
    // The button is held across two separate moves, so the selection has to go on while the
    // pointer is outside the view.
    await run("xdotool", "mousedown", "1");
    await moveTo("p", 630); // past the view's edge
    await run("xdotool", "mouseup", "1", "key", "ctrl+c");
    await expect.poll(() => run("xclip", "-o", "-selection", "clipboard")).toBe("Some words to select");

    await moveTo("b");
    await run("xdotool", "mousedown", "1");
    let step = 0;
    // Each try moves the pointer to another of six places, 2 to 17 pixels into the target, because
    // a drag advances only with movement.
    const dragOn = () => moveTo("i", 2 + (step++ % 6) * 3).then(() => tab.evaluate("self.over"));
    await expect.poll(dragOn).toBe(true); // a busy site would get the release before its drag has begun
    await run("xdotool", "mouseup", "1");
    await tab.waitFor("self.dropped");

    // Button 5 is one notch of the wheel downwards, which has to scroll the page by 120 pixels.
    await run("xdotool", "click", "5");
    await tab.waitFor("scrollY === 120");
    await run("xdotool", "getactivewindow", "windowminimize");
    await tab.waitFor("document.hidden");
  });

  test("a presenting window covers the screen under the pointer, and the app hears its real keys first", async () => {
    const { shell, driver, open } = start();
    const { window: first } = await open();
    await expect.poll(() => first.isFocused()).toBe(true);
    await run("xdotool", "mousemove", "800", "500", "click", "1");
    await expect.poll(() => shell.pointer()).toEqual({ x: 800, y: 500 });
    const [fullScreen] = shell.screens();
    const { window } = await open("index.html", {
      auxiliary: true,
      menuBar: "on-call",
      ...(fullScreen && { fullScreen }),
    });
    // "x" is kept from the page, so "a", "x", "b" arrive as "ab". Escape closes the window from
    // the app's side.
    window.page.on("key", ({ key, keep }) => (key === "Escape" ? window.close() : key === "x" && keep()));
    const page = driver.page(window);
    await page.waitFor("innerWidth === 1600 && innerHeight === 1000 && document.hasFocus()");
    await run("xdotool", "key", "a", "x", "b");
    await expect.poll(() => page.text("input")).toBe("ab");
    await run("xdotool", "key", "Escape");
    // The focus has to return to the window that had it before the presentation.
    await expect.poll(() => [window.isDestroyed(), first.isFocused()]).toEqual([true, true]);
  });

  test("without a session bus the engine draws a notice, and its click is heard", async () => {
    const { shell } = start();
    let clicked = false;
    shell.notifications.show({ title: "Done", body: "All tests pass." }).on("clicked", () => (clicked = true));
    // Clicks near the lower right corner, where the notice is expected. It may take a while to
    // appear, and its click is heard some time after the mouse, so the poll repeats the click
    // every 300 ms until `clicked` is set.
    const clickCorner = () => run("xdotool", "mousemove", "1350", "950", "click", "1").then(() => clicked);
    await expect.poll(clickCorner, { interval: 300, timeout: 40_000 }).toBe(true);
  });
});
