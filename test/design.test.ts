// Designs and visuals in the real window: from the agent's tools to the canvas, the exports and the next session.
import { execFileSync } from "node:child_process";
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { toolCall } from "@tolvan-ai/ai/testing";
import { within } from "@tolvan-ai/base";
import { expect, test, vi } from "vitest";
import { serveSite } from "../src/testing/browser";
import { IDLE, inMenu, inTranscript, say } from "../src/testing/composer";
import { branchWithVisuals, deck, pngSize, prototype, showCanvas } from "../src/testing/designs";
import { PIXEL } from "../src/testing/host-project";
import { openApp, type RunningApp } from "../src/testing/open-app";
import { panelTab } from "../src/testing/panes";
import { addSession, focused, inDialog, row } from "../src/testing/sidebar";
import { openStoredSession } from "../src/testing/stored-session";

// Every frame and every drawing starts a process.
vi.setConfig({ testTimeout: 240_000 });

/**
 * Takes only the direct child with the name, so `texts(LABELS)` gives one entry for each artboard
 * on the canvas.
 */
const LABELS = ".artboard-label > .cut";
/**
 * An artboard holds either a picture or a live page. This matches only live pages that have been
 * marked as loaded, so waiting for it means the page can be used.
 */
const LOADED = ".artboard iframe[data-loaded]";
const ZOOM = { label: /Zoom to 100%$/ };

/**
 * The viewport units and the print sheet are there to be got wrong: both change the layout if the
 * page is drawn at another viewport height or for another medium than intended.
 */
const BASKET = `<link rel="stylesheet" href="files/css/shop.css"><style media="print">@import "files/css/paper.css"</style>
  <header>storefront</header><main id="basket"><p>Tea</p><p style="min-height: 20vh; max-width: 100vmin">Cups</p><button>Pay</button></main>`;
/**
 * The header is 200 pixels high as long as the viewport is at most 900, which makes the page 1200
 * with `main`. If the viewport were stretched to those 1200 for a full picture, the header would
 * become 500 and the page would grow again. The sheets also import and refer to each other by
 * relative paths, so these must be resolved from each sheet and not from the page.
 */
const SHOP_FILES = {
  "css/shop.css": `@import "screen.css"; body { font: 32px sans-serif } header { color: white; background: #0e7490 url(../dot.svg) }
    main { height: 1000px } p, button { margin: 0; height: 200px; width: 100%; font: inherit }`,
  "css/screen.css": "header { height: max(200px, 100vh - 700px) }",
  "css/paper.css": "main { height: 3000px }",
  "dot.svg": `<svg xmlns="http://www.w3.org/2000/svg" width="20" height="20"><circle cx="9" cy="9" r="1"/></svg>`,
};
/** A page learns of comment mode a moment after the button was pressed. Its own click then picks nothing. */
const ECHO = `<script>onmessage = ({ data }) => data.on && (basket.click(), parent.postMessage("picking", "*"));
  onpointermove = () => parent.postMessage("pointed", "*")</script>`;
/** As of a frame that is told its size only after its page has been parsed. */
const LATE_SIZE = `<script>innerWidth = 0;
  onload = () => { innerWidth = document.body.clientWidth; dispatchEvent(new Event("resize")) }</script>`;
/**
 * The heading's width of 50vw reveals which viewport width a slide is laid out for.
 */
const SLIDES = ["One", "Two", "Three"]
  .map((title) => `<section data-slide><h1 style="width: 50vw">${title}</h1></section>`)
  .join("");

function label(text: string) {
  return { text, selector: LABELS };
}

/**
 * Limited to the canvas panel, so a control with the same name elsewhere in the window is not
 * taken.
 */
function inCanvas(name: string) {
  return { label: name, within: ".design" };
}

async function choose({ page }: RunningApp, menu: string, entry: string | RegExp): Promise<void> {
  await page.click(inCanvas(menu));
  await page.click(inMenu(entry));
}

/**
 * The replies are queued before the message is sent, since the model is asked as soon as it goes
 * out. The closing text can appear before the turn is over, hence the second wait for `IDLE`. Give
 * each turn in a session its own text, or the wait is met by an earlier answer.
 */
async function turn(app: RunningApp, text: string, ...calls: ReturnType<typeof toolCall>[]): Promise<void> {
  app.server.reply(...calls, `Done: ${text}`);
  await say(app, text);
  await app.page.see(inTranscript(`Done: ${text}`), 45_000);
  await app.page.see(IDLE);
}

/**
 * Reduces the canvas to what has to survive undo, restart, fork and import: the names in order,
 * the content hashes and the places. Two results can then be compared with `toEqual`.
 */
async function designsOf(app: RunningApp, sessionId: string) {
  const { designs, places } = (await app.session(sessionId)).designs;
  return { names: designs.map(({ name }) => name), hashes: designs.map(({ hash }) => hash), places };
}

/**
 * Waits for the name to appear in the home folder, so it has to be one that is not there yet;
 * otherwise the wait ends at once with the older file.
 */
async function exported(app: RunningApp, entry: string | RegExp, name: string): Promise<string> {
  await choose(app, "Export", entry);
  await app.driver.answer(app.window, join(app.home, name));
  await expect.poll(() => readdirSync(app.home), { timeout: 45_000 }).toContain(name);
  return join(app.home, name);
}

/** Until every live page lets the user pick. */
async function startPicking({ page }: RunningApp, press: () => Promise<void>): Promise<void> {
  // Installed before `press()`, or early answers would be lost. It collects the windows that sent
  // "picking", as set off by `ECHO`. The closing `, 0` makes the expression yield a plain number
  // instead of the handler.
  await page.evaluate(
    `pickers = new Set(), onmessage = ({ data, source }) => data === "picking" && pickers.add(source), 0`,
  );
  await press();
  // `every` is true for an empty list, so the check for at least one frame keeps the wait from
  // ending before a page is live.
  await page.waitFor(
    `frames.length > 0 && [...document.querySelectorAll(".artboard iframe[title*=basket]")].every((frame) => pickers.has(frame.contentWindow))`,
  );
  // `ECHO` clicks the basket by script before it answers. No comment may have opened from that, as
  // only the user's own press picks.
  expect(await page.texts(".comments")).toEqual([]);
}

/**
 * Needs `pdfinfo` on the machine and throws if it is absent or rejects the file. Runs of spaces
 * are folded into one so that the patterns need not know how the columns are aligned.
 */
function pdfFacts(file: string): string {
  return execFileSync("pdfinfo", [file], { encoding: "utf8" }).replace(/ +/g, " ");
}

test("the agent draws; the user moves, comments, undoes and saves; all is there after a restart, in a fork and elsewhere", async () => {
  const app = await openApp();
  const { workspaceId, folder } = await app.addProject(SHOP_FILES);
  const sessionId = await addSession(app, workspaceId, "Shop");
  await app.request("session.setApprovalMode", { sessionId, mode: "yolo" });
  await app.page.click(row("Shop"));
  await app.page.see({ text: "Done." });
  // All five calls belong to one turn, so the edit works on the deck written just before it and
  // the screenshot on the new basket. The edit also makes slide 2 read "Refunds".
  await turn(
    app,
    "Draw",
    toolCall("design_write", {
      name: "basket",
      title: "One basket",
      kind: "prototype",
      html: BASKET + ECHO + LATE_SIZE,
    }),
    toolCall("design_write", { name: "news", title: "What changed", kind: "deck", html: SLIDES }),
    toolCall("design_edit", { name: "news", edits: [{ oldText: "Two", newText: "Refunds" }] }),
    toolCall("design_screenshot", { name: "basket", viewport: "phone" }),
    toolCall("show_visual", { title: "How baskets merge", html: "<h2>Guest and account</h2><p>become one.</p>" }),
  );
  // The last request is the one sent after the tools have run, so its messages contain their
  // results, the screenshot among them.
  const { messages, system } = app.server.requests.at(-1) ?? expect.unreachable();
  expect(system).toContain("Design interface prototypes and slide decks");
  const [shot] = messages.flatMap(({ images }) => images ?? []);
  // As tall as the linked style sheet makes it.
  expect(pngSize(Buffer.from(shot?.data ?? "", "base64"))).toEqual([390, 1200]);

  await app.page.see(panelTab("Design"));
  // Three sizes of the basket and three slides make six. The visual counts only once it is put on
  // the canvas, which later brings the number to nine.
  await expect.poll(() => app.page.texts(LABELS)).toHaveLength(6);
  // The panel opened by itself while the agent worked, and must not have taken the focus from the
  // message box.
  expect(await app.page.evaluate("document.activeElement.localName")).toBe("textarea");
  await app.page.click(inCanvas("Fit all"));
  // With everything fitted into view the artboards are small, and all six are shown as pictures
  // instead of live pages.
  await app.page.waitFor(`document.querySelectorAll(".artboard img").length === 6`, 45_000);
  await app.screenshots("design-beside");
  await app.page.click(inCanvas("Expand"));
  await expect.poll(async () => (await app.page.box(".session-view-column")).width).toBe(380);

  await app.page.click(inCanvas("Fit all"));
  await app.page.hover({ selector: ".artboard", nth: -1 });
  await app.page.drag(label("What changed · Slide 3"), { by: { x: -40, y: 60 } });
  // The drop is stored with a delay, so this polls. `user: true` marks a place chosen by hand, and
  // the later comparisons of `places` depend on it.
  await expect
    .poll(async () => (await designsOf(app, sessionId)).places)
    .toMatchObject({ "news/slide-3": { user: true } });

  // From so far away it is a picture, and the first press brings it near.
  await startPicking(app, async () => {
    await app.page.click(inCanvas("Comment"));
    await app.page.click(".artboard img");
    await app.page.see(LOADED);
  });
  const frame = await app.page.box(".artboard");
  // `frame.width / 1440` is the scale of the desktop board. At 500 page pixels the spot is in the
  // middle of the second paragraph: the header ends at 200, "Tea" at 400 and "Cups" at 600. On a
  // board shown 720 wide that is 250 pixels down.
  const spot = { x: frame.x + 20, y: frame.y + (frame.width / 1440) * 500 };
  // Until the page's frame has been drawn once, a click on it goes to the canvas.
  await app.page.evaluate(
    `pointed = false, addEventListener("message", ({ data }) => (pointed ||= data === "pointed"))`,
  );
  let step = 0;
  // Moves one pixel to and fro between tries, because a pointer that stays where it is need not
  // cause another `pointermove`.
  const point = () => app.page.hover({ ...spot, x: spot.x + (step++ % 2) }).then(() => app.page.evaluate("pointed"));
  await expect.poll(point).toBe(true);
  await app.page.click(spot);
  await expect.poll(() => focused(app)).toBe("Comment on One basket");
  await app.page.click(".comments textarea");
  await app.page.insertText("  Larger, please. ");
  // Leaves the design pane with an unfinished comment and comes back. The text typed before must
  // still be there, as it is part of what is sent further down.
  await app.request("panel.open", { sessionId, pane: "files" });
  await app.page.gone(".comments");
  await app.request("panel.open", { sessionId, pane: "design" });
  await app.page.click(".comments textarea");
  writeFileSync(join(app.home, "sketch.png"), PIXEL.data, "base64");
  // One file is a picture and the other is not. The refusal of the style sheet must not lose the
  // picture, which is expected in the request later.
  await app.page.dropFiles(".comments textarea", [join(app.home, "sketch.png"), join(folder, "css/shop.css")]);
  await app.page.see({ text: /^Only PNG/ });
  await app.screenshots("design-comment");
  expect(await app.page.texts(".attachments li")).toEqual([]);
  await app.page.press("Control+Enter");
  // Queued before the comments are sent, so the server has its answer ready when the request
  // arrives.
  app.server.reply(
    toolCall("design_edit", { name: "basket", edits: [{ oldText: "Cups", newText: "CUPS" }] }),
    "Larger.",
  );
  // Taken before the agent's edit, as the state that undo must bring back, including the slide
  // moved by hand.
  const before = await designsOf(app, sessionId);
  await app.page.click(inCanvas("Send comments to Tolvan"));
  await app.page.see(inTranscript("Larger."));
  // The edit causes one more request with its result, so the comment is in the request before the
  // last. It names the second paragraph, quotes its markup and carries the text without the spaces
  // typed around it.
  expect(app.server.requests.at(-2)?.messages.at(-1)).toMatchObject({
    text: expect.stringContaining(
      'element `#basket > p:nth-of-type(2)`\n> <p style="min-height: 20vh; max-width: 100vmin">Cups</p>\n[Image 1 attached]\nLarger, please.',
    ),
    images: [PIXEL],
  });
  // Without this, the comparison after the undo would also pass if the edit had changed nothing.
  expect(await designsOf(app, sessionId)).not.toEqual(before);
  await app.page.click(inCanvas("Undo last turn"));
  await app.page.see({ text: "basket", within: "dialog" });
  await app.screenshots("design-undo");
  await app.page.click(inDialog(/^Undo/));
  await expect.poll(() => designsOf(app, sessionId)).toEqual(before);

  await app.page.click({ label: "Put on canvas" });
  await expect.poll(() => app.page.texts(LABELS)).toHaveLength(9);
  await expect.poll(() => focused(app)).toBe("Canvas");
  await choose(app, "Save to project", /^Whole canvas/);
  await app.page.see({ text: "Saved to design/canvas.tolvan-design." });
  // The second save meets the file written by the first and has to ask. The focus starts on
  // "Cancel", so a stray Enter does not overwrite it.
  await choose(app, "Save to project", /^Whole canvas/);
  await expect.poll(() => focused(app)).toBe("Cancel");
  await app.screenshots("design-replace");
  await app.page.click(inDialog("Replace"));
  const saved = await designsOf(app, sessionId);
  // The visual joins the canvas as a design whose name is made from its title, "How baskets
  // merge".
  expect(saved.names).toEqual(["basket", "news", "how-baskets-merge"]);

  const remark = {
    design: "news",
    board: { kind: "slide", slide: 2 },
    selector: "h1",
    html: "",
    text: "Why?",
  } as const;
  // Left unsent on purpose, so that the restart has a pending comment with a picture to bring
  // back.
  await app.request("design.comment", { sessionId, comment: { ...remark, images: [PIXEL] } });

  await app.restart();
  await app.request("session.open", { sessionId });
  expect(await designsOf(app, sessionId)).toEqual(saved);
  // Checks the stored fields only. That the picture survived too is shown below, when the comment
  // is sent and the request contains it.
  await expect.poll(async () => (await app.session(sessionId)).comments).toMatchObject([{ ...remark, sent: false }]);
  app.server.reply("Because.");
  await app.request("session.sendComments", { sessionId });
  await expect.poll(() => app.server.requests.at(-1)?.messages.at(-1)).toMatchObject({ images: [PIXEL] });
  // The session is forked only after the turn has ended, so the copy is made from a settled state.
  await expect.poll(async () => (await app.session(sessionId)).running).toBe(false);
  const fork = await app.request("session.clone", { sessionId });
  expect(await designsOf(app, fork.sessionId)).toEqual(saved);

  const other = await addSession(app, workspaceId, "Other");
  await app.page.click(row("Other"));
  await app.page.click({ label: "Panel" });
  await app.page.click({ label: "Open a tab" });
  await app.page.click(inMenu("Design"));
  await app.page.see({ text: /^No designs yet/ });
  await app.screenshots("design-empty");
  await app.page.click(inCanvas("Import canvas…"));
  // Reads the file saved into the project by the first session. The equality below covers hashes
  // and places, so the file must carry the layout as well as the pages.
  await app.driver.answer(app.window, join(folder, "design/canvas.tolvan-design"));
  await app.page.see({ text: "3 designs put on the canvas." });
  expect(await designsOf(app, other)).toEqual(saved);
  // An ordinary message with no comment is enough for the agent to be told which designs are on
  // the canvas after an import.
  await turn(app, "Go on");
  expect(JSON.stringify(app.server.requests.at(-1)?.messages)).toContain(
    "Design canvas: basket, news, how-baskets-merge.",
  );
});

test("exports are read by other programs, and a deck is presented until its session closes", async () => {
  const app = await openApp();
  // As tall as the sheet makes it: a screen stays 900 pixels, however tall the page is drawn.
  const screens = `<style>@media (width > 0) { main { height: calc(100dvh + 100px) !important } }</style>`;
  const { sessionId } = await showCanvas(
    app,
    [prototype("basket", BASKET + screens), deck("news", SLIDES)],
    SHOP_FILES,
  );
  await app.page.click(inCanvas("Export"));
  await app.screenshots("design-export");
  await app.page.press("Escape");
  // PDF sizes are in points, at 0.75 for each CSS pixel: 390 wide gives 292.5, and 1200 tall gives
  // 900. One page means that the height was not split up.
  expect(pdfFacts(await exported(app, "PDF of this page", "page.pdf"))).toMatch(
    /Pages: 1\n.*Page size: 29\d[\d.]* x 900 /s,
  );
  // Twice the page's 390 by 1200, so the PNG is drawn at double density.
  expect(pngSize(readFileSync(await exported(app, /^PNG of/, "page.png")))).toEqual([780, 2400]);
  // The file has to stand by itself: the picture named in the style sheet is embedded as data, and
  // no reference into `files/` may remain.
  const page = readFileSync(await exported(app, "HTML file", "page.html"), "utf8");
  expect(page).toContain(`url("data:image/svg+xml;base64,${btoa(SHOP_FILES["dot.svg"])}")`);
  expect(page).not.toContain("files/");
  const site = await serveSite({ "/": page });
  const alone = app.shell.createView({ profile: null }).page;
  await alone.load(site.local);
  const facts = "[document.title, document.body.offsetHeight - innerHeight]";
  // The header's 200 plus `main`, which is the viewport height and 100 more, exceeds the viewport
  // by 300 at any height up to 900. The same figure here means the exported page still follows the
  // window it is opened in.
  expect(await alone.evaluateIsolated(1, facts)).toEqual(["basket", 300]);

  await app.page.hover({ selector: ".artboard", nth: 2 });
  await app.page.click(label("news · Slide 2"));
  const slides = await exported(app, "PDF, one slide a page", "deck.pdf");
  // A slide of 1920 by 1080 pixels is 1440 by 810 points, with one page for each of the three
  // slides.
  expect(pdfFacts(slides)).toMatch(/Pages: 3\n.*Page size: 1440 x 810 /s);

  async function present() {
    await app.page.click(inCanvas("Present"));
    await expect.poll(() => app.driver.auxiliaryWindows()).toHaveLength(1);
    return app.driver.page(app.driver.auxiliaryWindows()[0] ?? expect.unreachable());
  }
  // Slide 2 was selected above, and the talk starts there instead of at the first slide.
  const talk = await present();
  await talk.see({ text: "Two" });
  await app.screenshot("design-present", talk);
  // `offsetWidth` ignores scaling by transforms while `getBoundingClientRect` includes it. A
  // heading of 960 is half of 1920, the width the slide is laid out for, though the body takes up
  // 1600 on the screen. The first value checks that the page has no `tolvan` object.
  const shown =
    "[typeof tolvan, Math.round(document.body.getBoundingClientRect().width), document.querySelector('[data-tolvan-shown] h1').offsetWidth]";
  await expect.poll(() => talk.evaluate(shown)).toEqual(["undefined", 1600, 960]);
  await talk.press("Control+K", "Control+N"); // not for the window behind, where the next talk begins
  // The order matters, as each key starts from the slide reached by the one before. ArrowRight on
  // the last slide stays there and does not wrap to the first.
  for (const [key, title] of [
    ["End", "Three"],
    ["ArrowRight", "Three"],
    ["PageUp", "Two"],
    ["Home", "One"],
  ] as const) {
    await talk.press(key);
    // A read that fails while the slide changes becomes a string, which does not equal the list,
    // so the poll goes on.
    await expect.poll(() => talk.texts("h1").catch(String)).toEqual([title]);
  }
  await talk.press("Escape");
  await expect.poll(() => app.driver.auxiliaryWindows()).toEqual([]);
  await present();
  // Nobody closes this second talk; deleting its session has to do it.
  await app.request("session.delete", { sessionId });
  await expect.poll(() => app.driver.auxiliaryWindows()).toEqual([]);
});

test("the canvas is worked by keyboard alone, and the wheel moves it over a live page too", async () => {
  const app = await openApp();
  const { page } = app;
  const { sessionId } = await showCanvas(app, [prototype("basket", BASKET + ECHO, ["tablet", "phone"])], SHOP_FILES);
  await page.click({ label: "Open a tab" });
  await page.press("ArrowUp", "Enter");
  await expect.poll(() => focused(app)).toBe("Canvas");
  await page.waitFor(`document.querySelectorAll("${LOADED}").length === 2`);
  const start = await page.box(".artboard");
  await page.press("ArrowLeft");
  // The arrow moves the view, so the artboards go the other way: Left shifts them 80 pixels to the
  // right.
  await expect.poll(async () => (await page.box(".artboard")).x).toBeCloseTo(start.x + 80);

  await page.press("Tab", "ArrowRight", "Shift+ArrowDown", "Shift+ArrowDown");
  await expect.poll(() => focused(app)).toBe("basket · Phone");
  // The exact match shows that the arrow keys with Shift moved the phone board alone. The tablet
  // board was never moved and has no entry.
  await expect
    .poll(async () => (await designsOf(app, sessionId)).places)
    .toEqual({ "basket/phone": { x: 914, y: 80, user: true } });
  await app.screenshots("design-keyboard");

  await page.evaluate(`document.querySelector('.design [aria-label="Comment"]').focus()`);
  await startPicking(app, () => page.press("Enter"));
  // One label at a time has `tabindex="0"`, and Tab from there leads into its live page. The
  // button is what can take the focus in that page, so Enter picks it.
  await page.evaluate(`document.querySelector('.artboard-label[tabindex="0"]').focus()`);
  await page.press("Tab");
  await page.waitFor(`document.activeElement.localName === "iframe"`);
  await page.press("Enter");
  await page.see({ text: "#basket > button" });
  await expect.poll(() => focused(app)).toBe("Comment on basket");
  await page.press("Escape");
  await page.gone(".comments");
  // Closing the comment must return the focus to the canvas, or someone without a mouse would lose
  // their place.
  expect(await focused(app)).toBe("Canvas");

  const zoom = await page.text(ZOOM);
  await page.hover(LOADED);
  await page.wheel(LOADED, { y: -100, modifiers: ["Control"] });
  await expect.poll(() => page.text(ZOOM)).not.toBe(zoom);
  // Measured after the zoom has changed, so that the difference of 50 below comes from the plain
  // wheel turn alone.
  const { y } = await page.box(".artboard");
  await page.wheel(LOADED, { y: 50 });
  await expect.poll(async () => (await page.box(".artboard")).y).toBeCloseTo(y - 50);
});

test("a visual is as tall as its page, comes back as tall, tells of its error, and opens large", async () => {
  const app = await openApp();
  const { page } = app;
  const tall = (height: string) => `<div style="height: ${height}; background: var(--accent-bg)">A chart</div>`;
  const last = `${tall("100px")}<script>if (innerHeight < 200) throw new Error("No data")</script>`;
  // The last card's 100 pixels come out as 132, so 32 lie around the content. Card 13 then reaches
  // 300 only if its viewport units are taken from a height of 400: 200 + 200 - 132 + 32. Taken
  // from the frame's own height h, each fitting would give h - 100 and the card would keep
  // shrinking.
  await openStoredSession(
    app,
    branchWithVisuals([...Array(12).fill(tall("5000px")), tall("calc(50vh + 50vmin - 132px)"), last]),
  );
  const card = (number: number) => `[aria-label="Visual: Visual ${number}"]`;
  // Gives `undefined` when the card is not in the document. The scrolling steps below use this to
  // tell whether a row is drawn.
  const heightOf = (number: number) => `document.querySelector('${card(number)} .visual-card-box')?.offsetHeight`;
  await page.waitFor(`${heightOf(13)} === 300 && ${heightOf(14)} === 132`);
  await page.see({ text: "The page reported an error: Uncaught Error: No data" });
  await app.screenshots("visual-card");

  // As behind the maximized panel, where a page has no width yet.
  await page.evaluate(`new Promise((done) => {
    const [column, card] = document.querySelectorAll('.session-view-column, ${card(13)}');
    card.addEventListener("load", () => done((column.style.display = "")), { capture: true, once: true });
    column.style.display = "none";
    card.querySelector('[aria-label="Reload"]').click();
  })`);
  await page.waitFor(`${heightOf(13)} === 300`);

  await page.click(inTranscript("Show 14"));
  await page.evaluate(`document.querySelector(".conversation-scroller").scrollTop = 0`);
  // Card 1 holds 5000 pixels but is kept to 720. Card 13 has to be gone from the document first,
  // or its return could not be observed.
  await page.waitFor(`${heightOf(1)} === 720 && !${heightOf(13)}`);
  // The observer reports the height at the moment the card is put back, and a promise keeps its
  // first value. A card that came back at some default height and was corrected later would
  // therefore fail.
  const comingBack = await page.evaluate(`new Promise((done) => {
    new MutationObserver(() => ${heightOf(13)} && done(${heightOf(13)})).observe(document.body, { subtree: true, childList: true });
    // One leap may fall short, since the rows on the way are measured only when they are drawn.
    (function leap() {
      document.querySelector(".conversation-scroller").scrollTop = 1e6;
      if (!${heightOf(13)}) requestAnimationFrame(leap);
    })();
  })`);
  expect(comingBack).toBe(300);

  await page.click({ label: "Open large", within: card(14) });
  await expect.poll(() => focused(app)).toBe("Close");
  // The card itself is only 132 high, so the large view must not take over the height fitted to
  // its content.
  expect((await page.box("dialog iframe")).height).toBeGreaterThan(500);
  await app.screenshots("visual-large");
  await page.press("Tab");
  await page.waitFor(`document.activeElement.matches("dialog iframe")`);
  // The frame may be gone before it has confirmed the key that closes it.
  await expect.poll(() => within(3000, page.press("Escape")).then(() => page.texts("dialog"))).toEqual([]);
  // Card 2 is far above the end of the conversation, where the view stands after the steps before,
  // so the search has to bring its row back to be seen.
  await page.press("Control+F");
  await page.insertText("Visual 2");
  await page.see(card(2));
});
