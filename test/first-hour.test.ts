// A new user's first hour with the built program, from a fresh home folder, by keyboard and mouse alone.
import { spawnSync } from "node:child_process";
import { join } from "node:path";
import { createHold, type ModelServer, startModelServer, toolCall } from "@tolvan-ai/ai/testing";
import { expect, onTestFinished, test } from "vitest";
import { ROOT } from "../src/testing/app";
import { DOCK, IDLE, inDock, inTranscript, say } from "../src/testing/composer";
import { tempFolder } from "../src/testing/folders";
import { type TestRepository, tempRepository } from "../src/testing/git";
import { pressButton, tabTo } from "../src/testing/keyboard";
import { type DrivenProgram, runProgram, startDriven } from "../src/testing/program";
import { DIALOG, focused, inDialog, row } from "../src/testing/sidebar";

/**
 * The sum ignores the quantity: three pens at 2 come to 2 instead of 6. Later steps compare the
 * file with this exact text to tell whether an edit has been applied.
 */
const CART = `export function total(items) {
  return items.reduce((sum, item) => sum + item.price, 0);
}
`;
const SHOP = {
  "package.json": JSON.stringify({ name: "shop", type: "module", scripts: { test: "node cart.test.js" } }),
  "src/cart.js": CART,
  "cart.test.js": `import { equal } from "node:assert/strict";
import { total } from "./src/cart.js";
equal(total([{ price: 2, quantity: 3 }]), 6, "three pens cost three times one pen");
console.log("All is well.");
`,
};
const BUG = "Three pens cost as much as one";
const RUN_TESTS = toolCall("bash", { command: "npm test" });
const START_MS = 60_000;

/**
 * The old text "item.price" occurs once in CART. The second mend can use it again only because the
 * first has been undone by then.
 */
const editCart = (newText: string) =>
  toolCall("edit", { path: "src/cart.js", edits: [{ oldText: "item.price", newText }] });

interface Hour {
  readonly home: string;
  readonly server: ModelServer;
  readonly shop: TestRepository;
}

/**
 * Runs the check directly with Node and looks at the exit status alone, so the verdict on the
 * folder does not depend on what the program under test reports.
 */
function testsPass(shop: TestRepository): boolean {
  return spawnSync(process.execPath, ["cart.test.js"], { cwd: shop.root }).status === 0;
}

/** With nothing but an endpoint of one's own, and without the mouse. */
async function goThroughTheSetup(app: DrivenProgram, { server, shop }: Hour): Promise<void> {
  const { page } = app;
  // Waiting for the next step's number keeps the keys that follow from landing in the step being
  // left.
  async function goOnTo(step: number): Promise<void> {
    await pressButton(page, "Continue");
    await page.see({ text: `Step ${step} of 7` });
  }
  async function enter(field: string, text: string): Promise<void> {
    await tabTo(page, field);
    await page.insertText(text);
  }

  await page.see({ text: "Step 1 of 7" }, START_MS);
  await pressButton(page, "English");
  await goOnTo(2);
  await pressButton(page, "Add a custom provider");
  await enter("Name", "own");
  await enter("Base URL", server.baseUrl());
  await enter("API key", server.apiKey);
  await pressButton(page, "Fetch models");
  await page.see({ text: "2 models found" });
  await pressButton(page, "Save");
  await page.see({ text: "Signed in: own" });
  await goOnTo(3);
  await page.press("Tab", "Enter");
  await goOnTo(4);
  await pressButton(page, "Choose a folder…");
  await app.answer(shop.root);
  await page.see({ label: "Workspace name" });
  await enter("Workspace name", "shop");
  await goOnTo(5);
  await page.see({ text: /^Nothing to decide/ });
  await goOnTo(6);
  await goOnTo(7);
  await page.see({ text: /^git version/ });
  await pressButton(page, "Finish");
  await page.see({ label: "Workspace: shop" });
  await page.see({ label: "Runs in: main" });
}

/**
 * Scripts the whole turn before the prompt is sent, then plays the user's part as each question
 * comes up. The five replies answer five model requests, and the fourth carries two tool calls at
 * once, the edit and the second test run.
 */
async function haveTheBugMended(app: DrivenProgram, { server, shop }: Hour): Promise<void> {
  const { page } = app;
  const options = [{ label: "As an error" }, { label: "As one" }];
  server.reply(
    toolCall("read", { path: "src/cart.js" }),
    RUN_TESTS,
    toolCall("ask_user_question", { questions: [{ header: "Quantity", question: "How does none count?", options }] }),
    {
      toolCalls: [editCart("item.price * (item.quantity ?? 1)"), RUN_TESTS].flatMap(({ toolCalls = [] }) => toolCalls),
    },
    "The total left the quantity out.",
  );
  await page.type(`${BUG}\n`);

  await page.see({ text: "npm test", within: DOCK });
  // This allows a single run, which is why npm asks again after the edit. There "Always allow npm"
  // is chosen.
  await page.click(inDock("Allow once"));
  await page.see({ text: "How does none count?", within: DOCK });
  await page.see(inTranscript("exit 1"));
  // The key picks the second option, "As one", whose label the model must then be told.
  await page.press("2");
  await page.see({ text: "Edit src/cart.js?" });
  // While the question is open the file must be untouched: the edit is written only once it is
  // allowed.
  expect(shop.read("src/cart.js")).toBe(CART);
  await page.click(inDock("Allow once"));
  await page.click(inDock("Always allow npm"));
  await page.see(inTranscript("The total left the quantity out."));
  await page.see(IDLE);

  // Each request ends with the outcome of the step before it: the prompt, the file's text, the
  // failed check, the chosen answer and the check that passes. Five entries also prove that no
  // further request was made.
  expect(server.requests.map(({ lastText }) => lastText)).toEqual(
    [BUG, "sum + item.price", "three pens cost three times one pen", "As one", "All is well."].map((told) =>
      expect.stringContaining(told),
    ),
  );
  expect(testsPass(shop)).toBe(true);
}

async function readAndUndoTheTurn(app: DrivenProgram, { shop }: Hour): Promise<void> {
  const { page } = app;
  await page.click(inTranscript("Review"));
  // In the mended line a multiplication follows item.price, so this pattern can match only the old
  // line. Together the two waits show both sides of the diff.
  await page.see({ text: /item\.price, 0/, within: ".changes-diff" });
  await page.see({ text: /item\.quantity \?\? 1/, within: ".changes-diff" });

  await page.click(inTranscript("Undo this turn"));
  // The button in the transcript only opens a dialog; the button of the same name inside it does
  // the undoing.
  await page.click(inDialog("Undo this turn"));
  await page.gone(DIALOG);
  await page.see(inTranscript("Undone"));
  expect(shop.git("status", "--porcelain")).toBe("");
  expect(testsPass(shop)).toBe(false);
  // The next step types without clicking anywhere, so the focus has to be back in the message box
  // first.
  await expect.poll(() => focused(app)).toBe("Message");
}

/** The run goes on without a window, and a second start brings one back. */
async function askAgainAndCloseTheWindow(app: DrivenProgram, { home, server, shop }: Hour): Promise<void> {
  const { page } = app;
  const hold = createHold();
  // The number of requests so far is the index of the next one, so it has to be read before the
  // message is typed.
  const asked = server.requests.length;
  server.reply({
    text: ["Then every item ", "needs a quantity."],
    ...editCart("item.price * item.quantity"),
    hold,
    holdAfter: 1,
  });
  await page.type("No default, please\n");
  await page.see(inTranscript("Then every item"));
  // The model has to hear of the undo before the new wish, or it would take its first edit to be
  // still in place. JSON escapes line breaks, so the dots can match across both messages.
  expect(JSON.stringify(server.requests[asked]?.messages.slice(-2))).toMatch(/undid.*cart\.js.*No default, please/);

  await page.press("CmdOrCtrl+W");
  // The reply may go on only when no window is left; otherwise the rest of it could arrive while
  // the page still listens.
  await expect.poll(app.countWindows).toBe(0);
  hold.release();
  expect(await server.requests[asked]?.ended).toBe("complete");

  // The second start ends with status 0 after saying that the program is already running, and the
  // window opens in the first one.
  const second = runProgram(join(ROOT, "scripts", "start.js"), home);
  expect([await second.ended, second.output]).toEqual([0, expect.stringContaining("already running")]);
  await expect.poll(app.countWindows).toBe(1);
  await page.see({ text: "waiting", within: "nav" }, START_MS);
  await page.click(row(BUG));
  await page.see(inTranscript("Then every item needs a quantity."));
  await page.see({ text: "Edit src/cart.js?" });
  // The edit asked for without a window still waits for its answer, so the file has not changed.
  expect(shop.read("src/cart.js")).toBe(CART);
}

async function quitInTheMiddleOfTheRun(app: DrivenProgram, { server }: Hour): Promise<void> {
  const { page } = app;
  const asked = server.requests.length;
  // Nothing ever releases this hold, so the reply cannot finish by itself. The request can only
  // end as "dropped", through the quit below.
  server.reply({ text: ["Now for ", "the tests."], hold: createHold(), holdAfter: 1 });
  await page.click(inDock("Allow once"));
  await page.see(inTranscript("Now for"));
  expect(await page.errors()).toEqual([]);

  await app.choose("Exit");
  // The program may end before it has told that the question is gone; a click that failed leaves it running.
  await Promise.allSettled([app.answer(0)]);
  expect(await app.ended).toBe(0);
  expect(await server.requests[asked]?.ended).toBe("dropped");
}

async function goOn(app: DrivenProgram, { server, shop }: Hour): Promise<void> {
  const { page } = app;
  await page.see(row(BUG), START_MS);
  await page.click(row(BUG));
  await page.see(inTranscript("Undone"));
  await page.see(inTranscript("Now for"));

  server.reply(RUN_TESTS, "The tests pass.");
  await say(app, "Go on");
  await page.click(inDock("Allow once"));
  await page.see(inTranscript("The tests pass."));
  await page.see(IDLE);
  // The first text is still the prompt from before the quit, so the restarted program sends the
  // old conversation on and does not begin a new one.
  expect(server.requests.at(-1)).toMatchObject({ firstText: BUG, lastText: expect.stringContaining("All is well.") });
  expect(shop.read("src/cart.js")).toBe(CART.replace("item.price", "item.price * item.quantity"));
  expect(await page.errors()).toEqual([]);
}

test("a bug is mended, the mend undone and asked for again, across a closed window and a quit", {
  timeout: 600_000,
}, async () => {
  // The steps share this home, model server and repository, and each relies on what the one before
  // it left behind, so they cannot be reordered or run alone.
  const hour = { home: tempFolder(), server: await startModelServer(), shop: tempRepository(SHOP) };
  onTestFinished(() => hour.server.close());

  const first = await startDriven(hour.home);
  await goThroughTheSetup(first, hour);
  await haveTheBugMended(first, hour);
  await readAndUndoTheTurn(first, hour);
  await askAgainAndCloseTheWindow(first, hour);
  await quitInTheMiddleOfTheRun(first, hour);

  // The same home folder is what lets the second start find the session again.
  const next = await startDriven(hour.home);
  await goOn(next, hour);
  // One Ctrl+C: the terminal tells the program, and npm hands it on.
  const { pid } = next.child;
  // The second signal comes 20 ms after the first, while the program may already be quitting, and
  // must not spoil the exit status.
  spawnSync("sh", ["-c", `kill -INT ${pid}; sleep 0.02; kill -INT ${pid}`]);
  expect(await next.ended).toBe(0);
  expect(first.output + next.output).not.toMatch(/error|fail|warning/i);
});
