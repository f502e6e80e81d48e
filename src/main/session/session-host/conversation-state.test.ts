/*
 * Runs whole sessions against a scripted model server and checks the state that hangs on a
 * conversation: the side task, the subagents' logs and the cache warming. Replies are queued or
 * chosen by a responder, and a hold stops one midway so that a test can act while the model is
 * still at work. Streams are followed into snapshots, which are then compared with what the
 * session, its file or the server's requests show. Several tests depend on the order of the
 * scripted replies, since nested agents draw from the same queue.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createHold, toolCall } from "@tolvan-ai/ai/testing";
import { describe, expect, test } from "vitest";
import { quitQuestion } from "../../../shared/app-shell";
import { applySideTaskEvent, applySubagentEvent, itemCount } from "../../../shared/session";
import { tempFolder } from "../../../testing/folders";
import { hostProject, itemsOf, textsOf, WORKSPACE } from "../../../testing/host-project";
import { followStream } from "../../../testing/stream-follower";

describe("the side task", () => {
  test("answers from a copy of the conversation with the fast model and reading tools, and leaves no trace", async () => {
    const { server, create } = await hostProject({ settings: { fastModel: "scripted-fast" } });
    const { session, window, say } = await create();
    await say("Hello", "Hi.");
    // Taken before the side task starts and compared at the end: neither the session file nor the
    // window's events may have grown.
    const [stored, events] = [readFileSync(session.agent.sessionFile ?? "", "utf8"), window.events.length];
    const side = session.conversation.sideTask();
    const pane = followStream(side.stream, applySideTaskEvent);
    const hold = createHold();
    server.reply({ text: "You greeted me.", hold });
    await side.send("What did I say?");
    // Once the hold is reached the answer is under way but unfinished, so the second question
    // surely meets a running side task.
    await hold.reached;
    await expect(side.send("Well?")).rejects.toThrow("The side task is still answering.");
    hold.release();

    const answered = await pane.until(({ running }) => !running);
    expect([answered.model, textsOf(answered, "text")]).toEqual(["scripted-fast", ["You greeted me."]]);
    // Request 0 was the "Hello" turn, so the side task's is request 1. Its first text is still
    // "Hello" because the copied conversation comes before the question.
    const request = await server.request(1);
    expect([request.model, request.firstText, request.toolNames.toSorted()]).toEqual([
      "scripted-fast",
      "Hello",
      ["find", "grep", "ls", "read"],
    ]);
    expect(request.system).toContain("You are answering a quick question on the side");
    expect([readFileSync(session.agent.sessionFile ?? "", "utf8"), window.events.length]).toEqual([stored, events]);
  });

  test("forgets a question when it is cleared, be it while starting or while answering", async () => {
    const { server, create } = await hostProject();
    const { session } = await create();
    const side = session.conversation.sideTask();
    const pane = followStream(side.stream, applySideTaskEvent);
    // Not awaited, so that the clearing falls into the start. That the question was never sent
    // shows below, where request 0 is "Asked".
    const starting = side.send("Never asked");
    session.conversation.clearSideTask();
    await starting;

    const hold = createHold();
    // The hold comes after a first part of the answer, so there is text to forget. It is never
    // released: the request can only end by being dropped.
    server.reply({ text: "Half an answer", hold, holdAfter: 1 });
    await side.send("Asked");
    await pane.until((snapshot) => itemsOf(snapshot, "text").length > 0);
    // Here the clearing comes from closing the pane's tab, not from a direct call as above.
    session.panel.openPane("side-task");
    session.panel.closeTab({ kind: "side-task" });
    const request = await server.request(0);
    expect([request.firstText, await request.ended]).toEqual(["Asked", "dropped"]);
    expect([itemCount(pane.snapshot.items), pane.snapshot.running]).toEqual([0, false]);
  });
});

describe("a subagent", () => {
  const agent = (prompt: string, background: boolean, id: string) =>
    toolCall("agent", { description: "Look around", prompt, run_in_background: background }, id);

  test("has a log of its own calls, live and after reopening, until its call leaves the branch", async () => {
    const { create, reopen } = await hostProject({ files: { "a.txt": "words" } });
    const { session, say } = await create();
    // The replies are used in the order in which the nested agents ask. A starts, reads the file
    // and starts B; B fails to read a missing file and ends with "Inner done."; then A ends, and
    // last the main agent. Each log id joins the call ids on the way down, so B's failed read is
    // "A/B/m".
    await say(
      "Go",
      agent("Outer", false, "A"),
      toolCall("read", { path: "a.txt" }, "r"),
      agent("Inner", false, "B"),
      toolCall("read", { path: "none" }, "m"),
      "Inner done.",
      "Outer done.",
      "Done.",
    );
    const reopened = (await reopen(session)).session;

    // The same expectations hold for the log gathered live and for the one rebuilt from the stored
    // session.
    for (const { subagents } of [session, reopened]) {
      const log = (id: string) => followStream(subagents.stream(id), applySubagentEvent).snapshot;
      expect(log("A")).toMatchObject({
        task: "Outer",
        calls: [{ id: "A/r", status: "done", step: { path: "a.txt" } }, { id: "A/B" }],
      });
      expect(log("A").answer).toContain("Outer done.");
      expect(log("A/B")).toMatchObject({ task: "Inner", calls: [{ id: "A/B/m", status: "failed" }] });
    }
    // A ran in the foreground and so has no task id to stop.
    await expect(reopened.conversation.stopAgent("A")).rejects.toThrow("Only a subagent that runs in the background");
    // The first fork point is the message "Go". Moving there takes A's call off the branch, and
    // B's log goes with it.
    await reopened.navigateTree(reopened.agent.getForkPoints()[0]?.entryId ?? "", null);
    expect([reopened.subagents.stream("A"), reopened.subagents.stream("A/B")]).toEqual([undefined, undefined]);
  });

  test("in the background keeps its calls over a move in the tree that leaves it at work", async () => {
    const { server, create } = await hostProject({ files: { "a.txt": "words" } });
    const { session, say } = await create();
    const hold = createHold();
    // Returning undefined leaves the main conversation to the queued replies. The subagent's first
    // request holds only its prompt, so it gets the tool call; the next one gets the held text.
    server.respond(({ firstText, messages }) => {
      if (firstText !== "Search") return undefined;
      return messages.length === 1 ? toolCall("read", { path: "a.txt" }, "r") : { text: "Never", hold };
    });
    await say("Go", agent("Search", true, "A"), "Started.");
    await hold.reached;
    await say("More", "Yes.");
    // The second fork point is "More", so the branch still holds "Go" and the call that started A.
    await session.navigateTree(session.agent.getForkPoints()[1]?.entryId ?? "", null);

    const { snapshot } = followStream(session.subagents.stream("A"), applySubagentEvent);
    expect(snapshot.calls).toMatchObject([{ id: "A/r", status: "done" }]);
  });

  test("in the background holds a quit, can be stopped, and reads as cancelled when a crash lost its end", async () => {
    const { host, server, create } = await hostProject();
    const { session, window, say } = await create();
    const hold = createHold();
    // Only the main conversation gets queued replies; the subagent waits on the hold and stays at
    // work.
    server.respond(({ firstText }) => (firstText === "Go" ? undefined : { text: "Never", hold }));
    await say("Go", agent("Search", true, "A"), "Started.");
    await hold.reached;
    expect(itemsOf(window.snapshot, "agent")).toMatchObject([{ status: "background" }]);
    expect(quitQuestion(host.activity())?.running).toEqual(["Go"]);
    const crashed = join(tempFolder(), "crashed.jsonl");
    // Copied while the subagent works, so the copy has its start but no end, as after a crash.
    writeFileSync(crashed, readFileSync(session.agent.sessionFile ?? ""));

    // Queued before the stop, so that a reply is ready if the subagent's end sets the main agent
    // going.
    server.reply("It was stopped.");
    await session.conversation.stopAgent("A");
    await window.until((snapshot) => itemsOf(snapshot, "agent")[0]?.status === "cancelled");
    await expect(session.conversation.stopAgent("A")).rejects.toThrow("The subagent is no longer running.");
    // Polled, because the session may still be busy for a moment after the subagent shows as
    // cancelled.
    await expect.poll(() => quitQuestion(host.activity())).toBeNull();

    await host.close(session.id);
    const afterCrash = host.session(await host.open(crashed, WORKSPACE));
    expect(itemsOf(afterCrash.snapshot, "agent")).toMatchObject([{ status: "cancelled" }]);
  });
});

test("shows a window at once what a change of the cache warming does", async () => {
  const { host, create } = await hostProject();
  const { window, say } = await create();
  await say("Hello", "Hi.");
  // No further message is sent: the new mode must reach the window without a run. The state stays
  // inactive because the scripted model's cache cannot be kept warm.
  host.setCacheWarming("idle");
  const { usage } = await window.until((snapshot) => snapshot.usage?.cacheWarming.mode === "idle");
  expect(usage?.cacheWarming.state).toEqual({ kind: "inactive", reason: "This model's cache cannot be kept warm." });
});
