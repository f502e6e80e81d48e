// Replies as the real engine shows them: code, math, diagrams, links, images, and text that means harm.
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { createHold } from "@tolvan-ai/ai/testing";
import { expect, test } from "vitest";
import { ROOT } from "../src/testing/app";
import { IDLE, say } from "../src/testing/composer";
import { answered, asked, branchOf } from "../src/testing/entries";
import { openApp } from "../src/testing/open-app";
import { DIALOG, focused } from "../src/testing/sidebar";
import { openStoredSession } from "../src/testing/stored-session";

const REPLY = readFileSync(join(ROOT, "src/renderer/content/Markdown/fixtures/reply.md"), "utf8");
/**
 * Matches only once a drawing exists; the label alone may be there without one.
 */
const DRAWING = '[aria-label="Diagram"] > svg';
const COLOURED = ".markdown-lines > span";

test("a reply shows coloured code, math and a diagram, and leads to its files and pages", async () => {
  const app = await openApp();
  const { page } = app;
  await page.resize(1600, 1400);
  const { sessionId } = await openStoredSession(
    app,
    branchOf(asked("Why twice?"), answered(`${REPLY}\n\nOn average $\\bar{p}$.`)),
    {
      "src/refund.ts": "one\ntwo\n",
    },
  );
  await page.see({ selector: COLOURED, text: "export" });
  await page.see(".markdown-formula[data-display] .katex");
  await page.see(".katex .accent");
  const colour = (selector: string) => page.evaluate(`getComputedStyle(document.querySelector("${selector}")).color`);
  // The accent is the bar over p. It has to have the same colour as the formula around it.
  expect(await colour(".katex .accent")).toBe(await colour(".katex:has(.accent)"));
  await page.see({ text: "Paid once", within: DRAWING });
  // Two prices in one sentence must not be read as a formula between dollar signs.
  await expect.poll(() => page.text(".markdown")).toContain("between $3 and $4 each");
  await expect.poll(() => page.texts(".markdown-footnotes li")).toEqual(['Under "Idempotency".']);
  await app.screenshots("reply");
  await page.resize(960, 1400);
  // Zero means that nothing in the reply sticks out sideways at the narrow width.
  expect(
    await page.evaluate(
      "(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth)(document.querySelector('.markdown'))",
    ),
  ).toBe(0);
  await app.screenshot("reply-narrow");
  await page.resize(1600, 1400);

  // Selects from the start of one element to the end of another, or just the one if no second is
  // given, then copies with the real key. Callers poll it, which selects and copies afresh on each
  // try.
  const copied = async (from: string, to = from) => {
    await page.evaluate(`((from, to) => {
      getSelection().setBaseAndExtent(from, 0, to, to.childNodes.length);
    })(document.querySelector('.markdown ${from}'), document.querySelector('.markdown ${to}'))`);
    await page.press("Control+C");
    return app.driver.clipboardText();
  };
  // A list number is no text in the page, yet it has to be in the copy. The quote below likewise
  // gives back the source of its formulas, and the table puts tabs between its cells.
  await expect.poll(() => copied("ol > li:nth-child(2)", "li.markdown-task")).toMatch(/^2\. Run the tests:\n/);
  await expect.poll(() => copied("blockquote p")).toContain("is $p = 1 - (1 - t)^n$ for $n$ attempts.");
  await expect
    .poll(() => copied("tbody tr", "tbody tr:nth-child(2)"))
    .toMatch(/^Answers at once\t1\t.*\nTimes out once\t2\t/);
  await expect.poll(() => copied(".markdown-lines")).toBe("npm test -- src/payments # all of them");

  await page.click({ label: "Code", within: ".code-frame" });
  await page.see({ selector: "pre", text: /^flowchart LR/ });
  await page.click({ label: "Copy code" });
  await expect.poll(() => app.driver.clipboardText()).toBe("npm test -- src/payments # all of them");
  await page.click({ text: "gateway's guide" });
  await expect.poll(() => app.driver.openedAddresses()).toEqual(["https://example.com/guide"]);
  await page.click({ text: "src/refund.ts:2" });
  await expect
    .poll(async () => (await app.session(sessionId)).files.open)
    .toMatchObject([{ path: "src/refund.ts", lines: { start: 2, end: 2 } }]);
});

test("hostile text stays text", async () => {
  const app = await openApp();
  const { page } = app;
  const hostile = [
    '<img src=x onerror="window.broken = true"><script>window.broken = true</script>',
    "a <style>body { display: none }</style> <iframe src='https://evil.test'></iframe>",
    "![pixel](https://evil.test/p.png) [run](javascript:window.broken=true) [data](data:text/html,x) [top](#top)",
    "[file](file:///etc/passwd) [ref][r]\n\n[r]: JaVaScRiPt:window.broken=true",
    String.raw`$\href{javascript:window.broken=true}{x}$ $\includegraphics{https://evil.test/m.png}$`,
    '```mermaid\nflowchart LR\n  A["<img src=x onerror=window.broken=true>"] --> B[Linked]\n  click B href "https://evil.test"\n```',
    "```mermaid\nflowchart LR\n  A --> -->\n```",
    `${">".repeat(300)} deep`,
    `Marks: a${"\u0301".repeat(40_000)}`,
  ];
  // Formulas that must be left as their source. In the first, every call triples its argument, so
  // three nested calls make 27 letters; the second nests 150 roots, and the third has 2,000 terms.
  const unset = [
    String.raw`\def\a#1{#1#1#1}\a{\a{\a{x}}}`,
    `${"\\sqrt{".repeat(150)}x${"}".repeat(150)}`,
    `${"x_1^2+".repeat(2_000)}x`,
  ];
  hostile.push(...unset.map((formula) => `$${formula}$`));
  // 14,000 characters without a single blank. It is joined on as the last paragraph, where the
  // check below looks for it.
  const withoutBlanks = "ภาษาไทย".repeat(2_000);
  await openStoredSession(app, branchOf(asked("Read this"), answered([...hostile, withoutBlanks].join("\n\n"))));
  // The next three waits make sure that the diagrams and formulas are done. Without them, the
  // checks for active elements could pass on a reply that is not rendered yet.
  await page.see({ text: "Linked", within: DRAWING });
  await page.see({ text: /^The diagram could not be drawn: Error at line 2/ });
  await page.see(".katex");
  const active =
    "[...document.querySelectorAll('.markdown :is(a, [role=link], img, image, script, style, iframe, foreignObject)')]";
  // Of all the links, images and frames in the text, just the remote image leaves an element, a
  // link that names its address instead of loading it. The script, data, file and anchor links
  // give none.
  expect(await page.evaluate(`${active}.map((element) => element.outerHTML)`)).toEqual([
    expect.stringMatching(/^<span role="link".*"https:\/\/evil.test\/p.png".*>pixel<\/span>$/),
  ]);
  await expect.poll(() => page.text(".markdown")).toContain(hostile[0]);
  // Formulas without KaTeX output show their source, in the order in which they were written.
  expect(await page.texts(".markdown-formula:not(:has(.katex))")).toEqual(unset);
  expect((await page.texts(".markdown p")).at(-1)).toBe(withoutBlanks);
  // Every attempt above would set this one property, so it is looked for after everything has been
  // drawn.
  expect(await page.evaluate("'broken' in window")).toBe(false);
  await app.screenshot("hostile");
});

test("a reply made to stall the parser streams in as plain text, and can be searched", async () => {
  const app = await openApp();
  const { page } = app;
  await openStoredSession(app, branchOf(asked("Hello"), answered("Hello.")));
  // Three shapes that cost a parser far more than their length suggests: 3,000 openings of
  // emphasis with their closings, a table of 1,500 columns by 1,500 rows, and a list nested 5,000
  // deep. The bold word at the end shows that ordinary text after them is still formatted.
  const reply = [
    `${"*a **a ".repeat(3000)}a${" a** a*".repeat(3000)}`,
    `${"|a".repeat(1500)}\n${"|-".repeat(1500)}\n${"a\n".repeat(1500)}`,
    `${"- ".repeat(5000)}a`,
    "The **end**.",
  ].join("\n\n");
  // Cuts the reply into pieces of at most 2,000 characters. With the s flag the dot takes line
  // breaks too, so nothing is lost between the pieces.
  app.server.reply({ text: reply.match(/.{1,2000}/gs) ?? [], tokensPerSecond: 30 });
  await say(app, "Read this");
  await page.see({ selector: "strong", text: "end" });
  await page.see(IDLE);
  expect(await page.texts(".markdown :is(em, td)")).toEqual([]);
  await page.press("Control+F");
  // These characters meet only in the middle of the first part, where "**a " is followed by "a"
  // and " a**". One match therefore shows that the stars are searchable text.
  await page.type("*a a a**");
  await page.see({ text: "1 of 1" });
});

test("while a reply streams, long code stays open and a diagram waits for its closing fence", async () => {
  const app = await openApp();
  const { page } = app;
  await openStoredSession(app, branchOf(asked("Hello"), answered("Hello.")));
  // The first hold stops the text before the diagram's closing fence. The second keeps the run
  // going once the fence has come, so that the drawing and the end of the run can be told apart.
  const [unclosed, closed] = [createHold(), createHold()];
  const code = Array.from({ length: 31 }, (_, line) => `line${line + 1} = 1\n`).join("");
  const text = [`\`\`\`python\n${code}\`\`\`\n\n`, "```mermaid\nflowchart LR\n  A --> B\n", "```"];
  const reading = { name: "ls", arguments: {} };
  app.server.reply({ text, hold: unclosed, holdAfter: 2, toolCalls: [reading] }, { text: "Done.", hold: closed });
  await say(app, "Draw it");
  // Without its fence the diagram still shows as code.
  await page.see({ selector: ".markdown-lines", text: /^flowchart LR/ });
  await page.see({ selector: COLOURED, text: /line31/ });
  // All 31 lines are open and there is no button to fold them while the text streams.
  await page.gone({ text: /^Show (all|less)/ });

  unclosed.release();
  // The drawing appears with the closing fence, while the second reply is still held.
  await page.see(DRAWING);
  closed.release();
  await page.see(IDLE);
  // The code folds only when the run has ended, and the button then opens it again.
  await page.gone({ text: /line31/ });
  await page.click({ text: "Show all 31 lines" });
  await page.see({ text: /line31/ });
  await page.see({ text: "Show less" });
});

test("a long reply is one text: its list counts on, its columns stand in line, its headings skip no level", async () => {
  const app = await openApp();
  const { page } = app;
  await openStoredSession(app, branchOf(asked("Hello"), answered("Hello.")));
  const hold = createHold();
  // Numbers 100 to 194. Only the first row has a long note, so columns measured from a later part
  // of the table alone would come out differently.
  const rows = Array.from({ length: 95 }, (_, row) => `| ${row + 100} | ${row ? "a" : "long ".repeat(60)} | b |\n`);
  const text = [
    `### Deep\n\n${"Words.\n\n".repeat(130)}###### Deeper\n\n> # Quoted\n\n### Under it\n\nA line\nthat goes on\n\n`,
    `${"3. item\n".repeat(51)}\n| # | Note | End |\n| - | - | - |\n${rows.join("")}`,
    "\nDone.",
  ];
  // The hold comes after the second piece, so the whole table has arrived and only "Done." is
  // outstanding.
  app.server.reply({ text, hold, holdAfter: 2 });
  await say(app, "Tell");
  // Evaluates an expression for each matching element, with the element as "one", and returns the
  // numbers in the order of the page.
  const all = (selector: string, value: string) =>
    page.evaluate<number[]>(`[...document.querySelectorAll(".markdown ${selector}")].map((one) => ${value})`);
  // The last cells must begin within two pixels of each other over all rows. Each number must also
  // fit on one line: the range around its text has one rectangle per line.
  async function expectColumnsInLine(): Promise<void> {
    const lefts = await all("td:last-child", "one.getBoundingClientRect().left");
    expect(Math.max(...lefts) - Math.min(...lefts)).toBeLessThan(2);
    const lines = await all(
      "td:first-child",
      "(r => (r.selectNodeContents(one), r.getClientRects().length))(new Range())",
    );
    expect(new Set(lines)).toEqual(new Set([1]));
  }
  await page.see({ selector: "td", text: "194" });
  await expectColumnsInLine();
  const tableTop = () =>
    all("table", `Math.round(one.getBoundingClientRect().top - one.closest(".markdown").getBoundingClientRect().top)`);
  // Measured in mid-stream and compared twice, once with parts out of sight left unrendered and
  // once after the end. A shift would mean that the text jumps under the reader.
  const whileStreaming = await tableTop();
  // Runs out of sight rest, and hold their room meanwhile.
  await page.waitFor(`!document.querySelector(".markdown-run > p").checkVisibility({ contentVisibilityAuto: true })`);
  expect(await tableTop()).toEqual(whileStreaming);
  hold.release();
  await page.see(IDLE);
  expect(await tableTop()).toEqual(whileStreaming);
  await expectColumnsInLine();
  // The last list ends at its start plus its items less one. With 51 items counted from 3 that is
  // 53, even if the list is made up of several elements.
  expect((await all("ol", "one.start + one.children.length - 1")).at(-1)).toBe(53);
  // The levels written are 3, 6, 1 and 3. They become 2, 3, 2 and 3, so none lies more than one
  // below the heading before it.
  expect(await all(":is(h3, h4, h5, h6)", "Number(one.ariaLevel)")).toEqual([2, 3, 2, 3]);
  await page.press("Control+F");
  // The two words stand on different lines of the source, and the search has to find them across
  // the break.
  await page.type("line that");
  await page.see({ text: "1 of 1" });
});

test("a text is whole once a call follows it, while the run goes on", async () => {
  const app = await openApp();
  await openStoredSession(app, branchOf(asked("Hello"), answered("Hello.")));
  const hold = createHold();
  const text = "1. Count[^n]\n\n[^n]: By hand.\n\nThe count is:\n42";
  // The first reply ends with a call, and the held second one keeps the run going. The paragraph
  // and footnote must be complete during that time.
  app.server.reply({ text, toolCalls: [{ name: "ls", arguments: {} }] }, { text: "Done.", hold });
  await say(app, "Count");
  await app.page.see({ selector: "p", text: /^The count is:\s42$/ });
  await expect.poll(() => app.page.texts(".markdown-footnotes li")).toEqual(["By hand."]);
  hold.release();
  await app.page.see(IDLE);
});

test("the dates of a chart do not touch, and a numbered task's box stands beside its words", async () => {
  const app = await openApp();
  const { page } = app;
  await page.resize(1300, 1000);
  const reply = [
    "```mermaid\ngantt\n  dateFormat YYYY-MM-DD\n  section Work\n  Build :2026-01-05, 14d\n  Try :2026-01-19, 21d\n```",
    "```mermaid\nmindmap\n  root((Plan))\n    Build\n    Try\n```",
    "1. [x] Find the cause\n2. [ ] Mend it",
    "It costs $5 for **basic** and $10 for pro. **注意：**参见https://example.com/a，然后继续。",
  ];
  await openStoredSession(app, branchOf(asked("Plan"), answered(reply.join("\n\n"))));
  await page.see(".tick text");
  await page.see(".mindmap-node-label");
  // The distance from each date to the end of the one before it. The first has no predecessor and
  // adds nothing.
  const gaps = await page.evaluate<number[]>(`[...document.querySelectorAll(".tick text")]
    .map((date) => date.getBoundingClientRect())
    .flatMap((date, index, all) => (index ? date.left - all[index - 1].right : []))`);
  // Guards the next check, since the minimum of an empty list is Infinity and would pass.
  expect(gaps.length).toBeGreaterThan(4);
  expect(Math.min(...gaps)).toBeGreaterThan(0);
  const [box, words] = [await page.box(".markdown-task input"), await page.box(".markdown-task p")];
  // The top of the box may not lie above the top of its words.
  expect(box.y).toBeGreaterThanOrEqual(words.y);
  await app.screenshots("charts");
});

test("thumbnails open a viewer that walks over all images of a message", async () => {
  const app = await openApp();
  const { page } = app;
  const images = [];
  // Widths from 400 to 2,000 pixels, one per image, let the test tell by the natural width which
  // image the viewer really shows.
  for (let number = 1; number <= 5; number++) {
    const data = await page.evaluate<string>(`(() => {
      const canvas = Object.assign(document.createElement("canvas"), { width: ${number * 400}, height: 500 });
      Object.assign(canvas.getContext("2d"), { fillStyle: "hsl(${number * 60} 50% 60%)" }).fillRect(0, 0, 2000, 500);
      return canvas.toDataURL().split(",")[1];
    })()`);
    images.push({ type: "image", mimeType: "image/png", data } as const);
  }
  await openStoredSession(app, branchOf(asked([{ type: "text", text: "Look" }, ...images]), answered("Seen.")));
  const shown = (number: number) =>
    page.waitFor(`document.querySelector('img[alt="Image ${number} of 5"]')?.naturalWidth === ${number * 400}`);
  await expect.poll(() => page.texts(".images > button")).toEqual(["", "", "", "", "+1"]);

  await page.click({ text: "+1" });
  await shown(5);
  expect(await focused(app)).toBe("Close");
  // The viewer does not wrap. At image 5 the right arrow does nothing and the left one leads to 4;
  // with wrapping, the two would end at 5 again.
  await page.press("ArrowRight", "ArrowLeft");
  await shown(4);
  await app.screenshots("viewer");
  await page.press("ArrowLeft", "ArrowLeft");
  await page.click({ label: "Previous image" });
  await shown(1);
  // The same at the other end: left stays at 1, right leads to 2.
  await page.press("ArrowLeft", "ArrowRight");
  await shown(2);

  const file = join(app.home, "saved.png");
  await page.click({ text: "Save as…" });
  await app.driver.answer(app.window, file);
  // The second image is on show, so the saved file must hold its data byte for byte.
  await expect.poll(() => readFileSync(file, "base64")).toBe(images[1]?.data);
  await page.press("Escape");
  await page.gone(DIALOG);
  // The focus returns to the button that opened the viewer, although another image was shown last.
  expect(await focused(app)).toBe("Open Image 5 of 5");
});
