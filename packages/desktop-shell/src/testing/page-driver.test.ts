/*
 * Runs the page driver against one sample page and checks what that page itself noticed. Its
 * handlers push words into the global `heard`, which shows both what arrived and in which order.
 * While loading, the page also logs one error and throws another, and the tests of failure
 * messages and of collected errors look for these.
 */
import { expect, test } from "vitest";
import { sharedApp } from "./sample-app";

const { open, driver } = sharedApp({
  "pages/index.html": `<button hidden>Save</button><p>Saved</p>
    <section><label>Name <input></label><button aria-label="Close">×</button></section>
    <div id="card" draggable="true" ondragstart="event.dataTransfer.setData('text', 'card')">Card</div>
    <div id="bin" ondragover="return false" ondrop="heard.push(event.dataTransfer.getData('text')); return false">Bin</div>
    <button id="save" disabled style="margin-top: 2000px" onclick="heard.push('saved')">Save<kbd>Ctrl S</kbd></button>
    <div id="cover" style="position: fixed; inset: 0" hidden></div>
    <script>heard = []; console.error("Early", 1); missing()</script>`,
});

test("a click waits until its target is enabled, still and uncovered, and scrolls to it", async () => {
  const { page } = await open();
  // The cover goes after 150 ms; at 300 ms the button is enabled and starts to slide for another
  // 300 ms. "still" ahead of "saved" shows that the click waited for the slide to end.
  await page.evaluate(`
    cover.hidden = false;
    setTimeout(() => (cover.hidden = true), 150);
    setTimeout(() => {
      save.disabled = false;
      save.animate({ translate: ["600px", "0px"] }, 300).onfinish = () => heard.push("still");
    }, 300)`);
  await page.click({ text: "Save" });
  expect(await page.evaluate("heard")).toEqual(["still", "saved"]);
});

test("a click whose target shifts away at the last moment presses nothing else, and arrives once", async () => {
  const { page } = await open();
  // Two misses are staged. The first call of the window's `addEventListener` brings the cover
  // back, and the first press on the button moves it 300px before the release. `PageDriver.click`
  // has to aim again each time, yet the cover's own handler must not hear a press.
  await page.evaluate(`
    save.disabled = false;
    cover.onmousedown = () => heard.push("cover");
    cover.onpointerenter = () => setTimeout(() => (cover.hidden = true), 300);
    // The driver begins to listen right after its last look.
    const listen = addEventListener;
    addEventListener = (...values) => {
      addEventListener = listen;
      cover.hidden = false;
      listen(...values);
    };
    save.addEventListener("mousedown", () => (save.style.translate = "300px"), { once: true })`);
  await page.click({ text: "Save" });
  expect(await page.evaluate("heard")).toEqual(["saved"]);
});

test("keys, an input method and a drag have their real effects", async () => {
  const { page } = await open();
  await page.click({ label: "Name", within: "section" });
  await page.type("A+b é");
  // Selects the "é" just typed and deletes it, which leaves "A+b " for the composition. Inserting
  // "你" then replaces the unfinished "ni".
  await page.press("Shift+Left", "Backspace");
  await page.compose("ni");
  await page.insertText("你");
  expect(await page.text("input")).toBe("A+b 你");
  await page.drag("#card", "#bin");
  await page.waitFor("heard.includes('card')");
});

test("a failure says what was looked for, what shows instead, and the page's errors", async () => {
  const { page } = await open();
  // The pattern needs its `s` flag because the page's errors follow on lines of their own.
  await expect(page.see({ label: "Open", within: "section" }, 0)).rejects.toThrow(
    /Cannot see label "Open", within "section".*Name \| Close.*Early 1.*missing is not defined/s,
  );
  await expect(page.see("#cover", 0)).rejects.toThrow(/there but not visible. What shows: Saved/);
  // No limit of 0 is needed here: the driver turns a selector's syntax error into `Hopeless`.
  await expect(page.click("p >")).rejects.toThrow("not a valid selector");
});

test("a text that the page has yet to draw is not read as empty", async () => {
  const { page } = await open();
  // With `content-visibility: auto`, the browser skips drawing the contents while they are far
  // outside the viewport, here 9000px down.
  await page.evaluate(`document.body.insertAdjacentHTML("beforeend",
    '<p id="late" style="content-visibility: auto; height: 26px; margin-top: 9000px">Drawn late</p>')`);
  await expect(page.see("#late", 0)).rejects.toThrow("is not drawn");
  await page.evaluate("late.scrollIntoView()");
  expect(await page.text("#late")).toBe("Drawn late");
});

test("the errors of a window that nobody drove are still told when it has closed", async () => {
  // Has to come before `open`, as it listens only to windows created afterwards.
  const errors = driver.collectErrors();
  const { window } = await open();
  // Polling until the error is heard puts it in the collected list before the window is destroyed.
  await expect.poll(errors).toContain("Early 1");
  window.destroy();
  expect(await errors()).toContain("Early 1");
});
