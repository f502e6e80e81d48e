// The rig for this package's tests. It stays out of the entry, which benchmarks load without vitest.
import { dirname } from "node:path";
import { toolCall } from "@tolvan-ai/ai/testing";
import { discardLater } from "@tolvan-ai/base/testing";
import { expect, onTestFinished } from "vitest";
import { textOf } from "../api/messages";
import { type Rig, type RigOptions, startRig } from "./rig";

/** Starts a rig for one test. Closed when the running test ends. */
export async function testRig(options?: RigOptions): Promise<Rig> {
  const rig = await startRig(options);
  discardLater(dirname(rig.cwd));
  onTestFinished(() => rig.stop());
  return rig;
}

/** The branch as "role: text" lines; a reply that did not end well shows how it ended. */
export function conversationOf({ session }: Rig): string[] {
  return session.messages.map((message) => {
    if (message.role === "bashExecution") return `bash: ${message.command}`;
    if (message.role !== "assistant") return `${message.role}: ${textOf(message.content)}`;
    const calls = message.content.flatMap((part) => (part.type === "toolCall" ? `<${part.name}>` : []));
    const ending = ["aborted", "error"].includes(message.stopReason) ? `[${message.stopReason}]` : "";
    return `assistant: ${[textOf(message.content).trim(), ...calls, ending].filter(Boolean).join(" ")}`;
  });
}

export function resultTexts(rig: Rig): string[] {
  return rig.toolResults().map((result) => textOf(result.content));
}

export function sessionFileOf({ session }: Rig): string {
  expect.assert(session.sessionFile, "The session has no file yet.");
  return session.sessionFile;
}

/** A run in which the model makes this one call. Gives what it reads, after "error: " for a failure. */
export async function resultOf(rig: Rig, tool: string, args: Record<string, unknown> = {}): Promise<string> {
  rig.server.reply(toolCall(tool, args), "Done.");
  await rig.session.prompt("Go");
  const result = rig.toolResults().at(-1);
  return `${result?.isError ? "error: " : ""}${textOf(result?.content ?? "")}`;
}
