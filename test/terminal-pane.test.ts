// Real shells and command output in the side panel.
import { toolCall } from "@tolvan-ai/ai/testing";
import type { PageDriver } from "desktop-shell/testing";
import { expect, test } from "vitest";
import { BOX } from "../src/testing/composer";
import { openApp } from "../src/testing/open-app";
import { inPanel, panelTab, popOut, secondWindow, showProjectSession } from "../src/testing/panes";
import { focused, row } from "../src/testing/sidebar";

/**
 * Bash reads .bash_profile as a login shell and .bashrc as an interactive one that is not, so both
 * set the prompt. A bare "$ " makes whole screens comparable, with no user or folder in them.
 */
const PROMPT = { ".bash_profile": "PS1='$ '", ".bashrc": "PS1='$ '" };

async function lines(page: PageDriver): Promise<string[]> {
  // Non-breaking spaces become plain ones, the ends are trimmed and empty rows dropped. A waiting
  // prompt therefore reads "$", and an index into the result is not a row of the screen.
  return (await page.texts(".xterm-rows > div")).map((line) => line.replaceAll("\u00a0", " ").trim()).filter(Boolean);
}

function screen(page: PageDriver) {
  // Returns the poll without awaiting it: the caller adds the matcher and awaits that.
  return expect.poll(() => lines(page));
}

/** The last line that the command prints. */
async function run(page: PageDriver, command: string): Promise<string | undefined> {
  // The count has to be taken before typing, with the prompt already waiting. It must be able to
  // grow, so the screen needs empty rows left below the prompt.
  const before = (await lines(page)).length;
  await page.type(`${command}\n`);
  // The command is over when there are more lines than before and the last is a bare prompt. After
  // "echo here", ["$"] has become ["$ echo here", "here", "$"], and the line above the prompt is
  // the result. For a command that prints nothing it would be the command line itself.
  await screen(page).toSatisfy((shown: string[]) => shown.length > before && shown.at(-1) === "$");
  return (await lines(page)).at(-2);
}

test("a shell is typed into, follows its pane's size, and its selection reaches the clipboard and the chat", async () => {
  const app = await openApp({ files: PROMPT });
  const { page } = app;
  const { sessionId } = await showProjectSession(app);
  await page.press("Control+`");
  await screen(page).toEqual(["$"]);
  // Measures text in the terminal's font at 100 pixels, where a difference in width shows clearly.
  // Three frame characters have to be as wide as three letters, to within half a pixel, or drawn
  // boxes would not line up with text.
  const widthOf = (text: string) =>
    page.evaluate<number>(`((drawing) => {
      drawing.font = "100px " + getComputedStyle(document.documentElement).getPropertyValue("--mono");
      return drawing.measureText("${text}").width;
    })(document.createElement("canvas").getContext("2d"))`);
  expect(await widthOf("├─█"), "frames and bars keep their columns").toBeCloseTo(await widthOf("abc"), 0);
  // "stty size" prints rows and then columns, so the second number is the width as the shell knows
  // it, not as the page draws it.
  const columns = async () => Number((await run(page, "stty size"))?.split(" ")[1]);
  const narrow = await columns();
  const { width } = await page.box(".xterm-screen");
  await page.click({ label: "Maximize the panel" });
  await expect.poll(async () => (await page.box(".xterm-screen")).width).toBeGreaterThan(width);
  // The button had the focus after the click. Choosing the tab gives the keyboard back to the
  // shell, which columns() needs for typing.
  await page.click(panelTab(/bash/i));
  await expect.poll(() => columns()).toBeGreaterThan(narrow * 1.5);
  await page.click({ label: "Restore the panel" });
  await page.click(inPanel("Clear"));
  await screen(page).toEqual(["$"]);

  // The shell's own keys are not the window's.
  await page.type("one two");
  // In the shell these keys delete the last word, step back, go to the start, delete the rest and
  // ask for the next history entry. They leave an empty line for the command below. Taken by the
  // window, they would have done something else and left "one two" standing.
  await page.press("Control+W", "Control+B", "Control+A", "Control+K", "Control+N");
  await run(page, String.raw`printf 'marmot \e[31mred \e[32mgreen \e[2mdim\e[0m \xe6\xb1\x89\n'`);
  const { x, y } = await page.box({ text: /^marmot/, within: ".xterm-rows" });
  // A double click a few pixels inside the first word selects that word alone, so the copy has to
  // be "marmot" without the rest of the line.
  await page.click({ x: x + 10, y: y + 6 }, { count: 2 });
  await app.screenshots("terminal");
  await page.press("Control+Shift+C");
  await expect.poll(() => app.driver.clipboardText()).toBe("marmot");
  // What a program printed reaches the agent, and does not count as said by the user.
  await app.request("session.setApprovalMode", { sessionId, mode: "auto" });
  // In this mode a reply of the model decides about the command, so three are queued: the call,
  // the verdict and the closing words. Request 1 carries the selection, and request 2 is the one
  // that asks for the verdict.
  app.server.reply(toolCall("bash", { command: "touch a" }), '{"decision": "allow"}', "Seen.");
  await page.click(inPanel("Send selection to chat"));
  expect((await app.server.request(1)).lastText).toMatch(/^From the terminal .+:\n\n```\nmarmot\n```$/);
  expect((await app.server.request(2)).lastText).toMatch(/"userWords":"From the terminal [^"]+…/);

  await page.click(".terminal-screen");
  await page.type("echo sleeping; sleep 1000\n");
  await screen(page).toContain("sleeping");
  const word = await page.box({ text: /^sleeping/, within: ".xterm-rows" });
  await page.click({ x: word.x + 10, y: word.y + 6 }, { count: 2 });
  // The first copies, the second interrupts.
  await page.press("Control+C", "Control+C");
  // The prompt is back long before the sleep could have ended, so the second Control+C did
  // interrupt it.
  await screen(page).toSatisfy((shown: string[]) => shown.at(-1) === "$");
  await page.type("echo ");
  // Pasting shows what the first Control+C copied. The line becomes "echo sleeping" and is then
  // completed with an exit code for the tab to report.
  await page.press("Control+V");
  await screen(page).toContain("$ echo sleeping");
  await page.type("; exit 3\n");
  await page.see({ label: /exited with code 3$/ });
});

test("a paste runs nothing by itself, whatever keys a web page has put into the clipboard", async () => {
  const app = await openApp({ files: PROMPT });
  const { page } = app;
  await showProjectSession(app);
  await page.press("Control+`");
  await screen(page).toEqual(["$"]);
  // The text contains the sequence that ends a bracketed paste, in its long and its one-character
  // form, along with line breaks and a Control+C. If any of them worked, the shell would take what
  // follows as typed.
  await app.request("app.copy", { text: "echo 1\x1b[201~\necho 2\n\x9b201~\x03\necho 3\n\techo 汉" });
  await page.press("Control+V");
  // The control characters are gone and their harmless rest stands there as text. There is one
  // prompt, on the first line, and no output, so none of the lines was run.
  await screen(page).toEqual(["$ echo 1[201~", "echo 2", "201~", "echo 3", "echo 汉"]);
});

test("a shell goes on in a popped-out panel, which does not answer its old questions again", async () => {
  const app = await openApp({ files: PROMPT });
  await showProjectSession(app);
  await app.page.press("Control+`");
  await screen(app.page).toEqual(["$"]);
  // The sequence asks the terminal where the cursor is, and read takes the answer up to its
  // closing R. "told" is printed only if an answer came.
  expect(await run(app.page, String.raw`read -srd R -p $'\e[6n' at; [ "$at" ] && echo told`)).toBe("told");

  const panel = await popOut(app);
  await screen(panel).toContain("told");
  await panel.click(".terminal-screen");
  // The new window is given the earlier output, question included. If it answered once more, the
  // answer would land on the command line in front of "echo here" and spoil its result.
  expect(await run(panel, "echo here")).toBe("here");
  await app.screenshot("terminal-window", panel);

  await panel.type("yes flood\n");
  await screen(panel).toContain("flood");
  // The key has to get through while the output is still pouring in; a prompt at the end shows
  // that it did.
  await panel.press("Control+C");
  await screen(panel).toSatisfy((shown: string[]) => shown.at(-1) === "$");
});

test("of two windows on one shell the one in use gives it its size, and only one answers its programs", async () => {
  const app = await openApp({ files: PROMPT });
  const { page } = app;
  await showProjectSession(app);
  await page.press("Control+`");
  await screen(page).toEqual(["$"]);
  const size = await run(page, "stty size");
  await app.request("window.new", {});
  const other = await secondWindow(app);
  await other.click(row("Refunds"));
  // The second window starts with what the shell has printed so far. The equal lines also show
  // that opening it has not changed anything in the shell.
  await screen(other).toEqual(["$ stty size", size, "$"]);
  await other.resize(1000, 700);
  // Resizing alone is not enough to count as use; the click makes this window the one whose size
  // the shell follows.
  await other.click(".terminal-screen");
  await expect.poll(() => run(other, "stty size")).not.toBe(size);

  // The focus first leaves the terminal, so the click after it brings it in anew and the first
  // window takes the size back.
  await page.click(BOX);
  await page.click(".terminal-screen");
  expect(await run(page, "stty size")).toBe(size);
  // The first read takes one answer to the question about the cursor, and the second waits a
  // second for another. Empty brackets mean that the other window kept silent.
  expect(await run(page, String.raw`read -srd R -p $'\e[6n'; read -t 1 -srd R again; echo "[$again]"`)).toBe("[]");
});

test("commands' output shows read-only, and the agent's terminal leaves the keyboard where it is", async () => {
  const app = await openApp({ files: PROMPT });
  const { page } = app;
  const { sessionId } = await showProjectSession(app);
  await app.request("session.setApprovalMode", { sessionId, mode: "yolo" });
  await page.click(".composer textarea");
  // Taken while the message box has the keyboard. The agent's terminal opens during the run, and
  // the same element has to be focused afterwards.
  const before = await focused(app);
  app.server.reply(
    toolCall("bash", { command: "seq 5000; printf %0150d 7" }, "counted"),
    toolCall("bash", { command: "echo up; until [ -e go ]; do sleep 0.1; done; echo on", run_in_background: true }),
    toolCall("terminal_run", { command: "echo agent" }),
    "Ran.",
  );
  await page.type("Run\n");
  await page.see({ text: "Ran." });
  await screen(page).toContain("agent");
  expect(await focused(app)).toBe(before);

  await app.request("terminal.showCommand", { sessionId, source: { kind: "step", id: "counted" } });
  await screen(page).toContain("5000");
  // The pane shows the end of a long output and offers the rest through this button.
  await page.see(inPanel("Open full output"));
  await app.screenshots("terminal-step");
  // The last command printed one number of 150 digits, which wraps in the narrow pane. The line
  // before the last is a full row of it, so its length is the number of columns.
  const columns = (await lines(page)).at(-2)?.length;
  await page.resize(960, 640);
  await expect.poll(async () => (await lines(page)).at(-2)?.length).not.toBe(columns);
  // Joined together, the wrapped rows have to give 5000 and then the 150 digits unbroken, so the
  // new width has neither lost nor doubled a character.
  expect((await lines(page)).join("")).toContain(`5000${"7".padStart(150, "0")}`);

  const id = (await app.session(sessionId)).commands[0]?.id ?? "";
  await app.request("terminal.showCommand", { sessionId, source: { kind: "background", id } });
  await screen(page).toEqual(["up"]);
  app.server.reply("Ended.");
  // The background command loops until a file named go exists. Typing into a shell of the session
  // creates it, and the pane has to follow with the second line.
  await app.request("terminal.write", { sessionId, tabId: "t1", data: "touch go\r" });
  await screen(page).toEqual(["up", "on"]);
});

test("a full-screen program that has printed much outlasts Clear and a change of tabs, and emoji take two cells", async () => {
  const app = await openApp({ files: PROMPT });
  const { page } = app;
  await showProjectSession(app);
  await page.press("Control+`");
  await screen(page).toEqual(["$"]);
  // Two emoji of two cells each fill columns 1 to 4, and the sequence after them moves to column
  // 5. The x stands right behind them only if the terminal counts the cells in the same way.
  expect(await run(page, String.raw`printf '\xf0\x9f\x9a\x80\xe2\x9c\x85\e[5Gx\n'`)).toBe("🚀✅x");
  // Switches to the alternate screen and to the cursor keys' application mode, then prints so much
  // that both switches lie far back in the output. The line is still open; the next call completes
  // it.
  await page.type(String.raw`(printf '\e[?1049h\e[?1h'; seq 200000; echo 'last page'; read -rsn3 key; `);
  // Not a raw string, because its last character has to be a real Enter. The backslashes for
  // printf are doubled instead.
  await page.type(`printf '\\e[?1049l%q\\n' "$key")\n`);
  await screen(page).toContain("200000");
  await page.click(inPanel("Clear"));
  await page.press("Control+Shift+E");
  await page.gone(".xterm-rows");
  await page.click(panelTab(/bash/i));
  // The pane was gone and has been built anew, so the program's screen has to come back although
  // the program itself prints nothing more.
  await screen(page).toContain("200000");
  await page.click(".terminal-screen");
  await page.press("ArrowDown");
  // In application mode ArrowDown sends \EOB, otherwise it would be \E[B, so the printed key shows
  // that the mode was kept. The emoji line returns with the normal screen once the program has
  // left the other one.
  await screen(page).toEqual(expect.arrayContaining(["🚀✅x", expect.stringContaining(String.raw`$'\EOB'`)]));
});
