import { toolCall } from "@tolvan-ai/ai/testing";
import { expect, test } from "vitest";
import { applySubagentEvent } from "../../shared/session";
import { hostProject, itemsOf } from "../../testing/host-project";
import { followStream } from "../../testing/stream-follower";
import type { HostedSession } from "./session-host";
import { SubagentLogs } from "./subagents";

test("bounds what a long subagent leaves in memory, while a window that followed it keeps every call", () => {
  const logs = new SubagentLogs("s1", "/p");
  logs.map({ type: "tool_execution_start", toolCallId: "A", toolName: "agent", args: { prompt: "Look" } });
  const early = followStream(logs.stream("A"), applySubagentEvent);
  const call = (index: number) => ({ toolCallId: `A/${index}`, parentToolCallId: "A", toolName: "bash" });
  for (let index = 0; index <= 256; index++)
    logs.map({ type: "tool_execution_start", ...call(index), args: { command: "ls" } });
  const result = {
    content: [{ type: "text" as const, text: "x".repeat(9000) }],
    details: { fullOutputPath: "/tmp/all" },
  };
  for (const index of [0, 256]) logs.map({ type: "tool_execution_end", ...call(index), result, isError: false });

  const { calls } = followStream(logs.stream("A"), applySubagentEvent).snapshot;
  expect([calls.length, calls[0]?.id, early.snapshot.calls.length]).toEqual([256, "A/1", 257]);
  expect(calls.at(-1)).toMatchObject({
    status: "done",
    output: "x".repeat(8000),
    cut: { characters: 1000, full: false },
  });
  expect(early.snapshot.calls[0]?.status).toBe("running");
});

test("a background subagent's answer comes from its notification, live and after a reopening", async () => {
  const { create, reopen, server } = await hostProject();
  const { session, say } = await create();
  const call = toolCall("agent", { description: "Look", prompt: "Look around", run_in_background: true });
  // The parent and the subagent ask in either order.
  server.reply(call, "It is tidy.", "It is tidy.", "It is tidy.");
  const [agent] = itemsOf(await say("Go"), "agent");
  const logOf = ({ conversation }: HostedSession) =>
    followStream(conversation.subagents.stream(agent?.id ?? ""), applySubagentEvent).snapshot;
  const ended = { answer: "It is tidy.", background: true };
  await expect.poll(() => logOf(session)).toMatchObject(ended);
  expect(logOf((await reopen(session)).session)).toMatchObject(ended);

  // As after a reopening further up in the tree, and the way back from there.
  const branch = session.agent.sessionManager.getBranch();
  const logs = new SubagentLogs("s1", "/p");
  logs.read(branch.filter(({ type }) => type !== "custom_message"));
  logs.read(branch);
  expect(followStream(logs.stream(agent?.id ?? ""), applySubagentEvent).snapshot).toMatchObject(ended);
});
