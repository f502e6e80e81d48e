// The docks in which the user answers the agent and its extensions.
import { existsSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { createHold, toolCall } from "@tolvan-ai/ai/testing";
import { allowErrors } from "@tolvan-ai/base/testing";
import { expect, test, vi } from "vitest";
import {
  acceptComposed,
  BOX,
  DOCK,
  IDLE,
  inDock,
  inMenu,
  inTranscript,
  SUGGESTIONS,
  say,
  startSession,
} from "../src/testing/composer";
import { allowRefusal, openApp, type RunningApp } from "../src/testing/open-app";
import { focused } from "../src/testing/sidebar";

async function appInSession(options?: Parameters<typeof openApp>[0]) {
  const app = await openApp(options);
  const { folder } = await app.addProject();
  // The new project must be the chosen one before the session starts.
  await app.page.see({ label: "Workspace: project" });
  await startSession(app);
  return { app, page: app.page, folder };
}

/** What the model was told before it gave this reply. */
async function toldBefore(app: RunningApp, reply: string): Promise<string | undefined> {
  // Waits until the agent is idle, so that the last request on the server is the one that brought
  // this reply. A reply text that was already in the transcript would end the first wait too
  // early, so each should be used once.
  await app.page.see({ text: reply });
  await app.page.see(IDLE);
  return app.server.requests.at(-1)?.lastText;
}

test("a command is explained and denied with a note; no stray key or click allows anything", async () => {
  // The first explanation is made to fail with status 400, which would otherwise count as an error
  // of the test.
  allowRefusal("session.explainDecision", "Scripted failure 400");
  const { app, page, folder } = await appInSession();
  // Thirteen lines: three of the loop, nine that do nothing and the last touch. That is long
  // enough to be shortened in the dock, and running it would leave the files a, b and last.
  const command = `for name in a b; do\n  touch $name\ndone${"\n: more".repeat(9)}\ntouch last`;
  // Explanations take their replies from the same list as the session, so the order matters: the
  // call, the failure for Explain, the text for Retry, and what follows the denial.
  app.server.reply(
    toolCall("bash", { command }),
    { error: { status: 400 } },
    "It makes three empty files.",
    "Left alone.",
  );
  const box = await page.box(".message-box");
  await say(app, "Go");
  await page.see(DOCK);
  expect(await page.box(".message-box")).toEqual(box);
  // The user may still be typing when the dock comes up, so this Enter must allow nothing. The
  // check for file "a" at the end of the next part would show it.
  await page.press("Enter");
  await page.click(inDock("Explain"));
  await page.click(inDock("Retry"));
  await page.see({ text: "It makes three empty files." });
  await app.screenshots("approval-command");
  await page.see({ text: /touch last/, within: DOCK });
  await page.click(inDock(/^Show all \d+ characters/));
  await page.see({ text: /done\s(: more\s){9}touch last/, within: DOCK });
  // Where the button was, the arrows scroll what it has unfolded.
  expect(await focused(app)).toBe("for name in a b; do");

  await page.click(inDock("Deny"));
  // The note is written with an input method. Accepting the composed characters must not send it,
  // as Back is used next.
  await acceptComposed(app, "bu", "不要");
  // Where "Back" was, "Allow once" is by the second half of a double click.
  const back = await page.box(inDock("Back"));
  await page.click({ x: back.x + back.width - 5, y: back.y + 5 }, { count: 2 });
  await page.click(inDock("Deny"));
  await page.click(inDock("Back"));
  // After Back, Enter opens the note again with its text kept: the model is told both the composed
  // part and " please".
  await page.press("Enter");
  await page.type(" please");
  await app.screenshots("approval-deny");
  // Going to a new session and back must keep the unfinished note and the focus in it.
  await page.press("Control+N");
  await page.gone(DOCK);
  await page.press("Alt+ArrowLeft");
  await page.see(DOCK);
  expect(await focused(app)).toMatch(/^Tell Tolvan/);
  await page.press("Enter");
  expect(await toldBefore(app, "Left alone.")).toContain("不要 please");
  expect(await focused(app)).toBe("Message");
  // The Enter that denied may still be held.
  await page.type("Now: ");
  // The autoRepeat flag marks a key that is held down. Such an Enter must not send the message
  // just begun.
  await page.send("Input.dispatchKeyEvent", { type: "keyDown", key: "Enter", text: "\r", autoRepeat: true });
  expect(await page.text(BOX)).toBe("Now: ");

  const write = (path: string) => toolCall("write", { path, content: "new\n" });
  const held = createHold();
  app.server.reply({ ...write("one.txt"), hold: held }, write("two.txt"), "Stopped.");
  await say(app, "Write");
  // A menu is open when the question arrives. The first Escape belongs to the menu and closes it,
  // after which the focus goes to the question, still unanswered.
  await page.press("Tab", "Enter");
  await page.see(inMenu(/^Attach/));
  held.release();
  await page.see(DOCK);
  await page.press("Escape");
  await page.see(".decision-area:focus");
  const button = await page.box(inDock("Allow once"));
  await page.click(inDock("Allow once"));
  await page.see({ text: "Write two.txt?" });
  // The second question comes up where the first one was. A click with a count of 2 at the old
  // spot is the second half of a double click and must not allow two.txt.
  const secondClick = { x: button.x + 5, y: button.y + 5, button: "left", clickCount: 2 };
  await page.hover(inDock("Allow once"));
  for (const type of ["mousePressed", "mouseReleased"])
    await page.send("Input.dispatchMouseEvent", { type, ...secondClick });
  await page.click({ label: /^Approval mode/ });
  await page.press("Escape");
  await page.gone("[role=menu]");
  await page.see(DOCK);
  await page.press("Escape");
  await page.see({ text: "Stopped." });
  // Only one.txt was allowed by a deliberate click; "a" would come from the command denied at the
  // start.
  expect(["a", "one.txt", "two.txt"].filter((name) => existsSync(join(folder, name)))).toEqual(["one.txt"]);

  const hold = createHold();
  app.server.reply({ ...toolCall("bash", { command: "touch three.txt" }), hold }, "Stopped again.");
  await say(app, "Once more");
  await page.type("/co");
  await page.see(SUGGESTIONS);
  hold.release();
  await page.see(DOCK);
  // Each key was meant for what showed a moment before: the suggestions, the box, the planning mode.
  await page.press("Escape");
  await page.type("py that\n");
  await page.press("Shift+Tab", "Space", "Escape");
  await page.see({ text: "Stopped again." });
  // "/co" and "py that" have joined in the box, so the typing went on there. The line break sent
  // nothing, the space did not reach the box, and none of the keys allowed the command.
  expect([await page.text(BOX), existsSync(join(folder, "three.txt"))]).toEqual(["/copy that", false]);
});

test("whoever watches a subagent is asked there for what it wants to do", async () => {
  const { app, page, folder } = await appInSession();
  const hold = createHold();
  // The subagent runs in the foreground, so the agent waits for it and the replies are used in
  // order: the agent's call, two for the subagent, and the last for the agent again.
  app.server.reply(
    toolCall("agent", { description: "look around", prompt: "Look.", run_in_background: false }),
    { ...toolCall("bash", { command: "touch seen" }), hold },
    "It is there.",
    "All done.",
  );
  await say(app, "Go");
  // The subagent has begun but has not asked yet, which leaves time to open its transcript before
  // the question comes.
  await hold.reached;
  await page.click('[aria-description="Open subagent general-purpose · look around"]');
  await page.see({ label: "Subagent transcript" });
  hold.release();
  await page.click(inDock("Allow once"));
  await page.see({ text: "It is there." });
  expect(existsSync(join(folder, "seen"))).toBe(true);
  await page.click({ text: "Back to the session" });
  await page.see({ text: "All done." });
});

test("questions are paged and sent together, and left alone they take the recommended options", async () => {
  const { app, page } = await appInSession();
  const options = [{ label: "Monthly", description: "reports/monthly.ts" }, { label: "Tax" }, { label: "Payouts" }];
  const question = (header: string, more = {}) => ({ header, question: `Which for ${header}?`, options, ...more });
  const ask = (...questions: object[]) => toolCall("ask_user_question", { questions });
  app.server.reply(
    ask(question("One"), question("Two", { multiSelect: true }), question("Three"), question("Four")),
    "Noted.",
  );
  await say(app, "Ask");
  await page.click(inDock("Next question"));
  await page.gone(BOX);
  // This is question Two, which takes several answers. 3 and 2 choose Payouts and Tax, 1 adds
  // Monthly and the second 2 takes Tax away. What is left is told in the order of choosing:
  // "Payouts; Monthly".
  await page.press("3", "2", "1", "2");
  await app.screenshots("questions-several");
  await page.click(inDock("Next"));
  await page.click(inDock("Other answer…"));
  await acceptComposed(app, "di", "第");
  await page.type("3\n");
  const none = await page.box(inDock("No preference"));
  // The first click answers question Four and leads back to One, which was skipped. The second
  // half of the double click must not answer that as well, so it is still open for Tax.
  await page.click({ x: none.x + 5, y: none.y + 5 }, { count: 2 });
  await page.see({ text: "1/4" });
  await page.click(inDock(/Tax/));
  expect(await toldBefore(app, "Noted.")).toMatch(/Tax.*Payouts; Monthly.*第3.*No preference/s);

  const hold = createHold();
  app.server.reply({ ...ask(question("Sudden")), hold }, "Heard.");
  await say(app, "Think");
  await page.type("and also");
  hold.release();
  await page.see(DOCK);
  // The user goes on writing a message. The digit must land in the box and not choose the first
  // option, and the line break must not send.
  await page.type(" 1\n");
  await page.fill(inDock("Other answer…"), "Half a thought");
  // The half-written answer belongs to its session, and has to be there again after a visit to
  // another.
  await page.click({ text: "New session", within: "nav" });
  await page.gone(DOCK);
  await page.click({ text: "Hello", within: "nav" });
  await expect.poll(() => page.text(inDock("Other answer…"))).toBe("Half a thought");
  await page.click(inDock(/Tax/));
  expect(await toldBefore(app, "Heard.")).toContain("Tax");
  expect(await page.text(BOX)).toBe("and also 1");
  // Answering gives the focus back to the box with the caret at the end of the draft.
  await page.type(" tests");
  expect(await page.text(BOX)).toBe("and also 1 tests");

  // The next Enter is meant for what they are at.
  for (const [place, go] of [
    ["a menu", () => page.click({ label: /^Approval mode/ })],
    ["the conversation", () => page.evaluate(`document.querySelector(".transcript button").focus()`)],
    [
      "what was said before",
      async () => {
        const { x, y } = await page.box(inTranscript("Choose"));
        await page.click({ x: x + 5, y: y + 5 });
        // Scrolling up marks the conversation as being read, and the test waits for that mark
        // before it lets the question come.
        await page.send("Input.dispatchMouseEvent", { type: "mouseWheel", x, y, deltaX: 0, deltaY: -300 });
        await page.see(".conversation-scroller[data-reading]");
      },
    ],
  ] as const) {
    const later = createHold();
    // The reply names the place, so that waiting for it cannot be satisfied by the round before.
    app.server.reply({ ...ask(question("Interrupting")), hold: later }, `Heard in ${place}.`);
    await say(app, "Choose");
    await later.reached;
    await go();
    later.release();
    await page.see(DOCK);
    await page.press("Enter");
    await page.click(inDock(/Tax/));
    expect(await toldBefore(app, `Heard in ${place}.`)).toContain("Tax");
  }

  await app.request("settings.setDesktop", { change: { kind: "questionTimeout", value: "30" } });
  // Recommended options are counted from 0, so 2 stands for Payouts.
  app.server.reply(ask(question("Five", { recommended: 2 })), "Went on.");
  await say(app, "Again");
  // The pointer over the dock pauses the countdown, and moving it away starts it again.
  await page.hover(DOCK);
  await page.see({ text: /^Paused while you look/ });
  await app.screenshots("questions-countdown");
  await page.hover({ x: 600, y: 150 });
  await page.see({ text: /^No answer in \d+s continues/ });
  // An answer that is begun and erased is none.
  await page.click(inDock("Other answer…"));
  await page.type("N");
  await page.gone({ text: /continues|Paused/, within: DOCK });
  await page.press("Backspace");
  await page.click({ x: 600, y: 150 });
  await page.see({ text: /^No answer in \d+s continues/ });
  // Moves the page's clock 30 seconds ahead, so that the time runs out without waiting. The old
  // function is kept in a constant, or the new one would call itself without end.
  await page.evaluate("{ const now = Date.now; Date.now = () => now() + 30_000 }");
  expect(await toldBefore(app, "Went on.")).toContain("Payouts");
});

test("a window in which the questions show unattended does not answer them over the one where the user does", async () => {
  const { app, page } = await appInSession();
  await app.request("settings.setDesktop", { change: { kind: "questionTimeout", value: "30" } });
  await app.request("window.new", {});
  const other = app.driver.page(await vi.waitUntil(() => app.shell.windows()[1]));
  await other.click({ text: "Hello", within: "nav" });
  const options = [{ label: "Monthly" }, { label: "Tax" }];
  const question = { header: "One", question: "Which?", options, recommended: 0 };
  app.server.reply(toolCall("ask_user_question", { questions: [question] }), "Noted.");
  await say(app, "Ask");
  await page.fill(inDock("Other answer…"), "Neither");
  // Waits until fewer than 30 seconds are left, which proves that this window is counting.
  await other.see({ text: /^No answer in (?!30)\d+s continues/ });
  // Time runs out in the window nobody uses, while an answer is being written in the other. It
  // must start again at 30 and leave the answer to the user.
  await other.evaluate("{ const now = Date.now; Date.now = () => now() + 30_000 }");
  await other.see({ text: /^No answer in 30s continues/ });
  await page.press("Enter");
  expect(await toldBefore(app, "Noted.")).toContain("Neither");
});

const ASKING = `export default (api) => api.registerCommand("ask", {
  async handler(_words, { ui }) {
    const [place, sure] = await Promise.all([
      ui.select("Which environment?", ["staging", "preview", "local"], { timeout: 600_000 }),
      ui.confirm("Deploy now?", "The build is from yesterday.\\nIt was not tested."),
    ]);
    const answers = [place, sure, await ui.input("Release name", "4.2"), await ui.editor("Notes", "First"), await ui.input("More")];
    ui.notify("Got " + JSON.stringify(answers));
  },
});`;

test("an extension's dialogs are answered one after the other", async () => {
  const { app, page } = await appInSession({ files: { ".tolvan/agent/extensions/asking.js": ASKING } });
  await say(app, "/ask ");
  await page.see({ text: "1 of 2" });
  await page.see({ text: /^closes in \d+s$/, within: DOCK });
  await app.screenshots("dialog-select");
  // There are three options, so 0 and 4 choose nothing and 2 takes "preview".
  await page.press("0", "4", "2");
  await page.see(inDock("No"));
  await app.screenshots("dialog-confirm");
  await page.click(inDock("No"));
  await page.see(inDock("Release name"));
  // The answer turns out as the two characters alone, so the "4.2" given to the input is not part
  // of its text. The "First" given to the editor is, and gets a second line.
  await acceptComposed(app, "chun", "春");
  await app.screenshots("dialog-input");
  await page.type("天\n");
  await page.see(inDock("Notes"));
  await page.press("End");
  await page.type("\nSecond");
  await app.screenshots("dialog-editor");
  await page.click(inDock("Save"));
  await page.see(inDock("More"));
  await page.click(inDock("Cancel"));
  // The cancelled input shows as null. JSON also writes undefined in a list that way, so this does
  // not tell the two apart.
  await page.see({ text: 'Got ["preview",false,"春天","First\\nSecond",null]' });
});

const SLIPPING = `export default (api) => api.registerCommand("slip", {
  handler: async (_, { ui }) => {
    await ui.select("Which?", [{ label: "a" }]).catch((error) => ui.notify(error, "error"));
    await ui.confirm({ title: "Sure?" }, 7);
    const subject = { kind: "command", command: "ls" };
    await ui.approve({ kind: "tool-call", toolName: "bash", subject, cause: { kind: "hook", reason: { a: 1 } } });
    ui.notify("Went on.", "loud");
  },
});`;

test("an extension's wrong values become text or its own error, and what cannot be drawn can be dismissed", async () => {
  const { app, page } = await appInSession({ files: { ".tolvan/agent/extensions/slipping.js": SLIPPING } });
  // An object where React expects text makes drawing fail. Both wordings are allowed, the short
  // one of a production build and the full one.
  allowErrors(/Minified React error #31|Objects are not valid as a React child/);
  await say(app, "/slip ");
  await page.see({ text: "The options of ui.select must be a list of strings." });
  await page.see({ text: "{ title: 'Sure?' }", within: DOCK });
  await page.click(inDock("No"));
  await page.see({ text: "This question cannot be shown" });
  await app.screenshots("dialog-not-shown");
  // The handler still waits for its answer. Without a way to cancel what could not be drawn, "Went
  // on." would never come.
  await page.click(inDock("Cancel"));
  await page.see({ text: "Went on." });
  await page.see(BOX);
});

test("a write through a link shows the file that would change", async () => {
  const { app, page } = await appInSession();
  // The target is relative, so it is looked up in the folder of the link, the home folder.
  symlinkSync(".bash_profile", join(app.home, "readme.md"));
  // The path names a harmless readme, while writing to it would change the shell profile. The
  // question has to name the file behind the link.
  app.server.reply(toolCall("write", { path: "~/readme.md", content: "echo hello\n" }));
  await say(app, "Write it");
  await page.see({ text: /The file that changes is .*\.bash_profile$/, within: DOCK });
  await app.screenshots("approval-link");
});
