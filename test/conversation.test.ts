// Reading a long conversation: following its end, keeping one's place, and finding what is not drawn.
import { createHold } from "@tolvan-ai/ai/testing";
import { expect, test, vi } from "vitest";
import { HostedSession } from "../src/main/session/session-host/hosted-session";
import { answered, asked, branchOf, call, returned } from "../src/testing/entries";
import { openApp, type RunningApp } from "../src/testing/open-app";
import { focused } from "../src/testing/sidebar";
import { openStoredSession } from "../src/testing/stored-session";
import type { Files } from "../src/testing/write-files";

const BOX = ".conversation-scroller";
const JUMP = ".conversation-jump";
const COUNT = ".find-bar output";
/**
 * These strings are code that runs in the page, which is why they are put together as text.
 */
const box = `document.querySelector("${BOX}")`;
/**
 * How many pixels lie below the visible part; 0 is the very end. The tests accept up to 1, as
 * scrollTop can be a fraction while the other two are rounded.
 */
const distance = `(${box}.scrollHeight - ${box}.scrollTop - ${box}.clientHeight)`;
/**
 * A callback runs before its frame is painted, so the second one is needed to know that the first
 * frame has been laid out and drawn.
 */
const frames = "new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)))";

/** Replies of many heights, few of which a guess from their length gets right. */
function turns(count: number) {
  // Four entries a turn: question, tool call, its result and the answer. The remainder by 7 gives
  // 0 to 6 points, so question 300 has 6 and 301 would have 0.
  const turn = (n: number) => [
    asked(`Question ${n}`),
    answered([call(`read${n}`, "read", { path: `file-${n}.txt` })]),
    returned(`read${n}`, `Contents of number ${n}.`),
    answered(
      `Answer ${n} is **here** (a.b).\n\n${"- point\n".repeat(n % 7)}\n[docs](https://example.com/here) 1 &lt; 2*x`,
    ),
  ];
  return branchOf(...Array.from({ length: count }, (_, index) => turn(index + 1)).flat());
}

/**
 * Waits until the rail knows the first question, so a test that starts from here has the whole
 * session loaded. The fixed window size keeps positions comparable within a test.
 */
async function openLong(count: number, files: Files = {}) {
  const app = await openApp();
  await app.page.resize(1100, 800);
  const { sessionId } = await openStoredSession(app, turns(count), files);
  await app.page.see({ text: `Question ${count}` });
  // The end of a long session shows before the rest is there.
  await app.page.see({ label: "Go to your message: Question 1" });
  return { app, page: app.page, sessionId };
}

async function scrollBy({ page }: RunningApp, pixels: number): Promise<void> {
  // The comma makes the promise the value of the expression, so the call returns after the scroll
  // has been drawn and positions can be measured at once.
  await page.evaluate(`(${box}.scrollTop += ${pixels}, ${frames})`);
}

/** A message near the top edge, and where it stands. */
function landmark({ page }: RunningApp): Promise<{ text: string; top: number }> {
  // Takes the first message that starts below the top edge and passes over one the edge cuts
  // through. Two equal landmarks mean that the same message stands at the same height, which is
  // how these tests show that nothing moved.
  return page.evaluate(`[...document.querySelectorAll(".item-said")]
    .map((said) => ({ text: said.innerText, top: said.getBoundingClientRect().top }))
    .find(({ top }) => top > ${box}.getBoundingClientRect().top)`);
}

async function topOf({ page }: RunningApp, text: string): Promise<number> {
  return (await page.box({ text, selector: ".item-said" })).y;
}

test("a reply that streams into a long session is followed, but never while the reader is further up", async () => {
  const { app, page } = await openLong(1000, { "a.txt": "text" });
  // The first reply stops after 30 of its 40 pieces, at "First 29.", and the second after 20, at
  // "Second 19.". Between the holds the test can scroll and measure while a reply is unfinished.
  const holds = [createHold(), createHold()] as const;
  const lines = (name: string) => Array.from({ length: 40 }, (_, index) => `${name} ${index}.\n\n`);
  const listing = [{ name: "read", arguments: { path: "a.txt" } }];
  app.server.reply(
    { text: lines("First"), toolCalls: listing, hold: holds[0], holdAfter: 30, tokensPerSecond: 300 },
    { text: lines("Second"), hold: holds[1], holdAfter: 20, tokensPerSecond: 300 },
  );
  // A thousand turns are loaded, yet fewer than a hundred rows may be in the document.
  expect((await page.texts(".transcript-row")).length).toBeLessThan(100);

  // Sending comes back to the end from anywhere.
  await scrollBy(app, -5000);
  await page.see(JUMP);
  await page.fill("textarea", "Go on");
  await page.press("Enter");
  await page.see({ text: "First 29." });
  await page.waitFor(`${distance} <= 1`);
  await page.gone(JUMP);

  await page.wheel(BOX, { y: -3000 });
  await page.waitFor(`${distance} > 2500`);
  // The wheel may scroll smoothly, so this waits until two readings, two frames apart, agree. The
  // first reading is compared with undefined and can never end the wait.
  await page.evaluate(`new Promise((done) => { let last; (function look() {
    if (last === (last = ${box}.scrollTop)) done(); else ${frames}.then(look); })(); })`);
  const before = await landmark(app);
  holds[0].release();
  await page.see({ label: "Jump to the end · 2 new" });
  // By now the rest of the first reply, the tool call and half of the second have been added below
  // the reader. Without this wait the comparison might come before anything could have moved.
  await holds[1].reached;
  expect(await landmark(app)).toEqual(before);
  await app.screenshots("away");

  await page.click(JUMP);
  await page.see({ text: "Second 19." });
  await page.waitFor(`${distance} <= 1`);
  expect(await focused(app)).toBe("Message");

  // Three pixels up let go of the end; coming near it again takes it up.
  await scrollBy(app, -3);
  const held = await page.box({ text: "Second 19." });
  holds[1].release();
  await page.see({ text: "Second 39." });
  expect(await page.box({ text: "Second 19." })).toEqual(held);
  await page.see({ label: "Send" });
  // Stops 60 pixels short of the end. Making the window 200 lower would leave about 260 pixels
  // below if the end were not being followed again, so a distance of 1 proves that it is.
  await page.evaluate(`(${box}.scrollTop += ${distance} - 60, ${frames})`);
  await page.resize(1100, 600);
  await page.waitFor(`${distance} <= 1`);
});

test("a long session is at hand before its older items are, and they move nothing when they come", async () => {
  const app = await openApp();
  const { page, server } = app;
  await page.resize(1100, 800);
  const held: (() => void)[] = [];
  // The real method is taken before the spy replaces it, or the held calls would end up in the
  // spy.
  const { sendOlder } = HostedSession.prototype;
  // This has to be a function and not an arrow: it needs the session it was called on, to hand
  // that to the real method later.
  const sending = vi.spyOn(HostedSession.prototype, "sendOlder").mockImplementation(function (
    this: HostedSession,
    ...asked
  ) {
    held.push(() => sendOlder.apply(this, asked));
  });
  // The helper for long sessions cannot be used here, since it waits for question 1, which does
  // not come while the older items are held.
  await openStoredSession(app, turns(300));
  await page.see({ text: "Question 300" });
  server.reply("At once.");
  await page.fill("textarea", "Go on");
  await page.press("Enter");
  await page.see({ text: "At once." });
  await page.fill("textarea", "A draft");
  await page.press("Control+F");
  // Records each text the counter takes from here on, so a wrong count that shows for a moment is
  // caught too. The list is global because a later evaluation reads it; the braces keep the
  // constant out of the page's global scope.
  await page.evaluate(`{
    globalThis.counts = [];
    const count = document.querySelector("${COUNT}");
    new MutationObserver(() => counts.push(count.textContent)).observe(count, { subtree: true, childList: true, characterData: true });
  }`);
  // Answer 100 is among the items still held back, so at this point the search cannot know whether
  // there is a match.
  await page.type("Answer 100 is");
  await scrollBy(app, -1500);
  await page.see(JUMP);
  const before = await landmark(app);

  sending.mockRestore();
  for (const send of held) send();
  await page.see({ label: "Go to your message: Question 1" });
  // Never that there are none.
  await expect.poll(() => page.evaluate("counts")).toEqual(["1 of 1"]);
  expect(await landmark(app)).toEqual(before);
  expect(await page.evaluate(`document.querySelector("textarea").value`)).toBe("A draft");
});

test("rows that come and go move nothing, and keep their folds, the selection and the focus", async () => {
  const { app, page } = await openLong(300);

  // A fold at the very end opens downward: its head stays under the pointer.
  const head = ".transcript-row:nth-last-child(3) .transcript-head";
  const pressed = await page.box(head);
  await page.click(head);
  // Opens the tool call inside the fold. The focus stays on it, and so does the check further down
  // for "Read file-300.txt".
  await page.press("Tab", "Enter");
  await page.see({ text: "Contents of number 300." });
  expect(await page.box(head)).toEqual(pressed);

  // The last message but one is question 299. Its text must stay selected when the scrolling takes
  // it far out of view.
  await page.evaluate(`getSelection().selectAllChildren([...document.querySelectorAll(".item-said")].at(-2))`);
  // Twenty legs of 350 pixels go 7000 up, through rows whose heights were only guessed. After each
  // leg the landmark must stand 350 lower, to within half a pixel, so a wrong guess may not show
  // as a jump.
  for (let leg = 0; leg < 20; leg++) {
    const { text, top } = await landmark(app);
    await scrollBy(app, -350);
    expect(await topOf(app, text)).toBeCloseTo(top + 350, 0);
  }
  // Question 300 has left the document, while its neighbours with the selection and the focus are
  // still there.
  await page.gone({ text: "Question 300" });
  expect(await page.evaluate("String(getSelection()).trim()")).toBe("Question 299");
  expect(await focused(app)).toMatch(/^Read file-300.txt/);

  // The rail leads to messages that were never drawn.
  await page.click({ label: "Go to your message: Question 1" });
  await page.press("ArrowDown", "ArrowDown", "ArrowDown", "ArrowDown", "ArrowDown", "ArrowDown", "Enter");
  const message = (await focused(app)).replace("Go to your message: ", "");
  await expect.poll(() => page.text(".rail-peek")).toBe(message);
  expect((await landmark(app)).text).toBe(message);
  // Had the arrow keys done nothing, Enter would have led back to question 1 and the checks above
  // would pass all the same.
  expect(message).not.toBe("Question 1");
  await app.screenshots("rail");

  const place = await landmark(app);
  // Showing more detail unfolds the tool results above and below, which changes many heights at
  // once. The message at the top edge must not move.
  await app.request("settings.setTranscriptDetail", { detail: "verbose" });
  await page.see({ text: `Contents of number ${message.split(" ")[1]}.` });
  await expect.poll(() => landmark(app)).toEqual(place);
  await app.request("settings.setTranscriptDetail", { detail: "normal" });

  await page.click(".transcript-head");
  await scrollBy(app, 3000);
  await page.gone({ text: "Contents of number 300." });
  await page.press("End");
  // The row had left the document, so it is drawn anew and must remember that it was open.
  await page.see({ text: "Contents of number 300." });

  // A copy takes all that is selected, drawn or not; but a pointer that scrolls by leaving the box selects no further.
  const copied = async () => {
    await page.press("Control+C");
    return app.driver.clipboardText();
  };
  await page.drag({ text: "Question 300", selector: ".item-said p" }, "h1");
  await expect.poll(copied).toMatch(/docs 1 .*\n\nQuestion 300$/s);
  // The line break in the pattern tells question 1 from 10 or 100.
  expect(await copied()).not.toContain("Question 1\n");
  // As when the row that was clicked has gone: nothing is selected, and the clipboard keeps what it has.
  await page.evaluate("getSelection().collapse(document.querySelector('.transcript-row').parentElement, 1)");
  expect(await copied()).not.toContain("Question 1\n");
  await page.drag({ text: "Question 300", selector: ".item-said p" }, { by: { x: -600, y: 0 } });
  await expect.poll(copied).toBe("Question 300");
  await page.press("Home");
  // The shift click stretches the selection from question 300 up to question 2. Question 150 lies
  // between them and must be copied although it is not drawn; question 1 lies outside.
  await page.click({ text: "Question 2", selector: ".item-said p" }, { modifiers: ["Shift"] });
  await expect.poll(copied).toContain("\nQuestion 150\n");
  expect(await copied()).not.toContain("Question 1\n");
  // With the focus in no field, Control+A is meant for the conversation and takes it from the
  // first question to the last answer.
  await page.evaluate("document.activeElement.blur()");
  await page.press("Control+A");
  await expect.poll(copied).toMatch(/^Question 1\n\nAnswer 1 .*\nAnswer 300 is \*\*here/s);
});

test("the reader's place outlives the panel that covers it", async () => {
  const { app, page } = await openLong(300);
  await scrollBy(app, -20_000);
  const place = await landmark(app);
  await page.click({ label: "Panel" });
  await page.click({ label: /^Maximi[sz]e/ });
  // Maximizing takes the scroller out of the document, so its scroll position is lost with it and
  // has to be restored from elsewhere.
  await page.gone(BOX);
  await page.click({ label: /^Restore/ });
  await page.see(BOX);
  await expect.poll(() => landmark(app)).toEqual(place);

  // And a look at another view in its stead, where the heights of rows further up are guesses again.
  await page.press("Control+Shift+T");
  await page.see(".tree-list-row");
  await page.press("Escape");
  await page.see(BOX);
  await expect.poll(async () => Math.abs((await topOf(app, place.text)) - place.top)).toBeLessThan(1);
});

test("the paragraph at the top edge stays there when the panel makes a long reply wrap anew", async () => {
  const app = await openApp();
  const { page } = app;
  await page.resize(1300, 800);
  const reply = Array.from({ length: 60 }, (_, n) => `Part ${n}. ${"Words that wrap. ".repeat(25)}`).join("\n\n");
  await openStoredSession(app, branchOf(asked("Tell"), answered(reply)));
  await page.see({ text: /^Part 59/ });
  // The first paragraph that ends below the top edge, so one that is cut through counts. Seven
  // letters are just enough for "Part 30".
  const atEdge = `[...document.querySelectorAll(".markdown p")]
    .find((part) => part.getBoundingClientRect().bottom > ${box}.getBoundingClientRect().top).innerText.slice(0, 7)`;
  await scrollBy(app, -100);
  // Puts the start of paragraph 30 thirty pixels above the edge. The whole reply is one message,
  // so holding the top of the message in place would not do: the paragraphs above wrap to other
  // heights.
  await scrollBy(
    app,
    await page.evaluate<number>(
      `document.querySelectorAll(".markdown p")[30].getBoundingClientRect().top - ${box}.getBoundingClientRect().top + 30`,
    ),
  );
  const width = `document.querySelector(".markdown").clientWidth`;
  const wide = await page.evaluate<number>(width);
  // The first round opens the panel and waits for a narrower text, the second closes it and waits
  // for the old width.
  for (const change of ["<", "==="]) {
    await page.click({ label: "Panel" });
    await page.waitFor(`${width} ${change} ${wide}`);
    await page.evaluate(frames);
    expect(await page.evaluate(atEdge)).toBe("Part 30");
  }
});

test("a live group keeps its newest row in view, and does not fold while it is being read", async () => {
  const names = Array.from({ length: 12 }, (_, index) => `name-${index}`);
  const { app, page } = await openLong(20, Object.fromEntries(names.map((name) => [name, "text"])));
  const thinking = createHold();
  const reads = names.map((path) => ({ name: "read", arguments: { path } }));
  app.server.reply({ toolCalls: reads }, { text: "So much.", hold: thinking });
  await page.fill("textarea", "Look");
  await page.press("Enter");
  await thinking.reached;
  await page.see({ text: "name-11" });
  // The group scrolls by itself. A scrollTop above 0 shows that its rows do not all fit, and the
  // sum shows that it stands at its end.
  await page.waitFor(`(({ scrollTop, scrollHeight, clientHeight }) => scrollTop > 0 && scrollTop + clientHeight === scrollHeight)(
    document.querySelector(".step-group-rows"))`);

  // Names in code are a little narrower once their font is there.
  await page.waitFor(`${distance} <= 1 && document.fonts.status === "loaded" &&
    !document.getAnimations().some((running) => running instanceof CSSTransition)`);
  // Leaving the end means that the user is reading. The finished group gets its title but must
  // stay open, and folds once the end is reached again.
  await scrollBy(app, -100);
  const read = await page.box({ text: "name-11" });
  thinking.release();
  await page.see({ text: /^Read 12 files/ });
  await page.see({ label: "Send" });
  expect(await page.box({ text: "name-11" })).toEqual(read);
  await scrollBy(app, 1000);
  await page.gone({ text: "name-11" });
});

test("find counts and reaches matches in rows that are not drawn", async () => {
  const { app, page, sessionId } = await openLong(300);
  // The match is painted as a highlight and is no element of its own, so the test reads its range
  // from the highlight registry.
  const current = `[...CSS.highlights.get("find-current")][0]`;
  async function expectMatch(count: string, line: string): Promise<void> {
    await expect.poll(() => page.texts(COUNT)).toEqual([count]);
    await page.waitFor(`${current}.startContainer.parentElement.closest("p").innerText.startsWith("${line}")`);
    await page.waitFor(`(({ top }) => top > ${box}.getBoundingClientRect().top && top < ${box}.getBoundingClientRect().bottom)(
      ${current}.getBoundingClientRect())`);
  }

  await page.click("textarea");
  await page.press("Control+F");
  // Across the bold word, in any case, and with a point that is only a point.
  await page.type("00 IS here (a.b");
  await expectMatch("3 of 3", "Answer 300");
  await page.press("Enter");
  await expectMatch("1 of 3", "Answer 100");
  await app.screenshots("find");
  await page.press("Shift+Enter", "Shift+Enter");
  await expectMatch("2 of 3", "Answer 200");

  // A new block is counted, and moves nothing.
  const before = await landmark(app);
  app.server.reply("Answer 400 is here (a.b).");
  // Sent as a request and not from the box, because sending from there scrolls to the end.
  await app.request("session.prompt", { sessionId, text: "More", images: [] });
  await expectMatch("2 of 4", "Answer 200");
  expect(await landmark(app)).toEqual(before);

  // A link's address does not show, and so does not count.
  await page.fill({ label: "Find" }, "here");
  // The 300 stored replies and the new one make 301. Counting the addresses would add 300 more.
  await expect.poll(() => page.texts(COUNT)).toEqual([expect.stringMatching(/^(199|200) of 301$/)]);
  await page.fill({ label: "Find" }, "e");
  await expect.poll(() => page.texts(COUNT)).toEqual(["1 of 1000+"]);
  // The source has an escaped sign here, so this finds the text as it is drawn. The new reply
  // lacks it, which leaves 300.
  await page.fill({ label: "Find" }, "1 < 2*x");
  await expect.poll(() => page.texts(COUNT)).toEqual([expect.stringMatching(/ of 300$/)]);
  // These words stand in tool results alone, and those are folded.
  await page.fill({ label: "Find" }, "Contents of");
  await page.see({ text: "Text inside collapsed groups is not searched." });
  await app.screenshot("find-none");

  await page.press("Escape");
  await page.gone(".find-bar");
  expect(await focused(app)).toBe("Message");
  // Highlights belong to the document, not to the find bar, so closing the bar has to remove them.
  expect(await page.evaluate("CSS.highlights.size")).toBe(0);
});
