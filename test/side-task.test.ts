/*
 * Plays one side conversation in the panel against scripted replies, from the draft to clearing
 * it. Replies are queued before the question that uses them, and requests are counted from the
 * app's start: 0 is the main chat's, 1 and 2 belong to the first question with its tool call, 3 to
 * the second, 4 to the answer sent on. Each step builds on the ones before, so their order
 * matters.
 */
import { createHold, toolCall } from "@tolvan-ai/ai/testing";
import { expect, test } from "vitest";
import { openApp } from "../src/testing/open-app";
import { inPanel, panelTab, showProjectSession } from "../src/testing/panes";

const BOX = { label: "Side task message" };

test("side questions are answered beside the conversation, and an answer is copied or sent on", async () => {
  const app = await openApp();
  const { page, server } = app;
  const { sessionId } = await showProjectSession(app, { "src/gateway.ts": "replayed" });
  await app.request("panel.open", { sessionId, pane: "side-task" });
  await page.fill(BOX, "What does the gateway do");
  // Another pane takes the place of the draft. The text read from request 1 below shows that the
  // draft was still there afterwards.
  await app.request("panel.open", { sessionId, pane: "files" });
  await page.gone(BOX);
  await page.click(panelTab("Side task"));
  await page.click(BOX);

  const hold = createHold();
  server.reply({ ...toolCall("read", { path: "src/gateway.ts" }), text: "Let me look." }, "It **replays**.");
  server.reply({ text: "A day.", hold });
  await page.press("Control+End", "Shift+Enter");
  await page.compose("twice");
  // Key code 229 is what browsers report for a key that an input method is handling. This Enter
  // belongs to the word being composed and must not send the message; the plain Enter after the
  // inserted text does.
  await page.send("Input.dispatchKeyEvent", { type: "rawKeyDown", key: "Enter", windowsVirtualKeyCode: 229 });
  await page.insertText("twice?");
  await page.press("Enter");
  expect((await server.request(1)).lastText).toBe("What does the gateway do\ntwice?");
  await page.see(inPanel("Copy"));
  await page.gone({ label: "Answering" });
  await page.type("For how long?\n");
  await hold.reached;
  await page.see({ label: "Answering" });
  // The held reply is still being written, so this Enter sends nothing and the words stay in the
  // box.
  await page.type("And then\n");
  expect(await page.text(BOX)).toBe("And then");
  await app.screenshots("side-task");
  hold.release();

  await page.click({ ...inPanel("Copy"), nth: 0 });
  // The copy joins the text before and after the tool call with a blank line and keeps the
  // Markdown's asterisks.
  await expect.poll(() => app.driver.clipboardText()).toBe("Let me look.\n\nIt **replays**.");
  server.reply("Noted.");
  // Index 1 is the second answer. It reaches the main chat together with its question, and the
  // first question stays out of the messages.
  await page.click({ ...inPanel("Send to the main chat"), nth: 1 });
  const { messages } = await server.request(4);
  expect(messages.map(({ text }) => text)).toEqual([
    "Refunds",
    "Done.",
    "From a side question: For how long?\n\nA day.",
  ]);

  await page.click(inPanel("Clear"));
  await page.gone(inPanel("A day."));
});
