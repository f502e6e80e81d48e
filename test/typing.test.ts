// What the user types arrives where they type it, and answers nothing that they have not read.
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { createHold, toolCall } from "@tolvan-ai/ai/testing";
import { expect, test } from "vitest";
import type { ServersView } from "../src/shared/servers";
import { acceptComposed, BOX, DOCK, IDLE, inDock, inTranscript, SUGGESTIONS, say } from "../src/testing/composer";
import { allowRefusal, openApp } from "../src/testing/open-app";
import { panelTab, secondWindow, showProjectSession } from "../src/testing/panes";
import { serverAsking, sshTest } from "../src/testing/remote";
import { DIALOG, focused, row } from "../src/testing/sidebar";

/**
 * Asks for a text and then for a choice, and reports both as JSON: "x" and the second option give
 * Got ["x","b"].
 */
const ASKING = `export default (api) => api.registerCommand("ask", {
  handler: async (_, { ui }) =>
    ui.notify("Got " + JSON.stringify([await ui.input("Name"), await ui.select("Which?", ["a", "b"])])),
});`;

test("whoever writes as the agent asks something goes on in the message box, and answers nothing", async () => {
  const app = await openApp({ files: { ".tolvan/agent/extensions/asking.js": ASKING } });
  const { page } = app;
  const { sessionId } = await showProjectSession(app, { "notes.txt": "" });
  const question = { header: "Git", question: "What next?", options: [{ label: "Push main" }, { label: "Wait" }] };
  const asked = toolCall("ask_user_question", { questions: [question] });
  // Each row holds the agent's reply, a character composed across the question's arrival, and the
  // keys typed after it. The keys include digits, a space and Enter, which could answer a question
  // if it took them.
  for (const [reply, before, typed] of [
    [asked, "", "2 more things, please\n"],
    [asked, "", " ok\n"],
    [asked, "第", "2\n"],
    [toolCall("bash", { command: "make" }), "", "1 more\n"],
    [toolCall("exit_plan_mode", { plan: "# Steps" }), "", "As a table 1\n"],
  ] as const) {
    // The last row hands in a plan, so the session is put into plan mode first.
    if (typed.startsWith("As")) await app.request("session.setApprovalMode", { sessionId, mode: "plan" });
    const hold = createHold();
    app.server.reply({ ...reply, hold }, "Fine.");
    await say(app, "Go");
    // The model has been asked but its reply is held back, so the composition below surely begins
    // before the question shows.
    await hold.reached;
    if (before) await page.compose("di");
    hold.release();
    await page.see(".decision-area");
    if (before) await acceptComposed(app, "di", before);
    await page.type(typed);
    // The closing Enter neither sends the text nor breaks the line, so it is trimmed: "第" and
    // "2\n" leave "第2" in the box.
    const text = before + typed.trimEnd();
    expect([await page.text(BOX), await focused(app)]).toEqual([text, "Message"]);

    // Also later a letter answers nothing, and it goes on where the caret was.
    await page.see(DOCK);
    // Home puts the caret in front of the text, then the focus is moved about. Text that was
    // merely appended would fail the check below, which wants "N 2" at the front.
    await page.press("Home", "Shift+Tab", "Tab", "Tab");
    await page.type("N 2\n");
    expect(await page.text(BOX)).toBe(`N 2${text}`);
    // Dismissing the question ends the turn, and the box is emptied so that the next row starts
    // from nothing.
    await page.press("Escape");
    await page.see(IDLE);
    await page.fill(BOX, "");
  }

  // After an answer of one's own the next question comes up under the fingers.
  app.server.reply(toolCall("ask_user_question", { questions: [question, { ...question, header: "Then" }] }), "Fine.");
  await say(app, "Go");
  await page.click(inDock("Other answer…"));
  // The first line answers the first question. The second is typed without a pause as the next
  // question appears, and has to end up in the message box with that question still open.
  await page.type("Nothing\n2 more things\n");
  expect(await page.text(BOX)).toBe("2 more things");
  await page.see(DOCK);
  await page.press("Escape");
  await page.see(IDLE);
  await page.fill(BOX, "");

  // Nor do suggestions that the question hides change what is typed.
  app.server.reply(toolCall("bash", { command: "make" }), "Fine.");
  await say(app, "Go");
  await page.see(DOCK);
  await page.click(BOX);
  await page.type("@no");
  // Asks the document itself, because the suggestions exist while the question keeps them out of
  // sight.
  await page.waitFor(`document.querySelector("${SUGGESTIONS}") !== null`);
  await page.press("Shift+Enter");
  expect(await page.text(BOX)).toBe("@no\n");
  await page.press("Escape", "Escape");
  await page.see(IDLE);
  await page.fill(BOX, "");

  await say(app, "/ask ");
  await page.see(inDock("Name"));
  await page.type("x\n");
  await page.see({ text: "Which?" });
  // The choice has only just replaced the text field. Enter and Escape leave it open, and the 1
  // lands in the message box.
  await page.press("Enter", "1", "Escape");
  await page.see(DOCK);
  expect(await page.text(BOX)).toBe("1");
  // Once the user has moved the focus on purpose, a digit does answer: 2 takes "b".
  await page.press("Shift+Tab", "Tab", "2");
  await page.see({ text: 'Got ["x","b"]' });
});

test("what is typed right after the first task, while the session opens, stands in its message box", async () => {
  const app = await openApp();
  const { page } = app;
  await app.addProject();
  await page.see({ label: "Workspace: project" });
  app.server.reply("At your service.");
  await page.click(BOX);
  await page.type("Hello\n");
  let typed = "";
  // Typing goes on until the answer is in the transcript, so it spans the whole opening of the
  // session. The counted words would show a lost, doubled or swapped piece.
  for (let word = 1; (await page.texts(inTranscript("At your service."))).length === 0; word++) {
    await page.type(`${word} `);
    typed += `${word} `;
  }
  expect(await page.text(BOX)).toBe(typed);
});

test("what is typed while a terminal opens stands in it, but nothing that was typed at a picture before", async () => {
  const app = await openApp();
  const { page } = app;
  const { sessionId } = await showProjectSession(app, { "dot.svg": '<svg xmlns="http://www.w3.org/2000/svg"/>' });
  await app.request("files.open", { sessionId, path: "dot.svg", lines: null });
  await page.click(panelTab("dot.svg"));
  await page.see(".panel-body:focus");
  // Typed while the picture has the focus, so these letters belong nowhere.
  await page.type("rm");
  await page.press("Control+`");
  // No wait comes before this, so the first letters are typed while the terminal is still opening.
  await page.type("echo one two three four five six seven");
  // The command has to follow the prompt sign directly; a stray "rm" would stand between the two.
  await page.see({ text: /[#$] echo one two three four five six seven/, selector: ".xterm-rows" });
});

test("a message shows at once where it will stand, also while a hook looks at it", async () => {
  // The hook reads the prompt from its input. One without "Slow" passes at once, while the other
  // waits until the test creates the file seen in the home folder.
  const command = `grep -q Slow || exit 0; while [ ! -e "$HOME/seen" ]; do sleep 0.1; done`;
  const app = await openApp({ settings: { hooks: { UserPromptSubmit: [{ hooks: [{ type: "command", command }] }] } } });
  const { page } = app;
  await showProjectSession(app);
  app.server.reply("Answered.");
  await say(app, "Slow");
  await page.see(inTranscript("On its way…"));
  // Measured while the hook still holds the message back, to compare with its place after the
  // answer.
  const place = await page.box(inTranscript("Slow"));
  await app.screenshots("message-arriving");
  writeFileSync(join(app.home, "seen"), "");
  await page.see(inTranscript("Answered."));
  await page.gone(inTranscript("On its way…"));
  // The message on its way must turn into the sent one, not stand beside it.
  expect(await page.texts(inTranscript("Slow"))).toHaveLength(1);
  expect((await page.box(inTranscript("Slow"))).y).toBe(place.y);
});

test("with two windows, words begun in a panel's own window go back to the one that it came from", async () => {
  const app = await openApp();
  await showProjectSession(app);
  await app.request("window.new", {});
  const other = await secondWindow(app);
  await other.click(row("Refunds"));
  await other.click({ label: "Side task" });
  const side = ".side-task-box textarea";
  await other.fill(side, "Why");
  await other.click({ label: "Open the panel in a new window" });
  await expect.poll(() => app.shell.windows()).toHaveLength(3);
  // The poll has made sure of a third window; the default merely satisfies the type.
  const [, , window = app.window] = app.shell.windows();
  const panel = app.driver.page(window);
  await panel.see(`${side}:focus`);
  // Nothing is clicked first: the words go on from "Why" because the focus came along into the new
  // window.
  await panel.type(" not?");
  window.close();
  await expect.poll(() => other.texts(side)).toEqual(["Why not?"]);
});

sshTest("a server's question waits until the user has finished writing", async () => {
  allowRefusal("servers.connect", "Cancelled.");
  const app = await openApp();
  const { page } = app;
  // The server turns down each attempt to log in, so connecting leads to a question for the user.
  const { host, port } = await serverAsking((context) => context.reject());
  const spec = { kind: "host", host, port, user: "ada", identityFile: null } as const;
  const { serverId } = await app.request("servers.add", { name: "vault", spec });
  await page.click(BOX);
  await page.type("Please");
  // Not awaited, since it settles only after the question is answered. The catch turns the refusal
  // into text for the last check and keeps it from going unhandled meanwhile.
  const connecting = app.request("servers.connect", { serverId }).catch(String);
  const open = async () => (await app.snapshot<ServersView>("servers")).prompts.length;
  // The question is already open in the application at this point, while the user is in the middle
  // of a sentence.
  await expect.poll(open).toBe(1);
  // The Tab leaves the box without adding to its text, and so ends the writing.
  await page.type(" wait\t");
  expect(await page.text(BOX)).toBe("Please wait");
  // Its first button declines.
  await page.see("dialog");
  // Pressed just as the dialog comes up, these keys would decline if they counted. The question
  // has to be still open afterwards.
  await page.press("Space", "Enter");
  await page.see(DIALOG);
  expect(await open()).toBe(1);
  await page.press("Enter");
  expect(await connecting).toContain("Cancelled.");
});
