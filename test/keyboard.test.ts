// Where the keyboard goes when the user opens or closes something, and what it may select.
import { execFileSync } from "node:child_process";
import { type Reply, toolCall } from "@tolvan-ai/ai/testing";
import { expect, test } from "vitest";
import { BOX, DOCK, IDLE } from "../src/testing/composer";
import { branchWithVisuals } from "../src/testing/designs";
import { openApp } from "../src/testing/open-app";
import { panelTab, popOut, showProjectSession } from "../src/testing/panes";
import { focused } from "../src/testing/sidebar";
import { openStoredSession } from "../src/testing/stored-session";

// One window and one session run through the whole test, and each stage starts from the focus that
// the stage before it left behind. A step that is moved or dropped therefore changes what the
// later ones prove, down to the order in which the tabs are closed at the end.
test("what the user opens takes the keyboard, and what closes hands it on", async () => {
  const app = await openApp();
  const { page } = app;
  const { sessionId, folder } = await showProjectSession(app, { "a.txt": "one\n" });
  // The folder becomes a repository in which a.txt is untracked, which gives the list of changes
  // the row that is waited for below.
  execFileSync("git", ["init", "-q"], { cwd: folder });
  // Focus moves some time after the key press, so each expectation polls. The helper makes a new
  // poll on every call, and the caller has to await the matcher.
  const keyboard = () => expect.poll(() => focused(app));

  await page.click({ label: "Side task" });
  await page.see(".side-task-box textarea:focus");
  await page.press("Control+Shift+E");
  await keyboard().toBe("a.txt");
  await page.press("Enter");
  await page.see(".cm-content:focus");
  // The editor deletes a line with it; only without Shift does it search.
  await page.press("Control+Shift+K", "Control+Z");
  // The dialog would be the search; had the chord opened it from within the editor, it would be in
  // the document now.
  expect(await page.evaluate("document.querySelector('dialog') === null")).toBe(true);

  // Neither a decision nor an Escape that the editor has no use for disturbs the other.
  app.server.reply(toolCall("bash", { command: "make" }), "Not made.");
  // The prompt goes in as a request and not through the message box, so the focus stays in the
  // editor while the question appears. The two replies were queued first: the call that needs a
  // decision, then the text that ends the run.
  await app.request("session.prompt", { sessionId, text: "Build it", images: [] });
  await page.see(DOCK);
  await page.press("Escape");
  await page.see(".cm-content:focus");
  await page.press("Control+`");
  await page.waitFor(`document.activeElement.matches(".xterm textarea")`);
  await page.press("Control+Shift+D");
  await page.see(".changes-row button:focus");
  // Still one open decision: the Escape pressed in the editor did not answer it.
  expect((await app.session(sessionId)).decisions).toHaveLength(1);
  // From the list of changes Escape does reach the question. "Not made." is the second queued
  // reply, so seeing it shows that the call was settled and the run went on.
  await page.press("Escape");
  await page.see({ text: "Not made." });

  // Five tabs do not fit; the one that shows stays in sight when the room shrinks.
  await page.resize(1000, 700);
  // Compares the edges of the selected tab with those of its strip. One pixel is allowed for
  // fractions: with the strip's left edge at 600, a tab at 599.4 still counts as in sight, and one
  // at 598 does not.
  await page.waitFor(`(() => {
    const [tab, strip] = [".panel-tab[data-selected]", ".panel-tabs"].map((one) => document.querySelector(one));
    const { left, right } = strip.getBoundingClientRect();
    return tab.getBoundingClientRect().left >= left - 1 && tab.getBoundingClientRect().right <= right + 1;
  })()`);
  await app.screenshots("panel-tabs");

  // A tab that the agent opens shows beside the user's own, wherever that stands.
  for (const own of ["Side task", "bash 1"]) {
    await page.click(panelTab(own));
    // The user's tab must be the selected one before the agent acts, or the pass would not test
    // that starting place.
    await page.see({ selector: ".panel-tab[data-selected]", text: own });
    app.server.reply(toolCall("show_pane", { pane: "design" }), "Shown.");
    await app.request("session.prompt", { sessionId, text: "Show the designs", images: [] });
    await page.see({ label: "Opened by Tolvan" });
    // Being in the document is not enough here. The element found at the middle of each box must
    // be that box or lie inside it, so a label that is covered, or scrolled out of the window
    // where the lookup gives null, fails.
    await page.waitFor(`[".panel-tab[data-selected] .cut", ".panel-tab [aria-label='Opened by Tolvan']"].every((one) => {
      const shown = document.querySelector(one);
      const { x, y, width, height } = shown.getBoundingClientRect();
      return shown.contains(document.elementFromPoint(x + width / 2, y + height / 2));
    })`);
    // The next message must start a run of its own.
    await page.see(IDLE);
    // Closing the pane lets the second pass see it opened anew, from another tab of the user's.
    await app.request("panel.close", { sessionId, tab: { kind: "design" } });
  }
  await page.click(panelTab("Changes"));
  await page.see(".changes-row");

  // However many there are, Tab stops at one of them and its close button; the arrows lead to the others.
  await page.evaluate(`document.querySelector("[aria-label='Open a tab']").focus()`);
  // Going back from the button that opens tabs, the first step meets the close button of the
  // selected tab and the second the tab itself. The arrow then moves to its neighbour, bash 1, and
  // Tab to the close button of that one.
  await page.press("Shift+Tab", "Shift+Tab", "ArrowLeft", "Tab");
  await keyboard().toBe("Close bash 1");
  // Two steps back leave the strip altogether. If every tab were a stop, the second would land on
  // another tab instead of the handle for resizing.
  await page.press("Shift+Tab", "Shift+Tab");
  await keyboard().toBe("Resize the panel");

  const { tabs } = (await app.session(sessionId)).terminals;
  const tabId = tabs[0]?.id ?? "";
  await app.request("terminal.write", { sessionId, tabId, data: "sleep 600\r" });
  // The shell needs a moment to start the command. Closing the tab before the program is known to
  // run would bring no question, and the second pass below waits for one.
  await expect.poll(() => app.request("terminal.runsProgram", { sessionId, tabId })).toBe(true);
  // Each entry names where the keyboard must be after one more tab is closed, so the order is that
  // of the inheritance: terminal, editor, file list, side task and, once no tab is left, the
  // message box. A trailing star accepts whichever element inside the box has the focus.
  for (const heir of [".xterm textarea", ".cm-content", ".files-row", ".side-task-box *", ".message-box *"]) {
    await page.click(".panel-tab[data-selected] .panel-tab-close");
    // In this pass the tab being closed is the terminal, and its heir is the editor. The click
    // above has only brought up the question, so the tab is closed a second time after the
    // refusal, and then confirmed.
    if (heir === ".cm-content") {
      // A program runs in the terminal; Enter keeps it.
      await page.see({ text: /^Close .*\?$/, within: "dialog" });
      await app.screenshots("close-terminal");
      await page.press("Enter");
      await page.gone("dialog");
      await page.waitFor("document.activeElement.matches('.xterm textarea')");
      await page.click(".panel-tab[data-selected] .panel-tab-close");
      await page.click({ text: "Close", within: "dialog" });
    }
    await page.waitFor(`document.activeElement.matches("${heir}")`);
  }
  await page.press("Control+,");
  await page.see(".settings-nav input:focus");

  // One Escape closes a list of choices, and not the dialog around it.
  await page.press("Control+K");
  await page.click("dialog select");
  await page.see("option:focus");
  await page.press("Escape");
  // Both halves matter: the list is no longer open, and its select still has the focus inside a
  // dialog. If the same Escape had closed the dialog too, nothing would match.
  await page.see("dialog select:focus:not(:open)");
});

test("a decision leaves a visual and the find bar their keys, and a pane in its own window comes forward", async () => {
  const app = await openApp();
  const { page } = app;
  // A visual that is clicked before its page has come has the keyboard afterwards.
  await page.send("Fetch.enable", { patterns: [{ resourceType: "Document" }] });
  const { sessionId } = await openStoredSession(app, branchWithVisuals(["<input>"]), { "a.txt": "one\n" });
  // While something inside a frame has the focus, the outer document reports the frame itself as
  // its active element.
  const inVisual = "document.activeElement.localName === 'iframe'";
  await page.click("iframe");
  await page.waitFor(inVisual);
  // Document requests were held since the domain was enabled, so the click came before the
  // visual's page. Disabling it lets them go on.
  await page.send("Fetch.disable");
  // The box drops under 100 pixels once it has taken the height of its small page. Only after that
  // does the second look at the focus say anything about the loaded visual.
  await page.waitFor(`document.querySelector(".visual-card-box").clientHeight < 100`);
  await page.waitFor(inVisual);

  // Nor does a reply that pushes it far out of sight end what the user does there.
  app.server.reply("Point.\n\n".repeat(150));
  await app.request("session.prompt", { sessionId, text: "Explain", images: [] });
  await page.see({ text: "Point.", nth: 149 });
  await page.see(IDLE);
  expect(await page.evaluate(inVisual)).toBe(true);
  await page.click(BOX);

  // Queues a call that needs a decision and the text that ends the run, then returns with the
  // question still open. As a request sends the prompt, the focus stays where the caller put it.
  const ask = async (reply: Reply) => {
    app.server.reply(reply, "Fine.");
    await app.request("session.prompt", { sessionId, text: "Go on", images: [] });
    await page.see(DOCK);
  };
  // Focuses the question first, because an Escape pressed elsewhere may belong to something else.
  // It waits for the run to end, so that the next question belongs to a new one.
  const dismiss = async () => {
    await page.evaluate(`document.querySelector(".decision-area").focus()`);
    await page.press("Escape");
    await page.gone(DOCK);
    await page.see(IDLE);
  };

  await page.press("Control+F");
  await page.see(".find-bar input:focus");
  await ask(toolCall("bash", { command: "make" }));
  await page.press("Escape");
  await page.gone(".find-bar");
  // The Escape closed the find bar alone.
  expect((await app.session(sessionId)).decisions).toHaveLength(1);
  await dismiss();

  // This question offers its answer to the next space.
  const site = toolCall("browser_open", { url: "https://example.test/" });
  await page.click("iframe");
  await page.waitFor("document.activeElement.localName === 'iframe'");
  await ask(site);
  // With the focus in a visual the question may not take it; asked from the file list below, the
  // same question does.
  expect(await page.evaluate("document.activeElement.localName")).toBe("iframe");
  await dismiss();
  await page.press("Control+Shift+E");
  await page.see(".files-row:focus");
  await ask(site);
  await page.see(".decision-area:focus");
  await dismiss();

  await popOut(app);
  await expect.poll(() => app.window.isFocused()).toBe(false);
  // The main window must be in front again, or the chord would have nothing to bring forward and
  // the last check would pass by itself.
  app.window.focus();
  await page.press("Control+Shift+D");
  await expect.poll(() => app.window.isFocused()).toBe(false);
});

test("the chord of a pane leads back from it, to a question if there is one, which a screen reader hears of", async () => {
  const app = await openApp();
  const { page } = app;
  const { sessionId } = await showProjectSession(app);
  const at = (selector: string) => page.waitFor(`document.activeElement.matches("${selector}")`);
  for (const chord of ["Control+Shift+E", "Control+Shift+B", "Control+`"]) {
    await page.press(chord);
    await at(".panel-body, .panel-body *");
    await page.press(chord);
    await at(BOX);
  }
  await page.press("Control+`");
  await at(".xterm textarea");
  await page.click({ label: "Maximize the panel" });
  // The click on the maximize button may have moved the focus, so the terminal gets it back before
  // the question arrives.
  await page.click(".xterm");

  app.server.reply(toolCall("bash", { command: "make" }), "Fine.");
  await app.request("session.prompt", { sessionId, text: "Build it", images: [] });
  await page.waitFor(`document.querySelector(".spoken[role=status]").textContent === "Tolvan needs your approval"`);
  // The question is announced through the status region only; the keyboard stays in the terminal
  // until the user presses the chord.
  await at(".xterm textarea");
  await page.press("Control+`");
  await at(".decision-area");
  await page.see(DOCK);
});

test("what was begun in a side question or the message box goes on at its end when that comes back", async () => {
  const app = await openApp();
  const { page } = app;
  const { sessionId } = await showProjectSession(app);
  const side = ".side-task-box textarea";
  // Typed as soon as the field has the focus, which is before it has been painted.
  await page.evaluate(`{
    const typed = new AbortController();
    addEventListener("focusin", async ({ target }) => {
      if (!target.matches("${side}")) return;
      typed.abort();
      for (const letter of "Wh") await document.execCommand("insertText", false, letter);
    }, { signal: typed.signal });
  }`);
  // The listener set up above types "Wh" during this focus and then removes itself, so the second
  // focus further down adds no letters.
  await page.click({ label: "Side task" });
  await page.see(`${side}:focus`);
  await page.type("y");
  await page.press("Control+Shift+E");
  await page.gone(side);
  await page.click(panelTab("Side task"));
  await page.see(`${side}:focus`);
  await page.type(" not?");
  // The words join up only if the caret returned to the end. At the start, the text would read "
  // not?Why".
  expect(await page.text(side)).toBe("Why not?");

  await page.fill(BOX, "One");
  const questions = [{ question: "Which?", header: "Kind", options: [{ label: "Cups" }, { label: "Plates" }] }];
  app.server.reply(toolCall("ask_user_question", { questions }), "Fine.");
  await app.request("session.prompt", { sessionId, text: "Ask", images: [] });
  await page.click({ text: "Cups", within: DOCK });
  await page.see(`${BOX}:focus`);
  await page.type(" two");
  expect(await page.text(BOX)).toBe("One two");
});

test("Select All keeps to the conversation or the pane, and does not outlast the view", async () => {
  const app = await openApp();
  const { page } = app;
  await showProjectSession(app);
  const selected = () => page.evaluate<string>("String(getSelection())");
  await page.click({ text: "Done." });
  await page.press("Control+A");
  // The s flag lets the dot cross line breaks. Anchored at both ends, the pattern fails if text
  // from the sidebar or a pane is selected as well.
  await expect.poll(() => selected()).toMatch(/^\s*Refunds.*Done\.\s*$/s);

  await page.press("Control+,");
  // A click on the heading takes the focus out of the search field, where Select All would act on
  // the field instead.
  await page.click({ text: "General", selector: "h1" });
  await page.press("Control+A");
  expect(await selected()).toBe("");
});
