/*
 * Loads extensions, prompts and skills into hosted sessions and checks what reaches the windows,
 * the host's list of issues and its callbacks. The scripted server plays the model, and holds keep
 * a run open while a reload, a message or a move arrives. Most waiting is done on a window's
 * snapshot or by polling, since reloads and runs finish in their own time. The tests also cover
 * goals, scheduled loops and the language of built-in commands, which work through the same prompt
 * queue.
 */
import { join } from "node:path";
import { createHold, toolCall } from "@tolvan-ai/ai/testing";
import type { CommandContext, ExtensionFactory } from "@tolvan-ai/cli";
import { describe, expect, test, vi } from "vitest";
import { goalStatus } from "../../../shared/goal";
import { translate } from "../../../shared/strings";
import { writeFiles } from "../../../testing/folders";
import { stubEnv } from "../../../testing/git";
import { hostProject, itemsOf, textsOf } from "../../../testing/host-project";

/** An extension with the command "/do". */
function command(handler: (ctx: CommandContext, args: string) => unknown): ExtensionFactory {
  return (api) => {
    // The runtime passes the arguments first, while the tests' handlers take the context first
    // because most need nothing else. The handler's result is dropped but its end is awaited.
    api.registerCommand("do", { handler: async (args, ctx) => void (await handler(ctx, args)) });
    // Leaves a trace of why the session started, which the test of a new session reads back as
    // "new".
    api.on("session_start", ({ reason }, { ui }) => ui.setStatus("started", reason));
  };
}

test("shows what extensions display as plain text, and lists what went wrong once", async () => {
  const failure = new Error("Out of paper.");
  const { host, create, agentDir, folder } = await hostProject({
    extension: (api) =>
      api.on("input", (_event, { ui }) => {
        // Colour codes go, each run of white space becomes one space and the ends are trimmed,
        // which leaves "two words".
        ui.setStatus("build", "\x1b[31m two \n\t words\x1b[0m");
        ui.setStatus("gone", "soon");
        // Nothing is left of this text once it is cleaned, so it takes the status away as an empty
        // one would.
        ui.setStatus("gone", " \x1b[0m");
        // Widget lines lose their codes but keep their spaces, since indentation can matter: "
        // one" stays as it is.
        ui.setWidget("list", [" \x1b[1mone"]);
        // A widget given as a function cannot be shown as plain lines, so it becomes an issue of
        // the kind "desktop".
        ui.setWidget("chart", () => undefined);
        // Thrown last, so the calls above have taken effect although the handler fails.
        throw failure;
      }),
  });
  writeFiles(agentDir, { "extensions/broken.js": "throw new Error('No good.')" });
  const opened = [await create(), await create()];
  // Two sessions with two messages each make the handler fail four times, yet the host must list
  // each problem once.
  for (const { say } of [...opened, ...opened]) await say("Hello", "Hi.");

  for (const { window } of opened) {
    expect(window.snapshot.statuses.filter(({ key }) => key !== "approval-mode")).toEqual([
      { key: "build", text: "two words" },
    ]);
    expect(window.snapshot.widgets).toEqual([{ key: "list", lines: [" one"] }]);
    const [loading, running] = textsOf(window.snapshot, "notice");
    expect(loading).toContain(`Failed to load extension "${join(agentDir, "extensions/broken.js")}": `);
    expect(running).toContain("Out of paper.");
  }
  expect(host.issues(folder)).toMatchObject([
    { kind: "load-error" },
    { kind: "desktop", what: "widget", key: "chart" },
    { kind: "runtime-error", error: "Out of paper." },
  ]);
  // Issues are kept by project folder, so asking for another folder gives none, even the one that
  // holds the broken extension.
  expect(host.issues(agentDir)).toEqual([]);
});

describe("reloading", () => {
  test("waits for the run, and then offers what is new", async () => {
    const { host, create, agentDir, folder } = await hostProject();
    const [busy, idle] = [await create(), await create()];
    const hold = createHold();
    const end = busy.say("Work", { text: "Done.", hold });
    // From here on the busy session is surely in a run when the reload is asked for.
    await hold.reached;
    writeFiles(agentDir, { "prompts/fix.md": "---\nargument-hint: <bug>\n---\nFix $1" });
    // Looks the command up at each call, so the same helper shows the state before and after a
    // reload.
    const fix = ({ session }: typeof busy) => session.extensions.commands().find(({ name }) => name === "fix");

    expect(await host.reloadResources(folder)).toEqual({ reloaded: 1, busy: 1 });
    expect(fix(idle)).toMatchObject({ source: "prompt", hint: "<bug>" });
    expect(fix(busy)).toBeUndefined();
    hold.release();
    await end;
    // Nobody asks for a second reload: the busy session catches up by itself once its run has
    // ended.
    await expect.poll(() => fix(busy)).toBeDefined();
  });

  test("tells only new problems, unless the user asked for it in the session", async () => {
    const { host, create, agentDir } = await hostProject();
    // Written before the session is created, so these two problems are already told when it opens.
    writeFiles(agentDir, { "mcp.json": "[]", "skills/vague/SKILL.md": "No description." });
    const { session, window } = await create();
    // Takes at most one word from each notice, so the list shows which problem was told and how
    // often.
    const told = () =>
      textsOf(window.snapshot, "notice").flatMap((text) => /mcp\.json|\b(?:vague|late)\b/.exec(text) ?? []);
    writeFiles(agentDir, { "skills/late/SKILL.md": "No description." });
    // Two reloads in a row: the first may add only "late", and the second must add nothing.
    await host.reloadResources(null);
    await host.reloadResources(null);
    expect(told().sort()).toEqual(["late", "mcp.json", "vague"]);
    // The user's own reload repeats all three problems, which brings the count from three to six.
    session.queue.prompt("/reload");
    await expect.poll(told).toHaveLength(6);
  });

  test("answers any number of requests during a reload with one more", async () => {
    const load = vi.fn();
    const { host, create } = await hostProject({ extension: load });
    await create();
    // Creating the session loads the extension once. The first request starts a reload, and the
    // three that come during it share one more, which makes three loads and not five.
    await Promise.all([1, 2, 3, 4].map(() => host.reloadResources(null)));
    expect(load).toHaveBeenCalledTimes(3);
  });
});

describe("when an extension", () => {
  test("starts a new session, windows are sent there and only the terminals come along", async () => {
    const { host, create, watch, told } = await hostProject({
      files: { "a.txt": "" },
      extension: command(async ({ ui, newSession }) => {
        // Not awaited, so the question is still open when the session moves; the old window must
        // end up with no decisions.
        void ui.confirm("Sure?", "");
        ui.setWidget("old", []);
        await newSession();
        // This `ui` belongs to the session that was left, so neither this nor the status below may
        // show up in the new one.
        ui.notify("Too late");
        ui.setStatus("old", "Too late");
      }),
    });
    const { session, window, say } = await create();
    // The id is read now because the same session object carries a new one after the move.
    const [oldId, other] = [session.id, await create()];
    await say("Hello", "Hi.");
    await session.files.open("a.txt", null);
    const terminal = session.panel.openTerminal(null);
    session.comments.add({ path: "a.txt", side: "new", start: 1, end: 1, code: [], text: "Hm" });

    // Prompts the agent directly and not through the queue, so that the move is complete when this
    // returns.
    await session.agent.prompt("/do");
    expect(window.events.at(-1)).toEqual({ kind: "moved", sessionId: session.id });
    expect(window.snapshot).toMatchObject({ movedTo: session.id, decisions: [] });
    expect(told.onMoved.mock.calls).toEqual([[oldId, session.id]]);
    expect(host.list()).toMatchObject([{ id: other.session.id }, { id: session.id, title: null, messageCount: 0 }]);

    // A new window is needed here: the old one stays with the session that was left and gets
    // nothing after "moved".
    const moved = await watch(session).say("Again", "Hi again.");
    expect(moved).toMatchObject({
      movedTo: null,
      comments: [],
      widgets: [],
      files: { open: [] },
      panel: { tabs: [{ id: terminal }] },
    });
    // The designs are made anew with the conversation, so addresses of the old design pages do not
    // carry over.
    expect(moved.designs.token).not.toBe(window.snapshot.designs.token);
    expect(moved.statuses).toContainEqual({ key: "started", text: "new" });
    // Searches the whole snapshot as text, so a late notice or status is found wherever it landed.
    expect(JSON.stringify(moved)).not.toContain("Too late");
    expect([textsOf(moved, "text"), textsOf(window.snapshot, "text")]).toEqual([["Hi again."], ["Hi."]]);
  });

  test("opens the same session again, windows get it anew and the open files stay", async () => {
    const { create, told } = await hostProject({
      files: { "a.txt": "" },
      extension: command((ctx) => ctx.switchSession(ctx.sessionManager.getSessionFile() ?? "")),
    });
    const { session, window, say } = await create();
    await say("Hello", "Hi.");
    await session.files.open("a.txt", null);
    await session.agent.prompt("/do");

    // The id stays the same, so the window is reset in place and no move is reported.
    expect(window.events.filter(({ kind }) => kind === "reset")).toHaveLength(1);
    const snapshot = await say("Again", "Hi again.");
    expect([textsOf(snapshot, "text"), snapshot.files.open.length, told.onMoved.mock.calls]).toEqual([
      ["Hi.", "Hi again."],
      1,
      [],
    ]);
  });

  test("moves in the tree, windows see the new branch and held messages go out", async () => {
    const { server, create } = await hostProject({
      extension: command((ctx, id) => ctx.navigateTree(id, { summarize: true })),
    });
    const { session, say, runEnd } = await create();
    await say("One", "First.");
    await say("Two", "Second.");
    const hold = createHold();
    // The first reply goes to the summary and the second to the message that is held back
    // meanwhile.
    server.reply({ text: "Summary.", hold }, "Third.");
    // The second fork point is "Two", so that message leaves the branch and only "One" and "Three"
    // remain.
    session.queue.prompt(`/do ${session.agent.getForkPoints()[1]?.entryId}`);
    await hold.reached;
    // Sent during the move; it must go out on the new branch and not on the one being left.
    session.queue.prompt("Three");
    // Asked for before the hold is released, so the end of the run cannot be missed.
    const end = runEnd();
    hold.release();

    const snapshot = await end;
    expect(textsOf(snapshot, "user")).toEqual(["One", "Three"]);
    expect(itemsOf(snapshot, "summary")).toMatchObject([{ source: "branch" }]);
  });
});

describe("a goal", () => {
  test("shows with the objective that was sent, silences its runs' ends and reports its own", async () => {
    const { host, server, create, told } = await hostProject();
    const { session, window } = await create();
    const hold = createHold();
    // The first reply ends a run, and the goal starts the next one by itself, which the hold then
    // keeps open.
    server.reply("Started.", { text: "Going on.", hold });
    session.queue.goal({ kind: "set", objective: "Ship\nit" });
    await hold.reached;
    expect(window.snapshot.goal).toMatchObject({ status: "active", objective: "Ship it" });
    // One run has ended by now, but the goal goes on, so no end may be reported.
    expect(told.onRunEnd).not.toHaveBeenCalled();

    host.pauseGoals();
    await window.until(({ goal }) => goalStatus(goal) === "paused");
    // Dismissing leaves a paused goal in place; only the "clear" below removes it.
    session.goals.dismiss();
    expect(window.snapshot.goal).toMatchObject({ status: "paused", objective: "Ship it" });
    expect(told.onRunEnd.mock.calls).toEqual([[session.id, "goal-stopped"]]);
    session.queue.goal({ kind: "clear" });
    expect(window.snapshot.goal).toEqual({ kind: "none" });
  });

  test("is complete when the checker agrees, and stays until it is dismissed", async () => {
    const { server, create, told } = await hostProject();
    const { session, window } = await create();
    // Three requests are answered in turn: the agent claims to be done, then ends its run, and the
    // last reply is the checker's verdict. Without that verdict the goal would not count as
    // complete.
    server.reply(toolCall("update_goal", { status: "complete", evidence: "It shipped." }), "Done.", '{"met": true}');
    session.queue.goal({ kind: "set", objective: "Ship it" });
    await window.until(({ goal }) => goalStatus(goal) === "complete");
    expect(window.snapshot.goal).toMatchObject({ objective: "Ship it" });
    expect(told.onRunEnd.mock.calls).toEqual([[session.id, "goal-complete"]]);
    session.goals.dismiss();
    expect(window.snapshot.goal).toEqual({ kind: "none" });
  });
});

test("knows of a scheduled loop until it is cleared, ends by itself or is ended by a reload", async () => {
  const { host, server, create } = await hostProject();
  const { session, window, runEnd } = await create();
  server.respond(() => "Checked.");
  // A prompt of spaces alone counts as none, and the call throws at once instead of queueing it.
  expect(() => session.queue.loop(" ", { kind: "self-paced" })).toThrow("A loop Tolvan paces needs a prompt.");
  // Each round schedules a loop anew and ends it in another way, by the command and then by a
  // reload.
  for (const stop of [() => session.queue.prompt("/loop clear"), () => host.reloadResources(null)]) {
    const end = runEnd();
    // Two hours lie far beyond the test's length, so the loop stays scheduled until it is stopped.
    session.queue.loop("Check", { kind: "every", count: 2, unit: "hours" });
    expect((await end).loops).toEqual({ kind: "on", maxAgeDays: 7, scheduled: true });
    expect(host.activity()[0]?.loops).toBe(true);
    await stop();
    expect(window.snapshot.loops).toMatchObject({ scheduled: false });
  }
  session.queue.loop("Watch until it is done", { kind: "self-paced" });
  await window.until(({ loops }) => loops.kind === "on" && loops.scheduled);
  // Nothing stops this loop from outside: it has to end by itself after its run.
  await expect.poll(() => host.activity()[0]?.loops).toBe(false);
  session.queue.prompt("/loop 40d Check");
  await expect.poll(() => host.activity()[0]?.loops).toBe(false);
  stubEnv("TOLVAN_DISABLE_CRON", "0");
  // The variable was set after the session began, so the reload is what makes it count.
  await host.reloadResources(null);
  expect(window.snapshot.loops).toEqual({ kind: "off", reason: "setting" });
});

test("the agent's own commands answer in the interface's language", async () => {
  const { server, create } = await hostProject({ options: { t: (key, values) => translate("zh-CN", key, values) } });
  const { session, window } = await create();
  server.respond(() => "好。");
  const commands = ["/goal 通过测试", "/goal", "/loop 7m 看看", "/loop list", "/memory", "/mcp"];
  for (const command of commands) session.queue.prompt(command);
  const shown = () => [
    ...textsOf(window.snapshot, "notice"),
    ...itemsOf(window.snapshot, "custom").map(({ text }) => text),
  ];
  // Waits for at least one message per command, so that a slow answer is not missed by the check.
  await window.until(() => shown().length >= commands.length);
  // Two Latin words of two or more letters with a space between them would be untranslated
  // English: "No goal" would be caught, while a lone name such as "MCP" or an argument such as
  // "7m" passes.
  expect(shown().filter((text) => /[a-z]{2,} [a-z]{2,}/i.test(text))).toEqual([]);
});
