/*
 * Drives sites inside the windows of a running shell, much as a user would, and reads the outcome
 * from several sides. `tab` acts in the site's page, `around` in the app's page that surrounds it,
 * and `overlay` in what the shell lays over both, such as menus, dialogs and the canvas with the
 * site's frames. `driver` answers menus and questions, while `attachDebugger` sends commands that
 * must not pass for the user's own input. The tests share one app, so clipboard, zoom and
 * permissions carry over from one to the next.
 */
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { sharedApp } from "../testing/sample-app";
import { sampleSite, showSite, VIEW_BOUNDS } from "../testing/sample-site";
import { installed, processesWith } from "../testing/system";

/**
 * The view's place lies between two buttons, which lets the tests tab into the site and out at
 * either end. `keys` listens in the capture phase, so it notes a key wherever in the app's page it
 * arrives.
 */
const app = sharedApp({
  "pages/index.html": `<button id="before">before</button>
    <div data-shell-view tabindex="0" style="position: fixed; inset: 60px 100px 140px 200px"></div>
    <button id="after">after</button>
    <script>keys = []; addEventListener("keydown", (event) => keys.push(event.key), true)</script>`,
  "notes.txt": "notes",
});
const { shell, driver } = app;
// Without this the engine would refuse the `writeText` of the copy button in `FORM`.
shell.profile("persist:browser").allowPermissions(["clipboard-sanitized-write"]);

/**
 * The body is 3000 pixels high so that the wheel has something to scroll, and red so that a drawn
 * frame can be told by its colour. `heard` collects changed values and pastes.
 */
const FORM = `<body style="height: 3000px; background: red"><input id="field"> <a href="/there" title="Tip">link</a>
  <select><option>one<optgroup label="more"><option disabled>two<option>three</select>
  <p>Some words</p><button onclick="navigator.clipboard.writeText('by button')">copy</button><input type="file">
  <script>heard = []; onchange = ({ target }) => heard.push(target.value); document.onpaste = () => heard.push("paste")</script>`;

async function show(page = FORM) {
  // `/form` stays the standard form even when a test brings its own page for `/`, so a test can
  // still load it, also from the other site.
  const { site, other } = await sampleSite({ "/": page, "/form": FORM });
  return { site, other, ...(await showSite(app, site)) };
}

// First: what a site copies just after the user's input in an earlier test would count as theirs.
test("copying and pasting go through the system's clipboard, by key, button and both menus", async () => {
  const { window, page, tab } = await show();
  await page.evaluateIsolated(1, "navigator.clipboard.writeText('unasked')", { asUser: true });
  await shell.clipboard.writeText("世界");
  await tab.click("#field");
  await tab.press("Control+V", "x");
  // The "x" typed right after the paste must land behind the pasted text, and the site must hear
  // exactly one paste.
  await expect.poll(() => tab.evaluate("[field.value, heard]")).toEqual(["世界x", ["paste"]]);
  // The second round copies the same selection again after another text has taken its place on the
  // clipboard. A copy that was skipped because its text had not changed would fail here.
  for (const round of [1, 2]) {
    await shell.clipboard.writeText(`another program's, ${round}`);
    await tab.press("Control+A", "Control+C");
    await expect.poll(driver.clipboardText).toBe("世界x");
  }
  await tab.click({ text: "copy" });
  await expect.poll(driver.clipboardText).toBe("by button");

  await tab.click("#field");
  // A menu of the app itself, whose role must act on the site's field as it has the focus.
  window.popup([{ role: "select-all" }], { x: 0, y: 0 });
  await driver.menus(window);
  await driver.choose(window, "Select All");
  // "世界x" is three UTF-16 units long, so a difference of 3 means that all of it is selected.
  await tab.waitFor("field.selectionEnd - field.selectionStart === 3");
  await tab.press("ContextMenu");
  expect(await driver.menus(window)).toEqual(["Cut", "Copy", "Paste", "Select All"]);
  await driver.choose(window, "Paste");
  // The paste replaces the selection made above; had that been lost, the old text would still be
  // there.
  await tab.waitFor("field.value === 'by button'");
});

test("a site shows in the window and takes keys, composed text, selections and the wheel, unheard by the app's page", async () => {
  const { tab, around, overlay, colourAt } = await show();
  await expect.poll(() => colourAt(300, 300)).toBe("255,0,0");
  expect(await overlay.box(".view")).toEqual(VIEW_BOUNDS);

  await tab.click("#field");
  await tab.type("Hi there");
  await tab.press("Backspace");
  await tab.compose("ni");
  // Backspace leaves "Hi ther", and the composed "ni" stands behind it, not yet final. The "你"
  // inserted next takes the place of "ni" and is not added to it.
  await expect.poll(() => tab.text("#field")).toBe("Hi therni");
  await tab.insertText("你");
  await tab.insertText("🙂");
  await expect.poll(() => tab.text("#field")).toBe("Hi ther你🙂");
  // The app's page listens in the capture phase and still has heard none of the keys typed into
  // the site.
  expect(await around.evaluate("keys")).toEqual([]);

  const words = await tab.box("p");
  await tab.click({ x: words.x + 10, y: words.y + 8 }, { count: 2 });
  await expect.poll(() => tab.evaluate("String(getSelection())")).toBe("Some");
  // Cursor and tooltip in one string: "text" is the text cursor with no title, "pointerTip" the
  // link's hand with its title "Tip".
  const look = () =>
    overlay.evaluate("(({ style, title }) => style.cursor + title)(shellRoot().querySelector('.view'))");
  await expect.poll(look).toBe("text");
  await tab.hover("a");
  await expect.poll(look).toBe("pointerTip");

  await tab.wheel({ x: 300, y: 300 }, { y: 240 });
  await tab.waitFor("scrollY === 240");
  // The request is made in a click handler because the engine grants full screen only upon a
  // user's action. Escape must then end it, as it must end the pointer lock below.
  await tab.evaluate("void (onclick = () => document.body.requestFullscreen())");
  await tab.click({ x: 300, y: 300 });
  await tab.waitFor("document.fullscreenElement");
  await tab.press("Escape");
  await tab.waitFor("!document.fullscreenElement");
  await tab.evaluate("void (onclick = () => document.body.requestPointerLock())");
  await tab.click({ x: 300, y: 300 });
  await tab.waitFor("document.pointerLockElement");
  await tab.press("Escape");
  await tab.waitFor("!document.pointerLockElement");
});

test("lists, file inputs and a link's menu open in the window, also from a frame of another site", async () => {
  const { window, page, tab, overlay, other } = await show();
  await tab.click("select");
  // The group's label and the disabled option are listed too, but cannot be chosen: one ArrowDown
  // goes from "one" straight to "three".
  expect(await driver.menus(window)).toEqual(["one", "more", "two", "three"]);
  await overlay.press("ArrowDown", "Enter");
  // Each look takes an entry off `heard`, so a change that has been matched cannot satisfy a later
  // wait.
  await tab.waitFor("heard.pop() === 'three'");
  await tab.press("Space");
  await overlay.see({ label: "three", selector: "[aria-checked=true]:focus" });
  await overlay.press("Escape");

  await tab.click("[type=file]");
  await driver.answer(window, join(app.folder, "notes.txt"));
  // A site sees a made-up folder before the name of a chosen file, so just the end is compared.
  // The `?.` covers the looks at which `heard` is still empty.
  await tab.waitFor("heard.pop()?.endsWith('notes.txt')");

  const opened: string[] = [];
  page.on("new-window", ({ address }) => opened.push(new URL(address).pathname));
  await tab.click("a", { button: "right" });
  await driver.menus(window);
  await driver.choose(window, "Open Link in New Tab");
  await expect.poll(() => opened).toEqual(["/there"]);

  const list = await tab.box("select");
  const link = await tab.box("a");
  const session = await page.attachDebugger("1.3");
  // Goes through the debugger's session and not through the window, in pixels of the page. A list
  // pressed in this way must open no menu before the user.
  const point = (type: string, { x, y }: typeof list) =>
    session.send("Input.dispatchMouseEvent", { type, x: x + 5, y: y + 5, button: "left", clickCount: 1 });
  await tab.press("Shift");
  for (const type of ["mousePressed", "mouseReleased"]) await point(type, list);
  await point("mouseMoved", link);
  await overlay.waitFor("shellRoot().querySelector('.view').title === 'Tip'");
  expect(await overlay.texts("[role=menu]")).toEqual([]);

  // The frame holds the same form, so the boxes measured above fit inside it once its offset of 50
  // and 200 is added. The final `0` keeps the load event, which cannot be handed over, out of the
  // result.
  await tab.evaluate(`new Promise((onload) => document.body.append(Object.assign(document.createElement("iframe"),
    { onload, src: "${other}/form", style: "position: fixed; left: 50px; top: 200px; width: 500px; border: 0" }))).then(() => 0)`);
  const openMenus = async () => (await overlay.texts("[role=menu]")).length;
  // A menu that came late would be closed by a further click.
  const openInFrame = async () =>
    (await openMenus()) || tab.click({ x: 50 + list.x + 5, y: 200 + list.y + 5 }).then(openMenus);
  await expect.poll(openInFrame, { interval: 500 }).toBe(1);
  // The menu hangs from the lower edge of the list inside the frame. A precision of -1 allows a
  // difference of just under 5 pixels.
  expect((await overlay.box("[role=menu]")).y).toBeCloseTo(VIEW_BOUNDS.y + 200 + list.y + list.height, -1);
});

test("a field's picker and its suggestions open in the window, by click, key and the site's own button", async () => {
  const { window, tab, overlay } =
    await show(`<input type="date" id="day" min="2026-02-01"><input type="color" id="ink">
    <button onclick="day.showPicker()">Choose a day</button><input id="town" list="towns">
    <datalist id="towns"><option value="Bern"><option value="BS">Basel<option>Chur</datalist>
    <button onclick="size.showPicker()">Choose a size</button><select id="size"><option>S<option>M</select>
    <script>heard = []; oninput = onchange = ({ type, target }) => heard.push(type + " " + target.value)</script>`);
  // Acts as the user does in the picker that the shell has opened. A value set by script fires no
  // events, so they are dispatched by hand; the site must then hear `input` and `change` in that
  // order. `splice(0)` empties `heard` for the next pick.
  const pick = async (type: string, value: string) => {
    const field = `shellRoot().querySelector(".view [type=${type}]:open")`;
    await overlay.waitFor(field);
    await overlay.evaluate(`(field => {
      field.value = "${value}";
      for (const type of ["input", "change"]) field.dispatchEvent(new Event(type));
    })(${field})`);
    await expect.poll(() => tab.evaluate("heard.splice(0)")).toEqual([`input ${value}`, `change ${value}`]);
    // Not by Escape: the engine loads a palette like a page, and one that has not come yet hears no key.
    await overlay.evaluate(`${field}.remove()`);
    // Else the tab's own, which nobody sees, would take the next keys.
    await tab.waitFor("!document.querySelector('input:open')");
  };
  const day = await tab.box("#day");
  // Aims 10 pixels inside the right edge, at the field's calendar button; a click on the digits
  // would just put the caret there.
  await tab.click({ x: day.x + day.width - 10, y: day.y + day.height / 2 });
  // The limits of the site's field must reach the picker in the window.
  await overlay.waitFor("shellRoot().querySelector('.view [type=date]')?.min === '2026-02-01'");
  await pick("date", "2026-02-03");
  await tab.click({ text: "Choose a day" });
  await pick("date", "2026-02-04");
  await tab.click("#ink");
  await pick("color", "#12ab34");

  // The engine may still be closing the palette, and takes the first click for that.
  const offered = async () => {
    // `showPicker` needs a user's action, so it is called by a click. A menu that has not come
    // after 3 seconds gives `false`, and the poll clicks again.
    await tab.click({ text: "Choose a size" });
    return overlay.see("[role=menu]", 3000).then(
      () => true,
      () => false,
    );
  };
  await expect.poll(offered).toBe(true);
  expect(await driver.menus(window)).toEqual(["S", "M"]);
  await driver.choose(window, "M");
  await tab.waitFor("size.value === 'M' && !document.querySelector('select:open')");

  await tab.click("#town");
  await tab.type("b");
  await tab.press("ArrowDown");
  // "b" matches "Bern" and "BS" but not "Chur". An option whose label differs from its value shows
  // both.
  expect(await driver.menus(window)).toEqual(["Bern", "BS (Basel)"]);
  // Nothing is marked at first, unlike in a select: the first ArrowDown goes to "Bern", the second
  // to "BS".
  await overlay.press("ArrowDown", "ArrowDown", "Enter");
  await tab.waitFor("town.value === 'BS' && heard.at(-1) === 'change BS'");
});

test("the keyboard passes through the site, and only the user's chords reach the app", async () => {
  const ran: string[] = [];
  shell.menu = [
    { label: "File", submenu: [{ label: "New", accelerator: "CmdOrCtrl+N", click: () => ran.push("new") }] },
  ];
  // Returning false from `onkeydown` cancels the key, so the site claims "k" for itself and leaves
  // the rest to the app.
  const { page, tab, around } = await show(`<input id="one"><input id="two">
    <script>onkeydown = (event) => event.key !== "k"</script>`);
  // The app keeps "q", so it never reaches the field: the first one holds "a" and not "aq".
  page.on("key", ({ key, keep }) => key === "q" && keep());
  await around.click("#before");
  // The first Tab goes from the button into the view and is the app's; the second reaches the
  // first field and the third the next one, both within the site.
  await tab.press("Tab", "Tab", "a", "q", "Tab", "b");
  await expect.poll(() => tab.evaluate("[one.value, two.value]")).toEqual(["a", "b"]);

  const session = await page.attachDebugger("1.3");
  // Modifier 2 is Control. This chord comes from the debugger, so it must not run the menu's
  // command; `ran` would otherwise hold "new" twice.
  await session.send("Input.dispatchKeyEvent", { type: "rawKeyDown", key: "n", code: "KeyN", modifiers: 2 });
  await tab.press("Control+K", "Control+J", "Control+N");
  await expect.poll(() => ran).toEqual(["new"]);
  // Control+K is missing because the site cancelled it, and the debugger's "n" because no user
  // pressed it. The keys typed into the fields are missing as well.
  expect(await around.evaluate("keys")).toEqual(["Tab", "j", "n"]);

  // From the last field Tab leaves the site for the button behind it, and Shift+Tab from the first
  // field leaves for the one before it.
  await tab.press("Tab");
  await around.waitFor("document.activeElement === after");
  await around.press("Shift+Tab");
  await tab.click("#one");
  await tab.press("Shift+Tab");
  await around.waitFor("document.activeElement === before");
});

test("a site's questions are put to the user, who can stop them when they never end", async () => {
  const { window, page, tab, overlay, site } =
    await show(`<button onclick="answers = [confirm('Sure?'), prompt('Name?', 'Ann')]">ask</button>
    <button onclick="for (;;) alert('again')">loop</button><button onclick="print()">print</button>`);
  await tab.click({ text: "ask" });
  await overlay.see({ text: "Sure?" });
  // Buttons are counted from 0, and a first `confirm` has Cancel and then OK.
  await driver.answer(window, 1);
  // Enter was meant for what was there before.
  await overlay.see({ label: "Name?", selector: "input:focus" });
  // This Enter comes while the dialog is still marked as fresh and must do nothing, or the answer
  // would be "Ann". Once the mark is gone, what is typed replaces the suggested name.
  await overlay.press("Enter");
  await overlay.see("dialog:not([data-fresh])");
  await overlay.type("Bo\n");
  await tab.waitFor("answers.join() === 'true,Bo'");

  // What cannot be done for the site is said, and not passed over.
  const askToPrint = [() => tab.click({ text: "print" }), () => tab.press("Control+P")];
  for (const ask of askToPrint) {
    await ask();
    await driver.answer(window, 0);
    await overlay.gone("dialog");
  }

  await tab.click({ text: "loop" });
  await driver.answer(window, null); // only one that follows another can be stopped
  await overlay.click({ text: "Stop these messages" });
  await overlay.gone("dialog");
  // The loop still runs, as silenced alerts are answered unseen and the next one follows. Loading
  // another page must get past it nonetheless.
  await page.load(`${site}/next`);
  expect(await tab.evaluate("document.title")).toBe("/next");
});

test("a server's question for a password is put to the user, again after a wrong one, but not without end", async () => {
  const { window, view, page, tab, around, overlay, site } = await show();
  // In the handler `name` is the frame's own, empty at first, so `++name` counts 1, 2, 3, 4. The
  // frame loads `c`, `c?1`, `c?2` and `c?3` and then stops, which is enough to ask again and
  // again.
  const parts = `<img src="a"><iframe src="b"></iframe><iframe src="c" onload="++name < 4 && (src = 'c?' + name)">`;
  const server = createServer(({ url, headers }, response) => {
    if (url === "/parts") return void response.setHeader("Content-Type", "text/html").end(parts);
    // Undoes the Basic scheme, which sends user name and password joined by a colon in base64.
    // Without the header the result is empty, and the reply is then "For:".
    const given = Buffer.from(headers.authorization?.replace("Basic ", "") ?? "", "base64").toString();
    response.writeHead(given === "Ann:open sesame" ? 200 : 401, { "WWW-Authenticate": "Basic" }).end(`For:${given}`);
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => server.close().closeAllConnections());
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;

  const refused = page.load(address);
  // The first button is Cancel. The load still ends, with the body that the server sent along with
  // its refusal.
  await driver.answer(window, 0);
  await refused;
  expect(await tab.evaluate("document.body.innerText")).toBe("For:");

  // This load is given up for the next one and may fail for that, hence the `catch`. Its question
  // must go with it.
  const left = page.load(address).catch(() => {});
  await overlay.see("dialog");
  await page.load(`${site}/form`);
  await overlay.gone("dialog");
  await left;

  // Whoever types a password goes on in its field, also when the page is taken elsewhere.
  const overtaken = page.load(address).catch(() => {});
  await overlay.fill({ label: "Password" }, "open ");
  await page.load(`${site}/form`);
  await overlay.see({ text: /^The page no longer waits for this/ });
  await overtaken;
  // The dialog stays although its page has gone, so these keys complete "open " in the same field
  // and do not spill into the site.
  await overlay.type("sesame\n");
  expect(await overlay.evaluate("shellRoot().querySelector('[type=password]').value")).toBe("open sesame");
  await overlay.click({ label: "Cancel" });
  await overlay.gone("dialog");

  // It waits for the words that the user is writing in the app, and takes none.
  await around.evaluate("before.outerHTML = '<textarea id=before></textarea>'");
  await around.click("#before");
  let asked = false;
  shell.browsing.viewOf(view).page.tab?.engine.browser.on("Fetch.authRequired", () => {
    asked = true;
  });
  await around.type("My");
  const unasked = page.load(address).catch(() => {});
  // Keeps typing until the engine reports the server's question, so that the question is sure to
  // arrive in the middle of the words. How often that takes is open, hence the `+` in the pattern
  // below.
  await expect.poll(() => around.type(" big").then(() => asked)).toBe(true);
  await around.type(" plan\n");
  await overlay.see("dialog");
  expect(await around.evaluate("before.value")).toMatch(/^My( big)+ plan\n$/);
  await around.type("more ");
  // Keys typed just as the dialog has come up must not end up in its fields.
  expect(await overlay.evaluate("shellRoot().querySelector('dialog input').value")).toBe("");
  await driver.answer(window, 0);
  await unasked;

  // One question for both frames, a second as one loads again, and then no more. The image just does not show.
  const loaded = page.load(`${address}parts`);
  // Both frames share an origin and hence one question. Cancelling it sets `lastRefused`, so the
  // next question, which comes within ten seconds, has the button that stops them.
  await driver.answer(window, 0);
  await overlay.click({ text: "Stop these messages" });
  await loaded;
  await overlay.gone("dialog");

  const entered = page.load(address);
  // The wrong password brings the question back. Having signed in does not count as a refusal, so
  // nothing is silenced in between.
  for (const password of ["guess", "open sesame"]) {
    await overlay.fill({ label: "User name" }, "Ann");
    await overlay.fill({ label: "Password" }, password);
    await overlay.press("Enter");
  }
  await entered;
  expect(await tab.evaluate("document.body.innerText")).toBe("For:Ann:open sesame");
});

test("a view ends on a movement's last frame; hidden it is not drawn, and it comes back in another window, reloaded too", async () => {
  const { window, view, tab, overlay, other, colourAt } = await show(`<body style="background: blue">`);
  await view.page.load(`${other}/form`); // in another process
  // Twenty dark reds follow one another frame by frame, and lime comes last with no change after
  // it. If that frame were lost and not asked for again, the view would stay red.
  await tab.evaluate(`(async () => {
    for (let red = 0; red < 20; red++) {
      document.body.style.background = "rgb(" + red * 5 + " 0 0)";
      await new Promise(requestAnimationFrame);
    }
    document.body.style.background = "lime";
  })()`);
  await expect.poll(() => colourAt(300, 300)).toBe("0,255,0");

  window.detach(view);
  await overlay.gone(".view");
  await tab.waitFor("document.hidden");
  view.setBounds({ x: 0, y: 0, width: 300, height: 200 });

  // Whoever works with it wakes it.
  expect(Buffer.from(await view.page.capture()).readUInt32BE(16)).toBe(300);

  const second = await app.open();
  second.window.attach(view);
  // The app's page around the view is loaded afresh, and must find the view again and draw it.
  await second.page.reload();
  await tab.waitFor("!document.hidden");
  const drawn = await driver.overlay(second.window);
  await drawn.waitFor("shellRoot().querySelector('canvas')?.width === 300");
});

test("on a fine screen and in a zoomed window every pixel is the screen's, and the pointer lands true", async () => {
  const { window, view, page, tab, around, overlay, colourAt } = await show(`<body style="margin: 0; height: 3000px">
    <div style="margin: 100px; width: 50px; height: 50px; background: lime"></div>
    <script>onmousedown = ({ x, y }) => (at = [x, y])</script>`);
  // Zero leaves width and height as they are, so this makes the screen twice as fine and nothing
  // else.
  await around.send("Emulation.setDeviceMetricsOverride", { width: 0, height: 0, deviceScaleFactor: 2, mobile: false });
  await tab.waitFor("devicePixelRatio === 2 && innerWidth === 600");
  // At two pixels of the frame for one of the page, 290 is 145, inside the square that runs from
  // 100 to 150, and 310 is 155, just beyond it.
  await expect.poll(() => Promise.all([colourAt(290, 290), colourAt(310, 310)])).toEqual(["0,255,0", "255,255,255"]);
  expect(await overlay.box("canvas")).toEqual(VIEW_BOUNDS);
  await tab.click({ x: 120, y: 130 });
  await expect.poll(() => tab.evaluate("at")).toEqual([120, 130]);
  const session = await page.attachDebugger("1.3");
  // The debugger counts in the page's pixels as well, so its point must arrive unchanged however
  // fine the screen is.
  await session.send("Input.dispatchMouseEvent", { type: "mousePressed", x: 40, y: 30, button: "left" });
  await expect.poll(() => tab.evaluate("at")).toEqual([40, 30]);
  const png = Buffer.from(await page.capture(900));
  // Width and height stand at bytes 16 and 20. The page is 600 wide, so a picture 900 wide is one
  // and a half times as large, and its height of 750 stands for 500.
  expect([png.readUInt32BE(16), png.readUInt32BE(20)]).toEqual([900, 750]);

  shell.menus.run({ role: "zoom-in" }, window);
  await expect.poll(() => window.page.zoom).toBeCloseTo(1.1);
  view.setBounds({ x: 220, y: 110, width: 550, height: 440 });
  // Bounds are in the window's pixels and not in those of its zoomed page: 550 / 1.1 = 500.
  await expect.poll(async () => Math.round((await overlay.box("canvas")).width)).toBe(500);
  await tab.click({ x: 110, y: 220 });
  // Compared in tens, since the division by the zoom may move the point by a fraction: 110 gives
  // 11 and 220 gives 22.
  await expect.poll(() => tab.evaluate("at.map((part) => Math.round(part / 10))")).toEqual([11, 22]);
  // The app is shared, so the zoom is put back for the tests that follow.
  shell.menus.run({ role: "actual-size" }, window);
  await expect.poll(() => window.page.zoom).toBe(1);
});

test("the developer tools inspect a site from a second view, beside the app's debugger and without a port", async () => {
  const { window, page } = await show("<h1>A heading</h1><style>h1 { color: rebeccapurple }</style>");
  const session = await page.attachDebugger("1.3");
  const into = shell.createView({ profile: null });
  into.setBounds({ x: 0, y: 0, width: 900, height: 600 });
  window.attach(into);
  await page.openDevTools(into);
  const tools = await driver.view(window, "tools");
  const shows = (text: string) => {
    // `textContent` stops at shadow roots, of which the tools' page is built, so each one is
    // searched in turn.
    const has = `(function has(root) {
      return root.textContent.includes("${text}") || [...root.querySelectorAll("*")].some((one) => one.shadowRoot && has(one.shadowRoot));
    })(document.body)`;
    return tools.waitFor(has, 60_000);
  };
  await shows("A heading");
  await tools.click({ x: 60, y: 70 }, { button: "right" });
  await shows("Edit as HTML");
  if (installed("ss")) {
    const sockets = execFileSync("ss", ["-Hltnp"], { encoding: "utf8" });
    // Lists the listening TCP sockets with their owners; none may belong to a process of this app.
    // The comma after the id keeps 12 from matching 123.
    expect(processesWith(app.folder).filter((id) => sockets.includes(`pid=${id},`))).toEqual([]);
  }
  page.closeDevTools();
  into.page.close();
  // Closing the tools must leave the app's own debugger session at work, and the site's view as
  // the one view in the window.
  expect(await session.send("Runtime.evaluate", { expression: "1 + 1" })).toMatchObject({ result: { value: 2 } });
  expect(driver.viewBounds(window)).toEqual([VIEW_BOUNDS]);
});
