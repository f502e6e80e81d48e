// What the session's page does besides showing the conversation: its own commands, refusals, and the status strip.
import { join } from "node:path";
import { createHold, rateLimited, toolCall } from "@tolvan-ai/ai/testing";
import { expect, test } from "vitest";
import { CENTER_MIN_WIDTH } from "../src/renderer/panel/panel-width";
import { BOX, DOCK } from "../src/testing/composer";
import { answered, asked, branchOf } from "../src/testing/entries";
import { openApp } from "../src/testing/open-app";
import { editFile, inPanel, panelTab } from "../src/testing/panes";
import { DIALOG, NOTICE, ROWS } from "../src/testing/sidebar";
import { openStoredSession } from "../src/testing/stored-session";

const TITLE = ".session-title h1";

/**
 * The conversation comes from storage, so opening it asks nothing of the model: the server's list
 * of requests starts empty, and the first message sent to the agent is request 0.
 */
async function openSession() {
  const app = await openApp();
  await openStoredSession(app, branchOf(asked("Hello"), answered("The **last** reply.")));
  async function send(text: string): Promise<void> {
    await app.page.fill("textarea", text);
    await app.page.click({ label: "Send" });
  }
  return { app, page: app.page, send };
}

test("the desktop's commands never reach the agent, and a refused one comes back into the box", async () => {
  const { app, page, send } = await openSession();
  // The spaces around the name are dropped, so the title is exactly "My work".
  await send("/name  My work ");
  await page.see({ text: "My work", selector: TITLE });
  // The clipboard gets the reply's Markdown source, asterisks included, and not the rendered text.
  // The words after the command are no part of it and return to the box as a draft.
  await send("/copy and go on");
  await expect.poll(() => app.driver.clipboardText()).toBe("The **last** reply.");
  await expect.poll(() => page.text("textarea")).toBe("and go on");
  // Without a name the command opens a dialog instead of failing. It has to be closed before the
  // box can be used again.
  await send("/name ");
  await page.see(DIALOG);
  await page.press("Escape");

  // A name of 201 characters is refused by the check of the request's parameters. The whole line
  // must come back, command included, so that it can be shortened and sent again.
  const tooLong = `/name ${"x".repeat(201)}`;
  await send(tooLong);
  await expect.poll(() => page.text(NOTICE)).toBe("session.rename failed: Invalid params for session.rename.");
  await expect.poll(() => page.text("textarea")).toBe(tooLong);
  await page.click({ selector: ".frame-notice button" });

  /** The copy is listed before the window turns to it. */
  async function turnToCopy(makeCopy: () => Promise<void>): Promise<void> {
    // Keeps the title element of the page shown now; once that element has left the document, the
    // window has turned to the copy. Waiting for the row alone would be too early. The void keeps
    // the element from becoming the result of the evaluation.
    await page.evaluate(`void (self.original = document.querySelector("${TITLE}"))`);
    await makeCopy();
    await page.waitFor("!original.isConnected");
  }
  await turnToCopy(() => send("/clone and try again"));
  await expect.poll(() => page.text("textarea")).toBe("and try again");
  // One stored session and its clone make two rows, and the fork below makes three.
  await expect.poll(() => page.texts(ROWS)).toHaveLength(2);
  await turnToCopy(() => page.click({ label: "Fork a new session from here" }));
  await expect.poll(() => page.texts(ROWS)).toHaveLength(3);
  // Checked before the first real message: none of the commands so far may have reached the model.
  expect(app.server.requests).toEqual([]);

  app.server.reply("No such command.");
  // Commands are matched with their case, so this one is an ordinary message. It arrives without
  // its trailing space.
  await send("/Compact ");
  expect((await app.server.request(0)).lastText).toBe("/Compact");

  await send("/new Add a login page");
  await expect.poll(() => page.text("textarea")).toBe("Add a login page");
});

test("a message that the agent refuses comes back with its attachments", async () => {
  // With no provider set up, the agent has nothing to send the message to and refuses it.
  const app = await openApp({ provider: false });
  const { page } = app;
  const { folder } = await openStoredSession(app, branchOf(asked("Hello"), answered("Hello.")), {
    "notes.txt": "Notes",
  });
  await page.dropFiles("textarea", [join(folder, "notes.txt")]);
  await page.see({ text: "notes.txt", within: ".composer" });
  await page.fill("textarea", "Read this");
  await page.press("Enter");
  // The alert in the transcript shows that the refusal has arrived. Without this wait the checks
  // below could pass on the text and the attachment as they stood before sending.
  await page.see(".transcript [role=alert]");
  await expect.poll(() => page.text("textarea")).toBe("Read this");
  await page.see({ text: "notes.txt", within: ".composer" });
});

test("the wait for a retry counts down over the box, and can be called off", async () => {
  const { app, page, send } = await openSession();
  app.server.reply(rateLimited(55));
  await send("Again");
  // The text changes every second, so the pattern leaves the number of attempts and the seconds
  // open, as in "retrying (1/3) in 54s".
  await page.see({ text: /retrying \(1\/\d+\) in \d+s$/, within: ".session-status" });
  await app.screenshots("retry");
  await page.click({ text: "Cancel retry" });
  await page.gone(".session-status");
  await page.see({ label: "Send" });
  await app.screenshot("retry-cancelled");
  // Only the first, rate-limited request was made; calling off the wait must not send another.
  expect(app.server.requests).toHaveLength(1);
});

test("the second half of a double click neither stops the run that the first began nor sends a draft", async () => {
  const { app, page, send } = await openSession();
  // Sends just the second press and release of a double click, marked by a click count of 2, to
  // the place where the named button is now. An ordinary click would count as a first one and be
  // obeyed.
  async function clickAgain(label: string): Promise<void> {
    const { x, y } = await page.box({ label });
    const at = { x: x + 5, y: y + 5, button: "left", clickCount: 2 };
    for (const type of ["mousePressed", "mouseReleased"]) await page.send("Input.dispatchMouseEvent", { type, ...at });
  }
  const hold = createHold();
  // The first reply waits until the test lets it go, so Stop is on the page when the second click
  // lands. The hold of the second reply is never released, so that run can end only by being
  // stopped.
  app.server.reply({ text: "Went on.", hold }, { text: "Never said.", hold: createHold() });
  await send("Go");
  await clickAgain("Stop");
  hold.release();
  // The reply could only be completed if the click on Stop was ignored.
  await page.see({ text: "Went on." });
  await page.see({ label: "Send" });

  await send("Go on");
  // The draft is typed during the run. Stopping brings Send back, and the second click then falls
  // on Send with text ready in the box, which must stay there.
  await page.fill("textarea", "Half a sent");
  await page.click({ label: "Stop" });
  await clickAgain("Send");
  expect(await page.text("textarea")).toBe("Half a sent");
});

test("what is being written follows a session that goes on under a new id", async () => {
  // The command moves the user to a new session from within the agent, so the window has to follow
  // a change of id that it did not ask for.
  const extension = `export default (api) => api.registerCommand("anew", { handler: (_, ctx) => ctx.newSession() });`;
  const app = await openApp({ files: { ".tolvan/agent/extensions/anew.js": extension } });
  const { sessionId } = await openStoredSession(app, branchOf(asked("Hello"), answered("Hello.")), { "a.txt": "one" });
  await app.request("panel.open", { sessionId, pane: "side-task" });
  await app.page.fill({ label: "Side task message" }, "And how");
  // The edit is left unsaved, so the panel must later show both the changed text "one two" and the
  // mark for unsaved work.
  await editFile(app, sessionId, "a.txt", " two");
  await app.page.fill(BOX, "Half a thought");
  const comment = { path: "a.txt", side: "new", start: 1, end: 1, text: "Why?", code: ["one"] } as const;
  await app.request("session.addComment", { sessionId, comment });
  // Sent as a request and not through the box, which holds the draft that must survive.
  await app.request("session.prompt", { sessionId, text: "/anew", images: [] });
  await app.page.see({ text: "New session", selector: TITLE });
  await expect.poll(() => app.page.text(BOX)).toBe("Half a thought");
  await app.page.see(inPanel("one two"));
  await app.page.see({ label: "Not saved" });
  await app.page.click(panelTab("Side task"));
  await expect.poll(() => app.page.text({ label: "Side task message" })).toBe("And how");

  // What was added to the conversation waits there.
  await app.page.click({ label: "Back" });
  await app.page.see({ text: "Hello.", selector: "p" });
  // The comment was added under the old id and is sent from there. It is in the model's first
  // request, since /anew was carried out without asking the model.
  await app.request("session.sendComments", { sessionId });
  expect((await app.server.request(0)).lastText).toContain("Why?");
});

test("on a narrow page the sidebar gives way to the panel, until it is asked for or the panel goes", async () => {
  const { app, page } = await openSession();
  const sidebar = { label: "Projects and sessions" };
  // As when zoomed in: the window itself is never this narrow.
  await page.send("Emulation.setDeviceMetricsOverride", {
    width: 720,
    height: 600,
    deviceScaleFactor: 1,
    mobile: false,
  });
  await page.click({ label: "Files" });
  await page.gone(sidebar);
  // The sidebar gives way so that the conversation keeps its least width beside the panel.
  expect((await page.box(".session-view-column")).width).toBeGreaterThanOrEqual(CENTER_MIN_WIDTH);
  await app.screenshot("narrow-with-panel");
  // Closing the panel brings the sidebar back by itself, and opening it hides the sidebar again.
  // The toggle then shows the sidebar although the panel is still open.
  await page.click({ label: "Panel", selector: "button" });
  await page.see(sidebar);
  await page.click({ label: "Panel", selector: "button" });
  await page.gone(sidebar);
  await page.click({ label: "Toggle sidebar" });
  await page.see(sidebar);
});

test("the error notice leaves the message box and a dock's buttons free", async () => {
  const { app, page, send } = await openSession();
  await page.resize(960, 640);
  // The same refused name as a quick way to an error notice, which then stays up for both
  // measurements.
  await send(`/name ${"x".repeat(201)}`);
  await page.see(NOTICE);
  // The command needs approval, and the question for it is what puts the dock on the page.
  app.server.reply(toolCall("bash", { command: "touch a" }));
  await send("Go");
  await page.see(DOCK);
  const [notice, dock] = [await page.box(".frame-notice"), await page.box(DOCK)];
  // Positions grow downwards, so the lower edge of the notice has to lie above the upper edge of
  // the dock.
  expect(notice.y + notice.height).toBeLessThan(dock.y);
  await app.screenshots("notice");

  // A new session's page places its message box elsewhere, so the notice is measured again against
  // the box there.
  await page.press("Control+N");
  await page.see({ text: "Start with an idea" });
  const [above, composer] = [await page.box(".frame-notice"), await page.box(".composer")];
  expect(above.y + above.height).toBeLessThan(composer.y);
});
