/*
 * Drives pages of a sample app and checks what passes between them and the main process: requests
 * with answers, events sent to a page and one-way messages back. The tests share one shell, so
 * each registers its handlers under channel names of its own, and only "echo" is set up beforehand
 * for several. Page code goes to evaluate as text, and its result comes back to be compared here.
 */
import { expect, test } from "vitest";
import { deferred } from "../deferred";
import { sharedApp } from "../testing/sample-app";

const { shell, open } = sharedApp({
  "pages/frames.html": `<iframe src="index.html"></iframe><iframe src="https://a.sample-visual.invalid/"></iframe>`,
});
shell.bridge.handle("echo", (message) => message);

test("a request is answered, or fails with the handler's message; the handler knows who sent it", async () => {
  const { window, page } = await open("index.html#view=1");
  shell.bridge.handle("who", (_message, sender) => [sender.window === window, sender.page.id, sender.frame]);
  shell.bridge.handle("fail", () => Promise.reject(new Error("No such session.")));
  // The handler itself succeeds here; its answer is what cannot be sent, and the page must get an
  // error rather than wait forever.
  shell.bridge.handle("odd", () => 1n);

  expect(await page.evaluate("app.request('who')")).toEqual([
    true,
    window.page.id,
    { main: true, address: `${shell.appPrefix}index.html#view=1` },
  ]);
  await expect(page.evaluate("app.request('fail')")).rejects.toThrow("No such session.");
  await expect(page.evaluate("app.request('odd')")).rejects.toThrow("BigInt");
  await expect(page.evaluate("app.request('none')")).rejects.toThrow('Nobody answers on the channel "none".');
});

test("60 MB go there and back", async () => {
  const { page } = await open();
  // The page compares the three strings of 20,000,000 characters itself, so that only three
  // booleans have to come back through evaluate.
  const same = await page.evaluate(`(async () => {
    const images = ["a", "b", "c"].map((letter) => letter.repeat(20_000_000));
    const back = await app.request("echo", images);
    return back.map((image, index) => image === images[index]);
  })()`);
  expect(same).toEqual([true, true, true]);
});

test("1,000 events arrive in order, a large one among them, and so do one-way messages", async () => {
  const { window, page } = await open();
  const heard: unknown[] = [];
  shell.bridge.listen("seen", (message) => heard.push(message));
  await page.evaluate(`app.listen("event", ({ number }) => app.send("seen", number))`);
  const numbers = Array.from({ length: 1000 }, (_, number) => number);
  for (const number of numbers) window.page.send("event", { number, text: "x".repeat(number === 500 ? 2e6 : 9) });
  await expect.poll(() => heard).toEqual(numbers);
});

test("of a steady flow of events none is passed by an answer, and the last ones arrive too", async () => {
  const { window, page } = await open();
  let sent = 0;
  async function flow(): Promise<number> {
    for (let count = 0; count < 200; count++) {
      // Gives the event loop a turn before each event, so that the 200 do not leave in one burst.
      await new Promise(setImmediate);
      window.page.send("event", ++sent);
    }
    return sent;
  }
  shell.bridge.handle("flow", flow);
  // The count rises only for the next number in line: if 4 came straight after 2, it would stay at
  // 2 and never reach the total.
  await page.evaluate(`window.heard = 0; app.listen("event", (number) => { if (number === heard + 1) heard++; })`);
  expect(await page.evaluate("app.request('flow').then((sent) => sent - heard)")).toBe(0);
  // Called directly, this flow has no answer behind it that could push the last events through.
  // The counter runs on from 200, so the page must reach 400.
  await page.waitFor(`heard === ${await flow()}`);
});

test("a page does not keep the messages that it has heard", async () => {
  const { window, page } = await open();
  const [count, length] = [2000, 60_000];
  for (let number = 1; number <= count; number++) {
    window.page.send("event", { number, text: "x".repeat(length) });
    if (number % 20 === 0) await page.evaluate("app.request('echo')");
  }
  // No collection is forced: that would empty the engine's caches too, which an ordinary one does not.
  const usage = await page.send("Runtime.getHeapUsage");
  // All texts together have 120,000,000 characters, so a page that kept them would be well above
  // this limit of 60,000,000 bytes.
  expect(Object(usage).usedSize).toBeLessThan((count * length) / 2);
});

test("an answer never reaches the document that has replaced the one that asked", async () => {
  const { page } = await open();
  const asked = [deferred<string>(), deferred<string>()];
  const waiting = [...asked];
  shell.bridge.handle("slow", () => waiting.shift()?.promise);
  await page.evaluate("void app.request('slow')");
  await page.reload();
  const second = page.evaluate("app.request('slow')");
  // Both requests must have reached the handler before either is answered; "old" then goes first,
  // while the new document is still waiting and could wrongly take it.
  await expect.poll(() => waiting).toEqual([]);
  asked[0]?.resolve("old");
  asked[1]?.resolve("new");
  expect(await second).toBe("new");
});

test("only the main frame of a window with a bridge has a way to the main process", async () => {
  const ways = "Object.getOwnPropertyNames(self).filter((name) => /^app$|shell/i.test(name))";
  const reports: string[] = [];
  shell.answerScheme("sample-visual", (address) => {
    reports.push(address);
    return { status: 200, headers: { "Content-Type": "text/html" }, body: `<script>fetch("/has:" + ${ways})</script>` };
  });
  const { page } = await open("frames.html");
  expect(await page.evaluate(`[${ways}, Object.isFrozen(app)]`)).toEqual([["app"], true]);
  expect(await page.evaluate(`frames[0].eval(${JSON.stringify(ways)})`)).toEqual([]);
  // The foreign frame reports by fetching an address. An empty list adds nothing after "has:",
  // whereas a visible "app" would give "has:app" and not match.
  await expect.poll(() => reports).toContain("sample-visual://a/has:");

  const bare = await open("index.html", { bridge: "" });
  expect(await bare.page.evaluate(ways)).toEqual([]);
});
