/*
 * Runs hooks end to end: each test starts a session in a rig whose model server is scripted, sends
 * prompts, and looks at what the hooks left behind. Command hooks are real shell lines that leave
 * files in the rig's folder, and http hooks post to a small local server. Scripted replies are
 * used up in order, by subagents and prompt hooks as well, so their sequence is part of each test.
 * Results are read from tool results, requests to the model, notices, approvals and those files.
 */
import { once } from "node:events";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { json } from "node:stream/consumers";
import { createHold, toolCall } from "@tolvan-ai/ai/testing";
import { expect, onTestFinished, test, vi } from "vitest";
import { textResult } from "../../api/tool-definition";
import type { Rig, RigOptions } from "../../testing";
import { conversationOf, resultTexts, testRig } from "../../testing/in-tests";

/**
 * One matcher group with one command hook. Without a matcher it applies to every subject; entry
 * adds fields such as timeout or async.
 */
const on = (command: string, matcher?: string, entry = {}) => [
  { matcher, hooks: [{ type: "command", command, ...entry }] },
];
/**
 * The JSON stands in single quotes for the shell, so the output must not contain one itself.
 */
const answer = (output: object) => `echo '${JSON.stringify(output)}'`;
const write = (path: string) => toolCall("write", { path, content: "x" });
const has = (rig: Rig, path: string) => existsSync(join(rig.cwd, path));
/**
 * A file that does not exist reads as "", so a poll can ask before the hook has written it.
 */
const read = (rig: Rig, path: string) => (has(rig, path) ? readFileSync(join(rig.cwd, path), "utf8") : "");
const notices = (rig: Rig) => rig.user.notices.map(({ message }) => message);

/**
 * With "yolo" calls run without approval, unless a test's own settings, which are spread last, say
 * otherwise.
 */
function rigWith(hooks: object, options: RigOptions = {}): Promise<Rig> {
  return testRig({ ...options, settings: { approvalMode: "yolo", hooks, ...options.settings } });
}

test("exit 2 blocks the matching call with the error output; the hook reads the call from its input", async () => {
  const rig = await rigWith({
    PreToolUse: on("cat /dev/stdin > seen.json; echo 'Not there.' > /dev/stderr; exit 2", "write|edit"),
  });
  // Were the path ever pasted into a shell line, this one would create the file "injected". The
  // bash call does not fit the matcher and has to run although its neighbour is blocked.
  rig.server.reply(write("$(touch injected)"), toolCall("bash", { command: "echo ran" }), "Done.");
  await rig.session.prompt("Go");
  expect(resultTexts(rig)).toEqual(["A hook blocked this call: Not there.", expect.stringContaining("ran")]);
  expect(JSON.parse(read(rig, "seen.json"))).toMatchObject({
    event: "PreToolUse",
    sessionId: rig.session.sessionId,
    toolName: "write",
    toolInput: { path: "$(touch injected)" },
  });
  // Neither the substitution nor the blocked write may have left a file.
  expect([has(rig, "injected"), has(rig, "$(touch injected)")]).toEqual([false, false]);
});

test("a hook for a tool that this computer cannot have meets the one in its place", async () => {
  const powerShell = {
    ...{ name: "powershell", label: "PowerShell", description: "Runs a command.", standsInFor: "bash" },
    parameters: { type: "object" },
    execute: async () => textResult("Ran."),
  };
  // The matcher names Bash while the tool is called powershell: standsInFor is what links them.
  const says = (text: string) => on(answer({ additionalContext: text }), "Bash");
  const hooks = { PreToolUse: says("Before."), PostToolUse: says("After.") };
  const rig = await rigWith(hooks, { customTools: [powerShell] });
  rig.server.reply(toolCall("powershell", { command: "Get-Date" }), "Done.");
  await rig.session.prompt("Go");
  // The output of both hooks ends up behind the tool's result, in the order in which they ran.
  expect(rig.server.requests[1]?.lastText).toMatch(/Before\.\s+After\.$/);
});

test("hooks in a row change the input and ask even with full access; what they add reaches the model", async () => {
  // The second hook asks only if it finds b.txt in its input, which is so only when it gets the
  // input as the first has changed it. That is what "sequential" must bring about.
  const row = [
    answer({ updatedInput: { path: "b.txt", content: "y" }, additionalContext: "Moved." }),
    `grep -q b.txt && ${answer({ decision: "ask", reason: "Sure?" })}`,
  ];
  // By the time of PostToolUse the file is written, so exit 2 cannot block any more; its error
  // output goes to the model instead. The call did not fail, so PostToolUseFailure must stay
  // silent.
  const rig = await rigWith({
    PreToolUse: [{ sequential: true, hooks: row.map((command) => ({ type: "command", command })) }],
    PostToolUse: on("echo 'Lint failed.' >&2; exit 2"),
    PostToolUseFailure: on("touch failed"),
    FileChanged: on(answer({ additionalContext: "Text changed." }), ".*\\.txt"),
  });
  rig.server.reply(write("a.txt"), "Done.");
  await rig.session.prompt("Go");
  // The rig runs in "yolo" mode, so this approval can come only from the hook's "ask", and it
  // shows the changed path.
  expect(rig.user.approvals).toMatchObject([{ subject: { path: "b.txt" }, cause: { kind: "hook", reason: "Sure?" } }]);
  expect([has(rig, "a.txt"), read(rig, "b.txt"), has(rig, "failed")]).toEqual([false, "y", false]);
  expect(rig.server.requests[1]?.lastText).toMatch(
    /hooks:\nThey changed the call\. It ran with:\npath: "b\.txt"\ncontent: "y"\s+Moved\.\s+Lint failed\.\s+Text changed\.$/,
  );
});

test("a hook that fails, hangs or prints broken JSON is a warning, and none spares a call its approval", async () => {
  // In turn: a failure, a time-out, broken output, an "allow", and an async hook. The last would
  // sleep for ten minutes, so the test can finish only if nobody waits for it.
  const hooks = [
    ...on("echo Oops >&2; exit 1", "*", { name: "lint" }),
    ...on("sleep 600", "*", { timeout: 0.05 }),
    ...on("echo '{broken'"),
    ...on(answer({ decision: "allow" })),
    ...on("sleep 600", "*", { async: true }),
  ];
  // The default mode asks before a write, and the hook's "allow" must not take that question away.
  const rig = await rigWith({ PreToolUse: hooks }, { settings: { approvalMode: "default" } });
  rig.server.reply(write("a.txt"), "Done.");
  await rig.session.prompt("Go");
  expect([rig.user.approvals.length, has(rig, "a.txt")]).toEqual([1, true]);
  // Sorted, because hooks that run side by side may finish in any order. The first and last texts
  // show that a hook with a name is called by it.
  expect(notices(rig).toSorted()).toEqual([
    "The PreToolUse hook failed: Command timed out after 0.05 seconds",
    expect.stringContaining("Its output is not valid JSON"),
    "The PreToolUse hook “lint” failed: It exited with code 1. Oops",
  ]);
});

test("a message can be blocked or given context, and the session's start gives its context once", async () => {
  // The prompt hook searches its input for "password" and exits with 2 if it is there; otherwise
  // it falls through to its answer.
  const rig = await rigWith({
    SessionStart: on(answer({ additionalContext: "On branch main." }), "startup"),
    UserPromptSubmit: on(
      `grep -q password && { echo 'No secrets.' >&2; exit 2; }; ${answer({ additionalContext: "Be kind." })}`,
    ),
    SessionEnd: on("cat > end.json"),
  });
  // A message that is refused goes back to the user.
  const blocked = "A hook blocked this message: No secrets.";
  await expect(rig.session.prompt("My password is 1")).rejects.toThrow(blocked);
  // The message was refused before the model was asked anything.
  expect(rig.server.requests).toEqual([]);
  rig.server.respond(() => "Fine.");
  await rig.session.prompt("One");
  await rig.session.prompt("Two");
  const sent = rig.server.requests[1]?.messages.flatMap(({ text }) => text.split("\n\n"));
  // The start's context comes with "One" although a blocked message went before: the refusal did
  // not use it up. "Two" gets only its own hook's context.
  expect(sent).toEqual(["One", "Be kind.", "On branch main.", "Fine.", "Two", "Be kind."]);
  // On a busy machine the end would not wait long enough for its hooks.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  // Registered at once, so the real timers come back even if an expectation below fails.
  onTestFinished(() => void vi.useRealTimers());
  // Disposing of the runtime is what sets off SessionEnd, here with the reason "quit".
  await rig.runtime.dispose();
  expect(JSON.parse(read(rig, "end.json"))).toMatchObject({ event: "SessionEnd", reason: "quit" });
});

test("during a run, what a hook adds to a message comes with that message", async () => {
  const rig = await rigWith({ UserPromptSubmit: on(answer({ additionalContext: "Be kind." })) });
  const hold = createHold();
  // The hold keeps the first reply open, so that both later prompts arrive while the run is under
  // way.
  rig.server.reply({ ...toolCall("ls"), hold }, "Steered.", "Followed.");
  const run = rig.session.prompt("Go");
  await hold.reached;
  // Sent before the steering message but due after it: "Now" joins the run first, and "Later"
  // waits for that reply. Each must bring its own "Be kind." along.
  await rig.session.prompt("Later", { streamingBehavior: "followUp" });
  await rig.session.prompt("Now", { streamingBehavior: "steer" });
  hold.release();
  await run;
  expect(conversationOf(rig).slice(-6)).toEqual([
    ...["user: Now", "custom: Be kind.", "assistant: Steered."],
    ...["user: Later", "custom: Be kind.", "assistant: Followed."],
  ]);
});

test("the context of the session's start outlives a run that is stopped while it waits for it", async () => {
  // The hook does not finish until the file "go" exists, so the test decides when the context is
  // ready.
  const command = `until test -e go; do sleep 0.02; done; ${answer({ additionalContext: "On branch main." })}`;
  const rig = await rigWith({ SessionStart: on(command) });
  rig.server.reply("Fine.");
  void rig.session.prompt("One");
  // The abort must hit a run that has begun, not one that is still to start.
  await expect.poll(() => rig.eventsOf("agent_start")).toHaveLength(1);
  await rig.session.abort();
  // Only now can the hook end, after the run that waited for it is gone. The single scripted reply
  // is still there for "Two", so the stopped run did not use it.
  writeFileSync(join(rig.cwd, "go"), "");
  await rig.session.prompt("Two");
  expect(conversationOf(rig).slice(-3)).toEqual(["user: Two", "custom: On branch main.", "assistant: Fine."]);
});

test("a Stop hook sends the agent back to work, but not for ever", async () => {
  // This hook objects each time, so only a limit outside it can end the run.
  const rig = await rigWith({ Stop: on("echo 'Tests fail.' >&2; exit 2") });
  rig.server.respond(() => "Done.");
  await rig.session.prompt("Go");
  // The hook and the agent take turns many times, each with a new shell, so the poll gets up to
  // 200 seconds.
  const nineHooks = { timeout: 200_000 };
  await expect.poll(() => notices(rig), nineHooks).toEqual([expect.stringContaining("it stops now")]);
  // The first request and eight that the hook brought about.
  expect(rig.server.requests).toHaveLength(9);
  expect(rig.server.requests[1]?.lastText).toContain("Tests fail.");
});

test("a Stop hook lets an agent wait for its subagent and for a time that it has named", async () => {
  // Notes each of its runs in "events", and sends the agent back only the first time: from then on
  // "allowed" exists.
  const rig = await rigWith({ Stop: on("echo stop >> events; test -e allowed || { touch allowed; exit 2; }") });
  const hold = createHold();
  // Answers the subagent, known by its prompt "task", and holds it back. For other requests
  // undefined leaves the word to the scripted replies.
  rig.server.respond(({ firstText }) => (firstText === "task" ? { text: "Found.", hold } : undefined));
  const wakeup = toolCall("loop_wakeup", { minutes: 30, reason: "The build" });
  rig.server.reply(toolCall("agent", { description: "Search", prompt: "task" }), "I wait.", "Done.", wakeup, "Later.");
  await rig.session.prompt("Go");
  await hold.reached;
  // The agent has nothing to do but wait for its subagent, so the Stop hook must not have run yet.
  expect(has(rig, "events")).toBe(false);
  hold.release();
  await expect.poll(() => rig.eventsOf("agent_settled")).toHaveLength(3);
  // One line for three settled runs: the hook ran after "Done." and stayed out of both waits.
  expect(read(rig, "events")).toBe("stop\n");
});

test("subagents, compactions and failed runs have their hooks", async () => {
  const note = on("cat >> events");
  // The PreCompact hook blocks the first compaction by hand and lets the second through. Keeping
  // only one recent token leaves even this short conversation something to sum up.
  const rig = await rigWith(
    {
      SubagentStart: on(answer({ additionalContext: "Stay in src." }), "Explore"),
      SubagentStop: note,
      PreCompact: on("test -e allowed || { touch allowed; exit 2; }", "manual"),
      PostCompact: note,
      StopFailure: note,
    },
    { settings: { compaction: { keepRecentTokens: 1 } } },
  );
  const task = { description: "Look", prompt: "Look around", subagent_type: "Explore", run_in_background: false };
  // The second reply goes to the subagent, which runs in the foreground and so asks before the
  // main agent goes on. The error is for the prompt "Again" and sets off StopFailure.
  rig.server.reply(toolCall("agent", task), "Seen.", "Done.", { error: { status: 400 } });
  await rig.session.prompt("Go");
  expect(rig.server.requests[1]?.firstText).toContain("Stay in src.");
  await rig.session.prompt("Again");

  rig.server.respond(() => "A summary.");
  await rig.session.compact().catch(() => {});
  // Two requests of the main agent, one of the subagent and the one that failed: the blocked
  // compaction asked for no summary.
  expect(rig.server.requests).toHaveLength(4);
  await rig.session.compact();
  // Hooks append their input to one file without a fixed order, so the event names are picked out
  // of the text and sorted.
  await expect
    .poll(() =>
      read(rig, "events")
        .match(/(?<="event":")\w+/g)
        ?.toSorted(),
    )
    .toEqual(["PostCompact", "StopFailure", "SubagentStop"]);
});

// In the second row the untrusted project loses its hooks, and its switch does not stop the user's
// either. In the last row the project's false outweighs the user's true.
test.each([
  { trusted: true, user: undefined, project: undefined, ran: ["project", "user"] },
  { trusted: false, user: undefined, project: true, ran: ["user"] },
  { trusted: true, user: true, project: undefined, ran: [] },
  { trusted: true, user: true, project: false, ran: ["project", "user"] },
])("trusted $trusted, disabled by the user $user and the project $project", async ({ trusted, user, project, ran }) => {
  // JSON.stringify leaves out a field that is undefined, so in those rows the project's file does
  // not mention the switch at all.
  const projectSettings = { hooks: { UserPromptSubmit: on("touch project") }, disableAllHooks: project };
  const rig = await rigWith(
    { UserPromptSubmit: on("touch user") },
    {
      trusted,
      settings: { disableAllHooks: user },
      files: { ".tolvan/settings.json": JSON.stringify(projectSettings) },
    },
  );
  rig.server.reply("Fine.");
  await rig.session.prompt("Go");
  expect(["project", "user"].filter((file) => has(rig, file))).toEqual(ran);
});

/** Answers by the path, and keeps what was posted. */
async function hookServer(answers: Record<string, (response: ServerResponse) => void>) {
  const posts: { url: string; body: unknown }[] = [];
  // The body is read before the answer goes out, so a post is on record by the time its hook has
  // finished.
  const server = createServer(async (request, response) => {
    const { url = "" } = request;
    posts.push({ url, body: await json(request) });
    // A path without an answer leaves the request open, which is how a test gets a hook that
    // hangs.
    answers[url]?.(response);
  });
  // Port 0 lets the system choose a free one, so tests that run side by side do not collide.
  await once(server.listen(0, "127.0.0.1"), "listening");
  // Close alone would wait for connections that are still open, such as those of unanswered
  // requests.
  onTestFinished(() => server.close().closeAllConnections());
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return { posts, origin, hook: (path: string, entry = {}) => ({ type: "http", url: origin + path, ...entry }) };
}

test("an http hook gets the event as its body and can deny; one marked once stays spent through a reload", async () => {
  // The 204 has no body. The empty list of notices below shows that this is no failure.
  const { posts, hook } = await hookServer({
    "/guard": (response) => response.end(JSON.stringify({ decision: "deny", reason: "Frozen." })),
    "/hello": (response) => response.writeHead(204).end(),
  });
  const rig = await rigWith({
    PreToolUse: [{ hooks: [hook("/guard")] }],
    UserPromptSubmit: [{ hooks: [hook("/hello", { once: true })] }],
  });
  rig.server.reply(write("a.txt"), "Done.", "Fine.");
  await rig.session.prompt("Go");
  await rig.session.reload();
  await rig.session.prompt("Again");
  expect([resultTexts(rig), has(rig, "a.txt"), notices(rig)]).toEqual([
    ["A hook blocked this call: Frozen."],
    false,
    [],
  ]);
  // toMatchObject compares the length of an array too, so a second "/hello" after the reload would
  // fail here.
  expect(posts).toMatchObject([
    { url: "/hello", body: { prompt: "Go" } },
    { url: "/guard", body: { event: "PreToolUse", toolName: "write", toolInput: { path: "a.txt" } } },
  ]);
});

test("an http hook that hangs, redirects or says too much is a warning; it goes through the user's proxy", async () => {
  // A 307 asks the client to repeat the post elsewhere, so a hook that followed it would show up
  // among the posts. "/long" sends 2 MiB and does not end its answer. The full address as a key is
  // how a request to a proxy names its target.
  const { posts, hook, origin } = await hookServer({
    "/moved": (response) => response.writeHead(307, { location: "/elsewhere" }).end(),
    "/long": (response) => response.write(" ".repeat(2 ** 21)),
    "http://hooks.invalid/far": (response) => response.end("{}"),
  });
  // Names under ".invalid" do not resolve, so this hook can get its answer only through the proxy.
  const far = { type: "http", url: "http://hooks.invalid/far" };
  const hooks = [hook("/moved"), hook("/long"), hook("/silent", { timeout: 0.05 }), far];
  // The same server plays the proxy.
  const rig = await rigWith({ UserPromptSubmit: [{ hooks }] }, { settings: { httpProxy: origin } });
  rig.server.reply("Fine.");
  await rig.session.prompt("Go");
  // Three warnings for four hooks: the far one got its "{}".
  expect(notices(rig).toSorted()).toEqual(
    ["It answered 307.", "It did not answer within 0.05 seconds.", "Its answer is too long."].map(
      (text) => `The UserPromptSubmit hook failed: ${text}`,
    ),
  );
  expect(posts.map(({ url }) => url)).not.toContain("/elsewhere");
});

test("a prompt hook has a model judge the call, which may deny it but not change it", async () => {
  const rig = await rigWith({ PreToolUse: [{ hooks: [{ type: "prompt", prompt: "No writing to secret files." }] }] });
  const changing = { decision: "allow", updatedInput: { path: "other.txt", content: "" } };
  // Replies go to the agent and the judging model by turns. This verdict stands in a code fence
  // and must be understood all the same.
  rig.server.reply(write("secret.txt"), '```json\n{"decision": "deny", "reason": "It is secret."}\n```');
  // The first verdict allows the call and tries to redirect it; the second is no JSON, and so no
  // decision.
  rig.server.reply(write("a.txt"), JSON.stringify(changing), write("b.txt"), "Looks fine to me.", "Done.");
  await rig.session.prompt("Go");
  expect(rig.server.requests[1]).toMatchObject({
    system: expect.stringContaining("No writing to secret files."),
    lastText: expect.stringContaining('"path":"secret.txt"'),
  });
  expect(resultTexts(rig)[0]).toBe("A hook blocked this call: It is secret.");
  // The allowed write kept its own path: the judge's updatedInput had no effect, and "other.txt"
  // was not made.
  expect(["secret.txt", "a.txt", "other.txt"].filter((file) => has(rig, file))).toEqual(["a.txt"]);
  expect(notices(rig)).toEqual(["The PreToolUse hook failed: The model gave no decision."]);
});
