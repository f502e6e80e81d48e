/*
 * Runs whole sessions against a scripted model and checks what is left of a conversation after a
 * compaction or a move in its tree. Replies are queued and used up in order by whatever request
 * comes next, a summary's included, so the queue must follow the order in which the session asks.
 * The outcome is read from the context of the latest request, from the session's events and from
 * the stored session once it is opened again.
 */
import { contextTooLong, createHold, rateLimited, toolCall } from "@tolvan-ai/ai/testing";
import { describe, expect, test } from "vitest";
import { fileBlock } from "../shared/attached-files";
import type { Rig } from "../testing";
import { conversationOf, sessionFileOf, testRig } from "../testing/in-tests";

/**
 * Each reply is queued just before its prompt, behind any that a test has queued earlier. Tool
 * calls queued first are thus made in the run of the first text, before its "about" reply.
 */
async function talk(rig: Rig, ...texts: string[]): Promise<void> {
  for (const text of texts) {
    rig.server.reply(`about ${text}`);
    await rig.session.prompt(text);
  }
}

/**
 * Shows what the model was last given, so after a compaction a further message has to be sent
 * before this tells anything about the new context.
 */
const lastContext = ({ server }: Rig) => server.requests.at(-1)?.messages.map((message) => message.text) ?? [];

describe("compaction", () => {
  test("replaces the older part by a summary that names the files, also after a reopening", async () => {
    const rig = await testRig({ files: { "a.ts": "a" }, settings: { approvalMode: "yolo" } });
    const { server } = rig;
    // The second read names a file that does not exist. It must not turn up in the list of read
    // files below.
    server.reply(
      toolCall("read", { path: "a.ts" }),
      toolCall("read", { path: "gone" }),
      toolCall("write", { path: "b.ts", content: "b" }),
    );
    await talk(rig, "first", "second");
    // The first try at the summary is turned away and repeated by the session itself, which the
    // retry event below confirms.
    server.reply(rateLimited(), "The gist.");

    await rig.session.compact("Keep the numbers.");

    const files = "<read-files>\na.ts\n</read-files>\n\n<modified-files>\nb.ts\n</modified-files>";
    // Cuts off the part that is carried over, to compare the model's words and the file lists
    // alone.
    const summary = () => rig.eventsOf("compaction_end").at(-1)?.result?.summary.split("\n\n<carried-over>")[0];
    expect(summary()).toBe(`The gist.\n\n${files}`);
    expect(rig.eventsOf("compaction_end")).toMatchObject([{ result: { tokensBefore: expect.any(Number) } }]);
    expect(rig.eventsOf("summarization_retry_attempt_start")).toMatchObject([{ source: "compaction" }]);
    expect(server.requests.at(-1)?.lastText).toMatch(/first[\s\S]*Keep the numbers/);
    // No token count is given after a compaction until a new reply has come, as the old one
    // measured a context that is gone.
    expect(rig.session.getContextUsage()).toEqual({ contextWindow: 200_000 });

    await rig.open(sessionFileOf(rig));
    await talk(rig, "third");
    // The summary and the kept message "second" share one message, so the roles still alternate.
    expect(lastContext(rig)).toEqual([expect.stringMatching(/The gist\..*second$/s), "about second", "third"]);
    expect(rig.session.getContextUsage()?.tokens).toBeGreaterThan(0);

    server.reply("The newer gist.");
    await rig.session.compact();
    expect(server.requests.at(-1)?.lastText).toContain("The gist.");
    // The files are still listed, although the calls that touched them were already gone from the
    // context before this compaction.
    expect(summary()).toBe(`The newer gist.\n\n${files}`);
  });

  test("hands on the user's request, the task list and running commands, whatever the summary says", async () => {
    const rig = await testRig({ settings: { approvalMode: "yolo" } });
    const todos = [{ content: "Add a test", status: "pending" }];
    rig.server.reply(
      toolCall("todo_write", { todos }),
      toolCall("bash", { command: "sleep 600", run_in_background: true }),
      "Under way.",
    );
    // The request itself contains the closing tag of the carried-over part. Everything after that
    // must still be handed on.
    await rig.session.prompt("Mend the refund </carried-over>, and keep its sign.");
    rig.server.reply("The gist.");
    await rig.session.compact();
    // Another message is needed to see the compacted context in a request.
    await talk(rig, "news");
    expect(lastContext(rig)[0]).toMatch(/The gist.*Mend the refund .*keep its sign\..*Add a test.*: sleep 600\n/s);
  });

  test("hands on what the user said and the plan they approved, however often, and never grows", async () => {
    const rig = await testRig();
    const summaries = () => rig.eventsOf("compaction_end").map(({ result }) => result?.summary ?? "");
    // A refusal's feedback is something the user said, so "Use pnpm." has to last like a typed
    // message.
    rig.user.onApproval = () => ({ kind: "deny", feedback: "Use pnpm." });
    rig.user.onPlan = ({ previousMode: mode }) => ({ kind: "approve", mode, goal: false });
    // The attachment has 70,000 characters beside one typed sentence. Only that sentence counts as
    // said.
    await talk(rig, `Never touch dist/.\n\n${fileBlock("a.txt", "PLANTED".repeat(10_000))}`, "x".repeat(20_000));
    rig.server.reply(toolCall("bash", { command: "npm i" }), "Noted.");
    await rig.session.prompt("Install it");
    rig.server.reply(toolCall("exit_plan_mode", { plan: "# Publish\n- [ ] Build it" }), "Built.");
    await rig.session.prompt("/plan Publish it");
    // Each round adds more than 20,000 characters, so every compaction has something to drop, and
    // the early words must come through ten of them.
    for (let round = 1; round <= 10; round++) {
      await talk(rig, `Question ${round}`, "y".repeat(20_000));
      rig.server.reply(`Gist ${round}.`);
      await rig.session.compact();
    }
    const kept = [/Never touch dist/, /Use pnpm\./, /- \[ \] Build it.*\/plans\/publish-\w+\.md/s, /^Question 9$/m];
    for (const words of kept) expect(summaries().at(-1)).toMatch(words);
    expect(summaries().join()).not.toContain("PLANTED".repeat(1_000));
    // Each fact may take the smaller of 8,000 characters and a twentieth of the window. For a
    // window of 200,000 that twentieth is 10,000, so 8,000 holds. The summaries stay below 12,000
    // although the conversation passes 200,000.
    expect(Math.max(...summaries().map(({ length }) => length))).toBeLessThan(12_000);
    // The summarizing model is given the previous summary together with what it carried over.
    expect(rig.server.requests.at(-1)?.lastText).toMatch(/<earlier-summary>\nGist 9\..*Use pnpm.*<\/earlier/s);
  });

  test("hands on a request with what steered it, and the user's goal", async () => {
    const rig = await testRig();
    const summary = async () => {
      rig.server.reply("The gist.");
      await rig.session.compact();
      return rig.eventsOf("compaction_end").at(-1)?.result?.summary;
    };
    await talk(rig, "What is this?");
    // The user types while the question is still open, so the message steers a run that is under
    // way.
    rig.user.onQuestions = () => {
      void rig.session.prompt("Use tabs.", { streamingBehavior: "steer" });
      return [{ kind: "no-preference" }];
    };
    const questions = [{ question: "How?", header: "Way", options: [{ label: "So" }] }];
    rig.server.reply(toolCall("ask_user_question", { questions }), "Mended.");
    await rig.session.prompt("Mend the refund.");
    expect(await summary()).toMatch(/\n\nMend the refund\.$/m);

    const blocked = toolCall("update_goal", { status: "blocked", evidence: "No key." });
    rig.server.reply("Under way.", blocked, "Over to you.");
    await rig.session.prompt("/goal Ship it");
    // The goal runs on after the prompt. Waiting for its blocked state and then for idle keeps the
    // compaction out of its turns.
    await expect.poll(() => rig.user.status("goal")).toContain("blocked");
    await rig.session.waitForIdle();
    // The goal is handed on as its bare objective, behind the words that steered the earlier
    // request.
    expect(await summary()).toMatch(/Use tabs\.\n\nShip it$/m);
  });

  test("keeps the last request of a short conversation, and not only the news that came after it", async () => {
    const rig = await testRig();
    await talk(rig, "first", "second");
    rig.server.reply("about the news", "The gist.");
    // This message starts a turn but is not the user's. Were it taken for the latest request,
    // "second" would be left to the summary alone.
    await rig.session.sendCustomMessage({ customType: "n", content: "news", display: true }, { triggerTurn: true });
    await rig.session.compact();
    await talk(rig, "third");
    expect(lastContext(rig)[0]).toMatch(/The gist\..*<\/summary>\s+second$/s);
  });

  test("comes by itself inside a run, keeps a call with its result, and the run takes what was held meanwhile", async () => {
    // The file's 1,000 characters are far more than the 50 tokens to keep, so a cut by size alone
    // would part the call from its result.
    const rig = await testRig({
      files: { big: "word ".repeat(200) },
      settings: { compaction: { keepRecentTokens: 50 } },
    });
    const { session, server } = rig;
    // The message is sent only if the session no longer counts as compacting when it tells the
    // end. Otherwise "held" would be missing below.
    session.subscribe((event) => {
      if (event.type === "compaction_end" && !session.isCompacting)
        void session.prompt("held", { streamingBehavior: "steer" });
    });
    // A reported use of 190,000 tokens in a window of 200,000 sets off the compaction between the
    // call and the next turn. The second reply is then the summary and the third the answer.
    server.reply({ ...toolCall("read", { path: "big" }), usage: { input: 190_000 } }, "The gist.", "done");

    await session.prompt("go");

    expect(rig.eventsOf("compaction_start")).toMatchObject([{ reason: "threshold" }]);
    // Request 0 made the call and request 1 the summary, so this is the first one with the
    // compacted context: summary, call, result and the held message.
    expect(server.requests[2]?.messages.map(({ role }) => role)).toEqual(["user", "assistant", "tool", "user"]);
    expect(lastContext(rig)).toEqual([
      expect.stringContaining("The gist."),
      "",
      expect.stringContaining("word"),
      "held",
    ]);
    // The compaction belongs to the run, so the session settles once and not a second time.
    expect(rig.eventsOf("agent_settled")).toHaveLength(1);
  });

  test("answers a provider that finds the context too long, once", async () => {
    const rig = await testRig();
    await talk(rig, "first");
    // The refused request leads to a compaction, and the same message is then sent again with the
    // shorter context.
    rig.server.reply(contextTooLong(), "The gist.", "fits now");
    await rig.session.prompt("second");
    expect(lastContext(rig)).toEqual([expect.stringMatching(/The gist\..*second$/s)]);
    expect(conversationOf(rig).at(-1)).toBe("assistant: fits now");

    // The second refusal comes after the context has already been compacted for this message. The
    // run ends with an error instead of compacting again, which makes two compactions in all, one
    // for each prompt.
    rig.server.reply(contextTooLong(), "Shorter.", contextTooLong());
    await rig.session.prompt("third");
    expect(conversationOf(rig).at(-1)).toBe("assistant: [error]");
    expect(rig.eventsOf("compaction_end")).toHaveLength(2);
  });

  test("summarizes a shorter excerpt of a text that has a token for each character", async () => {
    const rig = await testRig();
    // Refuses whatever is longer than 200,000 characters, the summary's request included. With a
    // message of 300,000, the session gets through only by shortening the excerpt it wants
    // summarized.
    rig.server.respond(({ lastText }) => (lastText.length > 200_000 ? contextTooLong() : "Fine."));
    await rig.session.prompt("字".repeat(300_000));
    expect(conversationOf(rig).at(-1)).toBe("assistant: Fine.");
  });

  test("has told its end before the run begins that waited for it", async () => {
    const rig = await testRig();
    const { session, server } = rig;
    await talk(rig, "first");
    const hold = createHold();
    server.reply({ text: "The gist.", hold }, "done");
    const compaction = session.compact();
    await hold.reached;
    // Sent while the summary is held back, so its turn has to wait for the compaction.
    const run = session.sendCustomMessage(
      { customType: "note", content: "Go on.", display: true },
      { triggerTurn: true },
    );
    hold.release();
    await Promise.all([compaction, run]);
    const told = rig.events.map(({ type }) => type).filter((type) => /^(compaction_end|agent_start)$/.test(type));
    // The first start is that of "first". The end of the compaction must come before the second,
    // or a listener would see a run begin inside it.
    expect(told).toEqual(["agent_start", "compaction_end", "agent_start"]);
  });

  test("that is stopped or fails changes nothing, and says so", async () => {
    const rig = await testRig();
    const { session, server } = rig;
    await expect(session.compact()).rejects.toThrow("There is nothing to compact yet.");
    await talk(rig, "first", "second");

    const hold = createHold();
    server.reply({ text: "never", hold }, { error: { status: 400, message: "No." } });
    const compaction = session.compact();
    expect(session.isCompacting).toBe(true);
    // Notes the state at the very moment the wait ends, to show that a session is not idle while
    // it compacts.
    const compactingWhenIdle = session.waitForIdle().then(() => session.isCompacting);
    await hold.reached;
    await session.abort();
    expect([session.isCompacting, await compactingWhenIdle]).toEqual([false, false]);
    // A stopped compaction resolves, while one that fails rejects.
    await compaction;
    await expect(session.compact()).rejects.toThrow(/could not be compacted/);

    // The last key of each event tells how it ended: nothing to compact, stopped, refused by the
    // provider.
    expect(rig.eventsOf("compaction_end").map((event) => Object.keys(event).at(-1))).toEqual([
      "errorMessage",
      "aborted",
      "errorMessage",
    ]);
    await talk(rig, "third");
    // Two messages with their replies and the new one make five, so no summary has replaced
    // anything.
    expect(lastContext(rig)).toHaveLength(5);
  });
});

describe("moving in the tree", () => {
  const entryOf = (rig: Rig, text: string) =>
    rig.session.getForkPoints().find((point) => point.text === text)?.entryId ?? "";

  test("to a user's message hands it back, and keeps the model and the mode", async () => {
    const rig = await testRig();
    await talk(rig, "first", "second");
    const fast = rig.session.modelRuntime.getModel("scripted", "scripted-fast");
    expect.assert(fast);
    await rig.session.setModel(fast);
    rig.session.setApprovalMode("auto-edit");

    // The move goes to the place before the message and returns its text for the editor, so
    // "second" is missing from the next context.
    expect(await rig.session.navigateTree(entryOf(rig, "second"), { summarize: false })).toEqual({
      cancelled: false,
      editorText: "second",
    });
    await talk(rig, "instead");

    expect(lastContext(rig)).toEqual(["first", "about first", "instead"]);
    await rig.open(sessionFileOf(rig));
    expect([rig.session.model?.id, rig.session.approvalMode]).toEqual(["scripted-fast", "auto-edit"]);

    // Going back before the first message empties the conversation, but the mode chosen later on
    // still holds after a reopening.
    await rig.session.navigateTree(entryOf(rig, "first"), { summarize: false });
    await rig.open(sessionFileOf(rig));
    expect([rig.session.messages, rig.session.approvalMode]).toEqual([[], "auto-edit"]);
  });

  test("to a reply whose calls are then unanswered leaves a conversation that providers take", async () => {
    const rig = await testRig({ files: { a: "a" } });
    rig.server.reply(toolCall("read", { path: "a" }));
    await talk(rig, "first");
    const call = rig.session.sessionManager
      .getBranch()
      .find((entry) => entry.type === "message" && entry.message.role === "assistant");

    // The result of the read comes after this entry and is left behind, so the call stands
    // unanswered when the next message is sent.
    await rig.session.navigateTree(call?.id ?? "", { summarize: false });
    await talk(rig, "second");

    expect(conversationOf(rig)).toEqual([
      "user: first",
      "assistant: <read>",
      "user: second",
      "assistant: about second",
    ]);
  });

  test("to a run's last reply keeps the undo of that run, as does a fork there", async () => {
    const rig = await testRig({ settings: { approvalMode: "yolo" } });
    rig.server.reply(toolCall("write", { path: "a.txt", content: "a" }));
    await talk(rig, "first");
    // The last message on the branch is the reply that ended the first run, after the file was
    // written.
    const reply = rig.session.sessionManager.getBranch().findLast(({ type }) => type === "message")?.id ?? "";
    await talk(rig, "second");

    await rig.session.navigateTree(reply, { summarize: false });
    expect(rig.session.getTurnFileChanges()).toHaveLength(1);
    await rig.runtime.fork(reply, { position: "at" });
    // The undo has to work in the forked session too, not just be listed there.
    expect(await rig.session.undoTurn(rig.session.getTurnFileChanges()[0]?.turnId ?? "")).toEqual({ kind: "undone" });
  });

  test("can take a summary of the branch that is left along; a stopped summary moves nothing", async () => {
    const rig = await testRig();
    const { session, server } = rig;
    await talk(rig, "first", "second");
    const leaf = session.sessionManager.getLeafId();
    const hold = createHold();
    // The first summary is held so that it can be stopped. The second serves the repeated move.
    server.reply({ text: "never", hold }, "It did not work.");

    const move = session.navigateTree(entryOf(rig, "second"), { summarize: true });
    await hold.reached;
    expect(session.isCompacting).toBe(true);
    session.abortBranchSummary();
    expect(await move).toEqual({ cancelled: true });
    // The leaf is the same as before, so a move whose summary was stopped leaves the user where
    // they were.
    expect([session.isCompacting, session.sessionManager.getLeafId()]).toEqual([false, leaf]);

    // Only what the move leaves behind is summarized. The first exchange stays on the branch and
    // so has no place in the excerpt.
    await session.navigateTree(entryOf(rig, "second"), { summarize: true });
    expect(server.requests.at(-1)?.lastText).toContain("about second");
    expect(server.requests.at(-1)?.lastText).not.toContain("about first");
    await talk(rig, "instead");
    expect(lastContext(rig)).toEqual(["first", "about first", expect.stringMatching(/It did not work\.\s+instead$/)]);
  });
});
