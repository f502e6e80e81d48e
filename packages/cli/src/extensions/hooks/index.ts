// The user's own hooks at the turning points of a session: they may refuse, ask, change input or add context.
import { basename } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { within } from "@tolvan-ai/base";
import type { ExtensionAPI, ExtensionFactory } from "../../api/extension-api";
import { type CustomMessageInput, textOf } from "../../api/messages";
import { cutMiddle } from "../../conversation";
import { resolveToolPath } from "../../tools";
import { awaitsSubagent } from "../agents";
import { wakeupTime } from "../cron";
import type { HookOutcome } from "./outcome";
import { HookRunner } from "./runner";

export { HOOK_EVENTS, type HookEvent, type HookRow, parseHooks } from "./config";

/** Begins the part that hooks add to a call's result. */
export const HOOK_NOTE_LEAD = "From the user's hooks:";

/** Quitting waits for these hooks. */
const SESSION_END_MS = 5_000;
/** A hook that is never content must not keep the agent working, and billing, for ever. */
const MAX_STOP_REFUSALS = 8;

/** A hook may have formatted a whole file. */
const CHANGE_LIMIT = 2_000;

/**
 * Context from SessionStart and from UserPromptSubmit hooks both carry this type, so code that
 * looks for one of them has to compare the content too.
 */
const CONTEXT_MESSAGE = "hook-context";

/**
 * The fallback catches a missing reason only, not an empty one. That is enough because combine
 * turns empty reasons into undefined before an outcome gets here.
 */
const reasonOf = ({ reason }: HookOutcome) => reason ?? "No reason was given.";

function contextMessage(content: string): CustomMessageInput {
  return { customType: CONTEXT_MESSAGE, content, display: false };
}

export const hooksExtension: ExtensionFactory = (api) => {
  // The four parts share one runner, so the stop at shutdown also ends hooks that the other parts
  // started, and a warning about the settings is shown once for them together.
  const runner = new HookRunner();
  hookSession(api, runner);
  hookTools(api, runner);
  hookRunEnd(api, runner);
  hookSideWork(api, runner);
};

function hookSession(api: ExtensionAPI, runner: HookRunner): void {
  // Kept as a promise, so that before_agent_start and message_end can wait for the same run,
  // however long the hook takes.
  let started: Promise<HookOutcome> | undefined;
  let startContextIsDue = true;

  // Binding must not wait for a hook; the first run does.
  api.on("session_start", ({ reason }, ctx) => {
    // With ??= a later session_start does not run these hooks again in this instance; the first
    // outcome stays.
    started ??= runner.run({ event: "SessionStart", subject: reason, facts: { reason } }, ctx);
  });
  api.on("before_agent_start", async () => {
    // Before any session_start this awaits undefined and adds nothing. Otherwise the context is
    // offered at each start until message_end clears the flag.
    const context = (await started)?.context;
    return context && startContextIsDue ? { message: contextMessage(context) } : undefined;
  });
  // Not before it stands in the conversation: a run that is stopped as it begins drops what it was given.
  api.on("message_end", async ({ message }) => {
    if (message.role !== "custom" || message.customType !== CONTEXT_MESSAGE) return;
    // The content tells the start context from that of a prompt hook, which has the same
    // customType and must not clear the flag.
    if (message.content === (await started)?.context) startContextIsDue = false;
  });
  api.on("input", async ({ text, streamingBehavior = "steer" }, ctx) => {
    const outcome = await runner.run({ event: "UserPromptSubmit", facts: { prompt: text } }, ctx);
    // Only a refusal counts here; an "ask" lets the prompt through like no decision at all.
    if (outcome.decision === "deny") {
      const values = { reason: reasonOf(outcome) };
      return { action: "refused", reason: [{ key: "notice.hookBlockedMessage", values }] };
    }
    // While ctx.signal is set, the context is delivered the same way as the text it belongs to, by
    // default "steer". Otherwise it is queued for the next turn.
    if (outcome.context)
      api.sendMessage(contextMessage(outcome.context), { deliverAs: ctx.signal ? streamingBehavior : "nextTurn" });
    return undefined;
  });
  api.on("session_shutdown", async ({ reason }, ctx) => {
    // This has to come before stop(): once the runner is stopped, each hook it starts gets a
    // signal that is already aborted, so SessionEnd hooks would be cut off at once.
    await within(SESSION_END_MS, runner.run({ event: "SessionEnd", subject: reason, facts: { reason } }, ctx));
    await runner.stop();
  });
}

/** Without it, a result that lacks what a hook took out of the call reads like the whole one. */
function noteOnChange(asked: Record<string, unknown>, given: Record<string, unknown>): string | undefined {
  // Merging both objects yields added keys as well as removed ones. Asked {path: "a", limit: 5}
  // and given {path: "a"}, path is equal and drops out, while limit has no new value, so
  // JSON.stringify returns undefined and the line reads "limit: left out".
  const changes = Object.keys({ ...asked, ...given })
    .filter((name) => !isDeepStrictEqual(asked[name], given[name]))
    .map((name) => `${name}: ${cutMiddle(JSON.stringify(given[name]) ?? "left out", CHANGE_LIMIT)}`);
  // A hook may hand back an input equal to the old one; then there is nothing to tell the model.
  return changes.length === 0 ? undefined : `They changed the call. It ran with:\n${changes.join("\n")}`;
}

function hookTools(api: ExtensionAPI, runner: HookRunner): void {
  /** What hooks said before a call reaches the model with the call's result. */
  const contextBefore = new Map<string, string>();

  api.on("tool_call", async ({ toolName, standsInFor, toolCallId, input }, ctx) => {
    const tool = { subject: toolName, alias: standsInFor, signal: ctx.signal };
    const facts = { toolName, toolCallId, toolInput: input };
    const outcome = await runner.run({ event: "PreToolUse", ...tool, facts }, ctx);
    const { decision, reason, updatedInput, context } = outcome;
    // Leaves before anything is put in contextBefore, so a blocked call stores no entry there.
    if (decision === "deny") return { block: true, reason: `A hook blocked this call: ${reasonOf(outcome)}` };
    // The note compares with the input as asked for, so it has to be made here, where both
    // versions are at hand.
    const notes = [updatedInput && noteOnChange(input, updatedInput), context].filter(Boolean);
    if (notes.length > 0) contextBefore.set(toolCallId, notes.join("\n\n"));
    // ask: false is no approval, it just adds no question. The reason and input keys are left out
    // when unset, so that they do not appear as undefined values.
    return { ask: decision === "ask", ...(reason && { reason }), ...(updatedInput && { input: updatedInput }) };
  });

  api.on("tool_result", async ({ toolName, standsInFor, toolCallId, input, content, isError }, ctx) => {
    const { signal } = ctx;
    const facts = { toolName, toolCallId, toolInput: input, toolOutput: textOf(content) };
    const event = isError ? "PostToolUseFailure" : "PostToolUse";
    // Awaited before the FileChanged hooks start, so a formatter run by PostToolUse has finished
    // with the file by then.
    const outcomes = [await runner.run({ event, subject: toolName, alias: standsInFor, facts, signal }, ctx)];
    // Failed calls are left out. The input is untyped, so the path is checked before it is
    // resolved.
    if (!isError && (toolName === "write" || toolName === "edit") && typeof input["path"] === "string") {
      const path = resolveToolPath(input["path"], ctx.cwd);
      // Matchers see the bare file name, while the facts hold the resolved path: for "src/a.ts"
      // the subject is "a.ts".
      outcomes.push(
        await runner.run({ event: "FileChanged", subject: basename(path), facts: { toolName, path }, signal }, ctx),
      );
    }
    // The call has happened: a refusal can only tell the model.
    const said = outcomes.flatMap((outcome) => [
      outcome.decision === "deny" ? reasonOf(outcome) : undefined,
      outcome.context,
    ]);
    // Keeps the order of events: what was said before the call, then after it, then about the
    // changed file. In each outcome a refusal's reason precedes the context.
    const notes = [contextBefore.get(toolCallId), ...said].filter(Boolean);
    // Removed even when the result stays unchanged; otherwise entries would pile up over the
    // session.
    contextBefore.delete(toolCallId);
    if (notes.length === 0) return undefined;
    // The tool's own content stays in front and untouched; the notes follow as one more text part.
    return { content: [...content, { type: "text", text: `${HOOK_NOTE_LEAD}\n${notes.join("\n\n")}` }] };
  });
}

function hookRunEnd(api: ExtensionAPI, runner: HookRunner): void {
  // Counts the Stop refusals in a row. The early return for a waiting agent leaves it as it is, so
  // the row goes on after the wait.
  let refusals = 0;

  api.on("agent_settled", async ({ outcome, lastReply }, ctx) => {
    // It only waits, and will come back by itself.
    if (outcome === "completed" && (awaitsSubagent(ctx) || wakeupTime(ctx.sessionManager) !== undefined)) return;
    const earlierRefusals = refusals;
    // Reset before the hooks run, so that each way out except a new refusal, such as an error or a
    // contented hook, ends the row.
    refusals = 0;
    if (outcome === "error") await runner.run({ event: "StopFailure", facts: { error: lastReply?.errorMessage } }, ctx);
    if (outcome !== "completed") return;
    const facts = { lastMessage: textOf(lastReply?.content ?? []), continuedByHook: earlierRefusals > 0 };
    const verdict = await runner.run({ event: "Stop", facts }, ctx);
    if (verdict.decision !== "deny") return;
    // The first refusal finds 0 and sets 1, the eighth finds 7 and sets 8. A ninth finds 8, so it
    // brings a warning instead of another turn, and the count is back at 0.
    if (earlierRefusals >= MAX_STOP_REFUSALS) {
      ctx.ui.notify([{ key: "notice.hookStopLimit", values: { count: MAX_STOP_REFUSALS } }], "warning");
      return;
    }
    refusals = earlierRefusals + 1;
    const content = `A Stop hook says that the work is not done: ${reasonOf(verdict)}`;
    // The new turn ends in agent_settled again, which closes the loop that the count above limits.
    api.sendMessage({ customType: "hook", content, display: true }, { deliverAs: "followUp", triggerTurn: true });
  });
}

function hookSideWork(api: ExtensionAPI, runner: HookRunner): void {
  api.on("subagent_start", async (facts, ctx) => {
    // Only the context is used: a "deny" from such a hook does not keep the subagent from
    // starting.
    const { context } = await runner.run(
      { event: "SubagentStart", subject: facts.agentType, facts: { ...facts } },
      ctx,
    );
    return context ? { context } : undefined;
  });
  api.on("subagent_end", async (facts, ctx) => {
    // The outcome is dropped, yet awaited, so the handler does not finish before the hooks do.
    await runner.run({ event: "SubagentStop", subject: facts.agentType, facts: { ...facts } }, ctx);
  });
  api.on("before_compact", async (facts, ctx) => {
    const outcome = await runner.run({ event: "PreCompact", subject: facts.reason, facts }, ctx);
    if (outcome.decision !== "deny") return undefined;
    ctx.ui.notify([{ key: "notice.hookBlockedCompaction", values: { reason: reasonOf(outcome) } }], "warning");
    return { cancel: true };
  });
  api.on("compaction_end", async (end, ctx) => {
    // A compaction that ended without a result has no summary to report, so no hook runs.
    if (!("result" in end) || !end.result) return;
    await runner.run(
      { event: "PostCompact", subject: end.reason, facts: { reason: end.reason, summary: end.result.summary } },
      ctx,
    );
  });
}
