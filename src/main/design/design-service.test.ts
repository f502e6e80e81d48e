// The tools and the service on real sessions and folders; only the drawing is stood in for.
import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { toolCall } from "@tolvan-ai/ai/testing";
import type { AppWindow } from "desktop-shell";
import { expect, test, vi } from "vitest";
import { deck, prototype } from "../../testing/designs";
import { tempFolder } from "../../testing/folders";
import { hostProject } from "../../testing/host-project";
import { readDesignResource } from "./design-resources";
import { DesignService } from "./design-service";

const WINDOW = { isDestroyed: () => false } as AppWindow;
const SLIDE = "<section data-slide>One</section>";
/**
 * As many designs as a session may hold, p0 to p49. The tests put a slice of them to land exactly
 * on the limit beside what is already there.
 */
const MANY = Array.from({ length: 50 }, (_, index) => prototype(`p${index}`, "x"));

async function setUp() {
  // The secret lies beside the design folder, so ../secret does exist. Only the check against the
  // root can refuse it.
  const resources = tempFolder({ "design/skill/SKILL.md": "Skill", "design/decks/a.html": "Deck", secret: "x" });
  const { host, create, server, folder } = await hostProject({
    options: {
      designResource: (path) => readDesignResource(join(resources, "design"), path),
      screenshotDesign: async () => "cG5n",
    },
  });
  const { session, say } = await create();
  session.approval.setMode("yolo");
  const png = vi.fn(async () => Buffer.from("png"));
  const pickFolder = vi.fn<() => Promise<string>>();
  const service = new DesignService({
    renderer: { png, pdf: png },
    canvasOf: (id) => host.session(id).designs,
    // Looked up by token in the host, so the service's check for an outdated drawing sees the
    // session's designs as they are then.
    designSession: (token) => host.designSession(token),
    // The item's id becomes the title, so a test chooses a visual's title by the id it passes.
    visual: (_sessionId, title) => ({ title, html: "<p>" }),
    openPresentWindow: () => WINDOW,
    saveFile: async () => null,
    pickFolder,
  });
  function importFrom(source: string) {
    pickFolder.mockResolvedValue(source);
    return service.import(session.id, WINDOW);
  }
  // A function, since the snapshot has to be read again after each change.
  const state = () => session.snapshot.designs;
  return { session, sessionId: session.id, say, server, folder, service, png, importFrom, state };
}

test("the tools answer the model in its own terms, and a refused call changes nothing", async () => {
  const { session, say, server, state } = await setUp();
  const write = (args: object) => toolCall("design_write", { title: "T", kind: "prototype", html: "<p>", ...args });
  const edit = (name: string, oldText: string) => toolCall("design_edit", { name, edits: [{ oldText, newText: "" }] });
  const shot = (args: Record<string, unknown>) => toolCall("design_screenshot", args);
  const listing = "The design resources:\ndecks/a.html\nskill/SKILL.md";
  // Each pair is a call and the whole text that the model must get for it. The calls build on each
  // other: d and p exist from the third and fourth on, and the refused edit of data-slide must
  // leave d intact for the edit of One that follows. The viewports were asked for as phone, tablet
  // but are answered as tablet, phone, which also makes tablet the default for a screenshot.
  const calls = [
    [toolCall("design_read"), "The session has no designs."],
    [write({ name: "d", kind: "deck" }), "A deck needs at least one <section data-slide> element."],
    [write({ name: "d", kind: "deck", html: SLIDE }), `Deck d ("T", 1 slides of 1920×1080) is on the Design canvas.`],
    [
      write({ name: "p", viewports: ["phone", "tablet"], positions: { "p/phone": { x: 1, y: 2 } } }),
      `Prototype p ("T", tablet 834px, phone 390px) is on the Design canvas.`,
    ],
    [edit("d", "data-slide"), "The deck would have no <section data-slide> element left."],
    [edit("x", "a"), "There is no design x. The session's designs: d (deck), p (prototype)."],
    [edit("d", "One"), `Changed Deck d ("T", 1 slides of 1920×1080) with 1 edit.`],
    [toolCall("design_read", { name: "d" }), `Deck d ("T", 1 slides of 1920×1080)\n\n<section data-slide></section>`],
    [shot({ name: "p" }), expect.stringContaining("Screenshot of p at the tablet viewport, light theme.")],
    [shot({ name: "p", viewport: "desktop" }), "p is drawn at tablet, phone only."],
    [shot({ name: "d", slide: 2 }), "d has 1 slides."],
    [toolCall("design_read", { name: "d", resource: "" }), listing],
    [toolCall("design_read", { resource: "\\decks\\a.html" }), "Deck"],
    [toolCall("design_read", { resource: "../secret" }), "../secret is not a design resource."],
    [toolCall("design_read", { resource: "no" }), `There is no design resource no. ${listing}`],
  ] as const;
  await say("Draw", ...calls.map(([call]) => call), "Done.");
  // The last request carries the conversation so far, so its tool messages are the results in the
  // order of the calls.
  const results = server.requests.at(-1)?.messages.filter(({ role }) => role === "tool");
  expect(results?.map(({ text }) => text)).toEqual(calls.map(([, result]) => result));
  // The place came from the model's call, not from a drag by the user, hence user is false.
  expect(state()).toMatchObject({ places: { "p/phone": { x: 1, y: 2, user: false } }, undoTurn: expect.any(String) });

  // Adds 48 designs to d and p, which makes 50. Writing p again must still work at the limit,
  // while a new name is refused.
  session.designs.put(MANY.slice(2), {}, "");
  await say("More", write({ name: "p" }), write({ name: "new" }), "Done.");
  expect(server.requests.at(-1)?.lastText).toBe("The session has 50 designs, the most it can have.");
  // The design p keeps its second position when it is written again, and without viewports in the
  // call it gets all three.
  expect(state().designs[1]?.viewports).toHaveLength(3);
});

test("an import renames what clashes, with its places, and puts nothing when there would be too many", async () => {
  const { session, sessionId, service, folder, importFrom, state } = await setUp();
  const save = (replace: boolean) => service.save({ sessionId, target: { kind: "canvas" }, replace });
  await expect(save(false)).rejects.toThrow("The canvas has no designs.");
  session.designs.put([{ ...deck("a", SLIDE), title: "Crème — v2" }], {}, "");
  // Half pixels are rounded up: 10.5 becomes 11 and -3.5 becomes -3. The deck has one slide, so
  // the place for a/slide-2 is dropped.
  service.place({ sessionId, places: { "a/slide-1": { x: 10.5, y: -3.5 }, "a/slide-2": { x: 0, y: 0 } } });
  const saved = join(folder, (await save(false)).path);
  // The same path a second time, without replace, is only reported.
  expect(await save(false)).toEqual({ kind: "exists", path: "design/canvas.tolvan-design" });
  expect(readFileSync(join(saved, "a.html"), "utf8")).toBe(SLIDE);

  // The name a is taken by the first import, so the new name comes from the title. The second
  // import finds that one taken too and gets the suffix -2.
  await importFrom(saved);
  await importFrom(saved);
  const place = { x: 11, y: -3, user: true };
  expect(state().places).toEqual({ "a/slide-1": place, "cre-me-v2/slide-1": place, "cre-me-v2-2/slide-1": place });

  // Neither an empty title nor 300 of these characters gives a usable name, so both fall back to
  // visual, the second with a number.
  expect([service.putVisual(sessionId, ""), service.putVisual(sessionId, "图".repeat(300))]).toEqual([
    "visual",
    "visual-2",
  ]);
  expect(session.designs.require("visual").html).toMatch(/^<style>.*font:14px.*padding:16px.*<\/style>\n<p>$/);
  // The first deck, two imports and two visuals. The 45 designs put next make 50, so an import of
  // one more would make 51.
  expect(state().designs).toHaveLength(5);
  session.designs.put(MANY.slice(5), {}, "");
  await expect(importFrom(saved)).rejects.toThrow("A session keeps at most 50 designs; the canvas would have 51.");
});

test("a broken or hostile canvas folder puts nothing on the canvas", async () => {
  const { importFrom, state } = await setUp();
  // The long file is one character over the limit of 300,000.
  const source = tempFolder({ "good.html": "<p>", "empty.html": "", "long.html": "x".repeat(300_001) });
  mkdirSync(join(source, "folder.html"));
  // The link's target is a real file that could be read, so the refusal must come from its being a
  // link.
  symlinkSync(join(tempFolder({ key: "secret" }), "key"), join(source, "link.html"));
  const entry = (file: string) => ({ name: "a", title: "A", kind: "prototype", viewports: [], file });
  // A valid design stands before the bad one, so an import that put designs as it read them would
  // leave one behind.
  const naming = (file: string, version = 1) =>
    JSON.stringify({ version, designs: [entry("good.html"), entry(file)], places: {} });
  for (const [manifest, failure] of [
    ["{", "The folder has no readable manifest.json."],
    [naming("good.html", 2), "manifest.json is not a Tolvan canvas of version 1."],
    [naming("../good.html"), "manifest.json is not a Tolvan canvas of version 1."],
    [naming("empty.html"), "empty.html is empty or longer than 300000 characters."],
    [naming("long.html"), "long.html is empty or longer"],
    [naming("folder.html"), "folder.html is not a file."],
    [naming("link.html"), "link.html is not a file."],
    [naming("gone.html"), "ENOENT"],
  ] as const) {
    writeFileSync(join(source, "manifest.json"), manifest);
    await expect(importFrom(source)).rejects.toThrow(failure);
  }
  // Checked once after all the failures, since a design put by any of them would still be there.
  expect(state().designs).toEqual([]);
});

test("a snapshot is drawn once for each version of a design, again after a failure, and never of another version", async () => {
  const { session, sessionId, service, png } = await setUp();
  const snapshot = (slide = 1) =>
    service.snapshot({ sessionId, design: "a", board: { kind: "slide", slide }, theme: "light" }, WINDOW);
  session.designs.put([deck("a", SLIDE)], {}, "");
  // The missing artboard is found before there is a promise, so this throws at once instead of
  // rejecting.
  expect(() => snapshot(2)).toThrow("a has no artboard a/slide-2.");
  png.mockRejectedValueOnce(new Error("No page."));
  await expect(snapshot()).rejects.toThrow("No page.");
  // Two requests at the same time share one drawing. With the failed attempt before them that
  // makes two calls, not three.
  expect(await Promise.all([snapshot(), snapshot()])).toEqual(Array(2).fill("data:image/png;base64,cG5n"));
  expect(png).toHaveBeenCalledTimes(2);
  session.designs.put([deck("a", `${SLIDE} `)], {}, "");
  // The design changes again while this request is pending. It is answered with an empty string
  // and the count stays at 2, so nothing was drawn for it.
  const overtaken = snapshot();
  session.designs.put([deck("a", `${SLIDE}  `)], {}, "");
  expect([await overtaken, png.mock.calls.length]).toEqual(["", 2]);
  // The same HTML as the overtaken request. It is drawn now, as the third call, which shows that
  // the empty answer was not kept for that version.
  session.designs.put([deck("a", `${SLIDE} `)], {}, "");
  expect([await snapshot(), png.mock.calls.length]).toEqual(["data:image/png;base64,cG5n", 3]);
});
