import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { toolCall } from "@tolvan-ai/ai/testing";
import { expect, test } from "vitest";
import type { Rig, RigOptions } from "../../testing";
import { resultTexts, testRig } from "../../testing/in-tests";

const on = (command: string, matcher?: string, entry = {}) => [
  { matcher, hooks: [{ type: "command", command, ...entry }] },
];
const answer = (output: object) => `echo '${JSON.stringify(output)}'`;
const write = (path: string) => toolCall("write", { path, content: "x" });
const has = (rig: Rig, path: string) => existsSync(join(rig.cwd, path));
const read = (rig: Rig, path: string) => (has(rig, path) ? readFileSync(join(rig.cwd, path), "utf8") : "");
const notices = (rig: Rig) => rig.user.notices.map(({ message }) => message);

function rigWith(hooks: object, options: RigOptions = {}): Promise<Rig> {
  return testRig({ ...options, settings: { approvalMode: "yolo", hooks, ...options.settings } });
}

test("exit 2 blocks the matching call with the error output; the hook reads the call from its input", async () => {
  const rig = await rigWith({
    PreToolUse: on("cat /dev/stdin > seen.json; echo 'Not there.' > /dev/stderr; exit 2", "write|edit"),
  });
  rig.server.reply(write("$(touch injected)"), toolCall("bash", { command: "echo ran" }), "Done.");
  await rig.session.prompt("Go");
  expect(resultTexts(rig)).toEqual(["A hook blocked this call: Not there.", expect.stringContaining("ran")]);
  expect(JSON.parse(read(rig, "seen.json"))).toMatchObject({
    event: "PreToolUse",
    sessionId: rig.session.sessionId,
    toolName: "write",
    toolInput: { path: "$(touch injected)" },
  });
  expect([has(rig, "injected"), has(rig, "$(touch injected)")]).toEqual([false, false]);
});

test("hooks in a row change the input and ask even with full access; what they add reaches the model", async () => {
  const row = [
    answer({ updatedInput: { path: "b.txt", content: "y" }, additionalContext: "Moved." }),
    `grep -q b.txt && ${answer({ decision: "ask", reason: "Sure?" })}`,
  ];
  const rig = await rigWith({
    PreToolUse: [{ sequential: true, hooks: row.map((command) => ({ type: "command", command })) }],
    PostToolUse: on("echo 'Lint failed.' >&2; exit 2"),
    PostToolUseFailure: on("touch failed"),
    FileChanged: on(answer({ additionalContext: "Text changed." }), ".*\\.txt"),
  });
  rig.server.reply(write("a.txt"), "Done.");
  await rig.session.prompt("Go");
  expect(rig.user.approvals).toMatchObject([{ subject: { path: "b.txt" }, cause: { kind: "hook", reason: "Sure?" } }]);
  expect([has(rig, "a.txt"), read(rig, "b.txt"), has(rig, "failed")]).toEqual([false, "y", false]);
  expect(rig.server.requests[1]?.lastText).toMatch(/Moved\.\s+Lint failed\.\s+Text changed\.$/);
});

test("a hook that fails, hangs or prints broken JSON is a warning, and none spares a call its approval", async () => {
  const hooks = [
    ...on("echo Oops >&2; exit 1", "*", { name: "lint" }),
    ...on("sleep 600", "*", { timeout: 0.05 }),
    ...on("echo '{broken'"),
    ...on(answer({ decision: "allow" })),
    ...on("sleep 600", "*", { async: true }),
  ];
  const rig = await rigWith({ PreToolUse: hooks }, { settings: { approvalMode: "default" } });
  rig.server.reply(write("a.txt"), "Done.");
  await rig.session.prompt("Go");
  expect([rig.user.approvals.length, has(rig, "a.txt")]).toEqual([1, true]);
  expect(notices(rig).toSorted()).toEqual([
    'The PreToolUse hook "lint" failed: It exited with code 1. Oops',
    "The PreToolUse hook failed: Command timed out after 0.05 seconds",
    expect.stringContaining("Its output is not valid JSON"),
  ]);
});

test("a message can be blocked or given context, and the session's start gives its context once", async () => {
  const rig = await rigWith({
    SessionStart: on(answer({ additionalContext: "On branch main." }), "startup"),
    UserPromptSubmit: on(
      `grep -q password && { echo 'No secrets.' >&2; exit 2; }; ${answer({ additionalContext: "Be kind." })}`,
    ),
    SessionEnd: on("cat > end.json"),
  });
  await rig.session.prompt("My password is 1");
  expect([rig.server.requests, notices(rig)]).toEqual([[], ["A hook blocked this message: No secrets."]]);
  rig.server.respond(() => "Fine.");
  await rig.session.prompt("One");
  await rig.session.prompt("Two");
  expect(rig.server.requests[1]?.messages.map(({ text }) => text)).toEqual([
    "One",
    "Be kind.",
    "On branch main.",
    "Fine.",
    "Two",
    "Be kind.",
  ]);
  await rig.runtime.dispose();
  expect(JSON.parse(read(rig, "end.json"))).toMatchObject({ event: "SessionEnd", reason: "quit" });
});

test("a Stop hook sends the agent back to work, but not for ever", async () => {
  const rig = await rigWith({ Stop: on("echo 'Tests fail.' >&2; exit 2") });
  rig.server.respond(() => "Done.");
  await rig.session.prompt("Go");
  await expect.poll(() => notices(rig)).toEqual([expect.stringContaining("it stops now")]);
  expect(rig.server.requests).toHaveLength(9);
  expect(rig.server.requests[1]?.lastText).toContain("Tests fail.");
});

test("subagents, compactions and failed runs have their hooks", async () => {
  const note = on("cat >> events");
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
  rig.server.reply(toolCall("agent", task), "Seen.", "Done.", { error: { status: 400 } });
  await rig.session.prompt("Go");
  expect(rig.server.requests[1]?.firstText).toContain("Stay in src.");
  await rig.session.prompt("Again");

  rig.server.respond(() => "A summary.");
  await rig.session.compact().catch(() => {});
  expect(rig.server.requests).toHaveLength(4);
  await rig.session.compact();
  await expect
    .poll(() =>
      read(rig, "events")
        .match(/(?<="event":")\w+/g)
        ?.toSorted(),
    )
    .toEqual(["PostCompact", "StopFailure", "SubagentStop"]);
});

test.each([
  { trusted: true, user: undefined, project: undefined, ran: ["project", "user"] },
  { trusted: false, user: undefined, project: true, ran: ["user"] },
  { trusted: true, user: true, project: undefined, ran: [] },
  { trusted: true, user: true, project: false, ran: ["project", "user"] },
])("trusted $trusted, disabled by the user $user and the project $project", async ({ trusted, user, project, ran }) => {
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
