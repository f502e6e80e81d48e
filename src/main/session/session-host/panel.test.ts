/*
 * These tests drive a hosted session through its panel, files and decisions, with a scripted model
 * in place of a real one, and check what a following window has in its snapshot. `say` sends a
 * user message together with the replies that the model will give, so a tool call among them runs
 * for real and its result is found in the next request to the server. Tabs are named by their
 * keys, such as `terminal:t1`, and terminal and browser tabs must agree between the panel's strip
 * and the state of their owner.
 */
import { rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { toolCall } from "@tolvan-ai/ai/testing";
import { describe, expect, test } from "vitest";
import { tabKey } from "../../../shared/panes";
import { hostProject, itemsOf } from "../../../testing/host-project";
import { followStream } from "../../../testing/stream-follower";
import { BrowserService, type BrowserSessionContext } from "../../browser/browser-service";

/**
 * With this setting the bash calls below run to the end although the test answers no question.
 */
const YOLO = { approvalMode: "yolo" } as const;

describe("terminal tabs", () => {
  test("stay in step with the panel, and a closed one never comes back into the strip", async () => {
    const { session, window } = await (await hostProject()).create();
    // There is no terminal yet, so opening the pane makes t1; the next two calls make t2 and t3.
    session.panel.openPane("terminal");
    session.panel.openTerminal(null);
    session.panel.openTerminal(null);
    session.panel.selectTab({ kind: "terminal", id: "t2" });
    expect(window.snapshot.terminals.active).toBe("t2");

    // Emptied so that the strips gathered below come from the closing alone.
    window.events.length = 0;
    session.panel.closeTab({ kind: "terminal", id: "t2" });
    const strips = window.events.flatMap((event) => (event.kind === "panel" ? [event.panel.tabs.map(tabKey)] : []));
    // Exactly one strip may go out. The terminals still list t2 when t3 is selected, and had that
    // report been taken over, a second strip with t2 would follow.
    expect(strips).toEqual([["terminal:t1", "terminal:t3"]]);
    expect(window.snapshot).toMatchObject({
      panel: { active: "terminal:t3" },
      terminals: { active: "t3", tabs: [{}, {}] },
    });
    expect(() => session.panel.selectTab({ kind: "terminal", id: "t2" })).toThrow("The panel has no tab terminal:t2.");
    expect(() => session.panel.openPane("browser")).toThrow("This session has no browser.");
  });

  test("run the agent's command behind what the user reads, after an approval that is never remembered", async () => {
    const { server, create } = await hostProject({
      files: { "a.txt": "" },
      options: { terminalEnv: { WORD: "marmot" } },
    });
    const { session, window, say } = await create();
    await session.files.open("a.txt", null);
    // Not awaited here: the run stands still at the approval until the answer below, so waiting
    // for its end now would block the test.
    const end = say(
      "Run",
      toolCall("terminal_run", { command: "echo $WORD" }),
      toolCall("terminal_read", { tab: "t1" }),
      "Done.",
    );
    const { decisions } = await window.until((snapshot) => snapshot.decisions.length > 0);
    // The question shows the command as written, with the variable not yet replaced, and offers
    // nothing to remember.
    expect(decisions).toMatchObject([
      { approval: { subject: { kind: "command", command: "echo $WORD" }, remember: null } },
    ]);
    session.decisions.answer("d1", { kind: "approval", answer: { kind: "once" } });

    // The file that the user opened stays active, and the agent's terminal waits behind it as
    // unseen.
    expect((await end).panel).toMatchObject({ active: "file:a.txt", unseen: ["terminal:t1"] });
    // The first request carries the user's message, so the result of the first tool call is in the
    // second one. "marmot" proves that `terminalEnv` reached the shell.
    expect(server.requests[1]?.lastText).toMatch(/^Ran in .+; the prompt is back\. Output:\nmarmot$/);
    expect(server.requests[2]?.lastText).toContain("marmot");
    session.panel.seeTab({ kind: "terminal", id: "t1" });
    // The panel and the terminals each keep a list of unseen tabs, and seeing the tab must clear
    // both.
    expect([window.snapshot.panel.unseen, window.snapshot.terminals.unseen]).toEqual([[], []]);

    const screen = followStream(session.panel.terminalStream("t1"), (text, event) =>
      event.kind === "data" ? text + event.data : "",
    );
    // The typed line itself never contains "marmotmarmot", so a match can come only from the
    // shell's output.
    session.panel.terminals.write("t1", "echo $WORD$WORD\r");
    await screen.until((text) => text.includes("marmotmarmot"));
  });

  test("show a step's output until the step leaves the branch, and a background command's as it comes", async () => {
    const { create } = await hostProject({ settings: YOLO });
    const { session, window, say } = await create();
    // This command never ends by itself, which keeps output coming until the test stops it.
    const ticking = { command: "while true; do echo tick; sleep 0.05; done", run_in_background: true };
    const { commands } = await say(
      "Run",
      toolCall("bash", { command: "echo once" }, "c1"),
      toolCall("bash", ticking, "c2"),
      "Done.",
    );
    const id = commands[0]?.id ?? "";
    const output = followStream(session.conversation.outputStream(id), (text, chunk) => text + chunk);
    await output.until(() => output.events.length > 0);
    // The step that ran in the foreground has no live output stream, and the one that went to the
    // background cannot be opened as a step.
    expect(session.conversation.outputStream("c1")).toBeUndefined();
    expect(() => session.panel.showCommand({ kind: "step", id: "c2" })).toThrow("No shell command c2 on this branch.");

    session.panel.showCommand({ kind: "background", id });
    session.panel.showCommand({ kind: "step", id: "c1" });
    expect(await session.panel.terminals.read("step:c1", 5)).toBe("once");
    // Moving to the first fork point takes c1 off the branch, and its tab goes with it. The
    // background command's tab does not depend on the branch and stays.
    await session.navigateTree(session.agent.getForkPoints()[0]?.entryId ?? "", null);
    expect(window.snapshot.panel.tabs).toEqual([{ kind: "terminal", id: `command:${id}` }]);
    // Ends the endless loop; the window must hear of it through the command's status.
    await session.agent.stopBackgroundCommand(id);
    await window.until((snapshot) => snapshot.commands[0]?.status === "stopped");
  });
});

describe("file tabs", () => {
  test("hear of the folder's changes, which is watched only while a window follows", async () => {
    const { create, folder } = await hostProject();
    const { files } = (await create()).session;
    // Following the stream is what starts the watcher, and stopping below must end it at once.
    const pane = followStream(files.stream, (state) => state);
    // The watcher takes a moment to stand, so the file is written until it is heard of.
    await expect
      .poll(
        () => {
          writeFileSync(join(folder, "a.txt"), "");
          return pane.events;
        },
        { interval: 500 },
      )
      .toContainEqual({ kind: "changed", paths: ["a.txt"] });
    pane.stop();
    expect(files.service.watching).toBe(false);
  });

  test("open for the agent at the lines it names, inside the folder only", async () => {
    const { server, create, agentDir } = await hostProject({ files: { "src/a.ts": "" } });
    const show = (args: Record<string, unknown>) => toolCall("show_pane", args);
    const outside = join(agentDir, "auth.json");
    // Three calls cover a file inside the folder, one outside it, and a pane that takes no path.
    const snapshot = await (await create()).say(
      "Show",
      show({ pane: "files", path: "./src/a.ts", line: 12, end_line: 3 }),
      show({ pane: "files", path: outside }),
      show({ pane: "changes", path: "ignored" }),
      "Done.",
    );
    expect(server.requests.slice(1).map(({ lastText }) => lastText)).toEqual([
      "The Files pane shows src/a.ts at line 12 in the user's side panel.",
      `${outside} is outside the session's folder.`,
      "The changes pane is open in the user's side panel.",
    ]);
    expect(itemsOf(snapshot, "tool").map(({ status }) => status)).toEqual(["done", "failed", "done"]);
    expect(snapshot.files.open).toMatchObject([{ path: "src/a.ts", lines: { start: 12, end: 12 } }]);
    // A tab that the agent shows can be active and still count as unseen.
    expect(snapshot.panel).toMatchObject({ active: "file:src/a.ts", unseen: ["file:src/a.ts", "changes"] });
  });

  test("switch between a comparison and the file only while the file is there", async () => {
    const { create, folder } = await hostProject({ files: { a: "", b: "" } });
    const { session, window } = await create();
    const compare = (path: string) =>
      session.files.openComparison(path, { path, source: { kind: "session" }, canOpenCurrent: true }, "file");
    // Both are opened in file mode. As "gone" does not exist, it ends in comparison mode with
    // `canOpenCurrent` false, although the call passes true.
    await compare("a");
    await compare("gone");
    await session.files.comparisonMode("a", "comparison");
    // Removed after its tab was opened, so the refusal below must come from a look at the folder
    // at the moment of switching.
    rmSync(join(folder, "a"));
    await expect(session.files.comparisonMode("a", "file")).rejects.toThrow("a is not in the session's folder.");
    await expect(session.files.comparisonMode("gone", "file")).rejects.toThrow("This tab cannot switch to that mode.");
    expect(window.snapshot.files.open).toMatchObject([
      { path: "gone", mode: "comparison", comparison: { canOpenCurrent: false } },
      { path: "a", mode: "comparison" },
    ]);

    // Closing the tab drops its comparison too.
    session.panel.closeTab({ kind: "file", path: "a" });
    expect(() => session.files.comparison("a")).toThrow("This tab has no comparison.");
  });
});

test("keeps a browser's tabs in step with the panel, and asks the user about its sites", async () => {
  // Keeps the context that the session gives its browser, so that the test can ask about a site as
  // the browser would.
  const contexts: BrowserSessionContext[] = [];
  function createBrowser(context: BrowserSessionContext): BrowserService {
    contexts.push(context);
    // Any call to the desktop fails the test.
    const unused = () => expect.unreachable("A tab at its start page needs nothing of the desktop.");
    const desktop = { createView: unused, openExternal: unused, allowedSites: unused, allowSite: unused };
    return new BrowserService(context, { partition: "persist:test", ...desktop });
  }
  const { session, window, say } = await (await hostProject({ options: { createBrowser } })).create();
  await say("Show", toolCall("show_pane", { pane: "browser" }), "Done.");
  // The argument runs first: it opens b2 and makes it active, and then b2 is closed. The panel and
  // the browser must both fall back to b1.
  session.panel.closeTab({ kind: "browser", id: session.panel.newBrowserTab() });
  expect(window.snapshot).toMatchObject({
    panel: { active: "browser:b1", tabs: [{}] },
    browser: { active: "b1", tabs: [{}] },
  });

  // The promise stays open until the question is answered. Dismissing it counts as a refusal.
  const choice = contexts[0]?.askSite("https://example.com/a", "example.com", new AbortController().signal);
  session.decisions.answer("d1", { kind: "dismiss" });
  expect(await choice).toBe("deny");
});
