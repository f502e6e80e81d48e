// Everything a session is for, once, in one conversation.
import { execFile } from "node:child_process";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";
import { createHold, toolCall } from "@tolvan-ai/ai/testing";
import { expect, test } from "vitest";
import { conversationOf, resultTexts, sessionFileOf, testRig } from "../testing/in-tests";

const near = (path: string) => fileURLToPath(new URL(path, import.meta.url));

/**
 * Reopens the session in a Node process of its own, so nothing held in this one's memory can help.
 * A program that exits with an error makes this reject.
 */
async function inSecondProgram(...args: string[]): Promise<string> {
  const alias = { "@tolvan-ai/ai": near("../../../ai/src/index.ts") };
  // The values go in through JSON.stringify, which makes them valid literals even with quotes or
  // backslashes in a path. Jiti loads the TypeScript, with the package's name pointed at its
  // source.
  const program = `
    import { createJiti } from "jiti";
    const jiti = createJiti(${JSON.stringify(import.meta.url)}, ${JSON.stringify({ alias })});
    await (await jiti.import("../testing/second-program.ts")).reopenAndSend(...${JSON.stringify(args)});`;
  const { stdout } = await promisify(execFile)(process.execPath, ["--input-type=module", "-e", program], {
    cwd: near(".."),
  });
  return stdout;
}

// The whole conversation runs once for each API, with the same expectations.
test.for(["openai-completions", "anthropic-messages"] as const)("a working day over %s", async (api) => {
  const rig = await testRig({ api, files: { "sum.js": "a - b\n" }, settings: { fastModel: "scripted-fast" } });
  const { server, user } = rig;
  const sum = () => readFileSync(join(rig.cwd, "sum.js"), "utf8");

  // It streams, asks before an edit and a command, is steered and gets a follow-up.
  const midReply = createHold();
  // Used again for the goal further down, which works because the undo in between puts the minus
  // sign back.
  const edit = toolCall("edit", { path: "sum.js", edits: [{ oldText: "-", newText: "+" }] });
  server.reply(
    { ...edit, text: ["Mending ", "it."], hold: midReply, holdAfter: 1 },
    toolCall("bash", { command: "cat sum.js" }),
    "Mended.",
    "You are welcome.",
  );
  const run = rig.session.prompt("Mend sum.js");
  // Waits until the first piece of text has arrived and the reply stands still, so that the next
  // two prompts fall into a run.
  await expect.poll(() => rig.eventsOf("message_update").at(-1)?.assistantMessageEvent.delta).toBe("Mending ");
  await rig.session.prompt("Check it too", { streamingBehavior: "steer" });
  await rig.session.prompt("Thanks", { streamingBehavior: "followUp" });
  midReply.release();
  await run;
  expect(user.approvals).toMatchObject([{ subject: { kind: "edit" } }, { subject: { kind: "command" } }]);
  // Skips the opening prompt, the edit and its result. The steering message gets in before the
  // next reply, while the follow-up waits until the model has finished with "Mended."
  expect(conversationOf(rig).slice(3)).toEqual([
    ...["user: Check it too", "assistant: <bash>", expect.stringContaining("a + b"), "assistant: Mended."],
    ...["user: Thanks", "assistant: You are welcome."],
  ]);

  // It is stopped, and compacts.
  const endless = createHold();
  // The second reply is for the compaction, which asks the model for a summary.
  server.reply({ text: "never", hold: endless }, "sum.js was mended.");
  void rig.session.prompt("Write a novel");
  await endless.reached;
  await rig.session.abort();
  expect(conversationOf(rig).at(-1)).toBe("assistant: [aborted]");
  await rig.session.compact();

  // A fork can undo a turn of the session that it came from.
  const sourceFile = sessionFileOf(rig);
  await rig.runtime.fork(rig.session.sessionManager.getLeafId() ?? "", { position: "at" });
  expect(sessionFileOf(rig)).not.toBe(sourceFile);
  expect(sum()).toBe("a + b\n");
  // The edit was made before the fork, so the changes of a turn must be known to the fork as well,
  // though it has a file of its own.
  expect(await rig.session.undoTurn(rig.session.getTurnFileChanges()[0]?.turnId ?? "")).toEqual({ kind: "undone" });
  expect(sum()).toBe("a - b\n");

  // It hands a task to a subagent.
  const task = {
    description: "Find the fault",
    prompt: "What is wrong?",
    subagent_type: "Explore",
    run_in_background: false,
  };
  // The session and its subagent draw on the same queue: the session makes the agent call, the
  // subagent reads and answers, and the session closes with the last reply.
  server.reply(toolCall("agent", task), toolCall("read", { path: "sum.js" }), "It subtracts.", "The fault is back.");
  await rig.session.prompt("Look again");
  expect(resultTexts(rig).at(-1)).toBe("It subtracts.");
  expect(
    server.requests
      .at(-1)
      ?.messages.map(({ text }) => text)
      .join(),
  ).toContain("undid your changes");

  // It works on a goal until the checker agrees.
  const claim = toolCall("update_goal", { status: "complete", evidence: "It adds." });
  // The checker runs on the fast model and is answered from the real file. Undefined leaves the
  // other requests to the queued replies.
  server.respond(({ model }) =>
    model === "scripted-fast" ? JSON.stringify({ met: sum() === "a + b\n", reason: "See the file." }) : undefined,
  );
  // The first claim comes while the file still says "a - b", so the checker turns it down and the
  // work goes on. The edit makes the second claim true.
  server.reply(claim, "Done, I think.", edit, claim, "Done now.");
  await rig.session.prompt("/goal sum.js adds");
  // The goal outlives the awaited prompt, so its status line is polled until it is gone.
  await expect.poll(() => user.status("goal")).toBeUndefined();
  expect(sum()).toBe("a + b\n");

  // A second program reopens the file and goes on.
  const file = sessionFileOf(rig);
  // Closes the session before the other process writes to the same file.
  await rig.runtime.dispose();
  server.reply("We mended the sum.");
  expect(await inSecondProgram(file, rig.agentDir, "Where were we?")).toBe("We mended the sum.");
  // The summary from the compaction opens the request, so it has come through the fork and the
  // reopening.
  expect(server.requests.at(-1)?.firstText).toContain("sum.js was mended.");
  await rig.open(file);
  expect(conversationOf(rig).slice(-3)).toEqual([
    "assistant: Done now.",
    "user: Where were we?",
    "assistant: We mended the sum.",
  ]);
  expect(rig.extensionErrors).toEqual([]);
});
