// One script's run in a session: its calls go the road of every call, and what it prints becomes the result.
import type { ImagePart, TextPart, ToolCallPart, ToolResultMessage } from "@tolvan-ai/ai";
import { isRecord, tryParseJson } from "@tolvan-ai/base";
import { textOf } from "../../api/messages";
import type { ToolResult } from "../../api/records";
import { type ToolContext, textResult } from "../../api/tool-definition";
import { controlsOf, totalUsage } from "../../session";
import { SEARCH_TOOL } from "../../tool-calls";
import { boundedText, DEFAULT_MAX_BYTES, truncateHead } from "../../tools";
import { HOOK_NOTE_LEAD } from "../hooks";
import { findTools, NOTHING_FOUND, outagesOf, signatureOf } from "../tool-catalog";
import type { ScriptAnswer, ScriptCall, ScriptHost } from "./sandbox";

/**
 * Only the latest images stay, for `keep` drops from the front.
 */
const MOST_IMAGES = 8;
const MOST_FAILURES_TOLD = 5;
const FAILURE_LENGTH = 300;

/**
 * Lets a script write `tools.web_fetch(...)` for a tool named "web-fetch".
 */
const asIdentifier = (name: string) => name.replaceAll("-", "_");

/** What a hook adds is meant for the model, and would spoil a result that the script parses. */
function isHookNote(part: TextPart | ImagePart, index: number): boolean {
  // The first part is never taken for a note, so a tool whose own text opens with the same words
  // keeps it.
  return index > 0 && part.type === "text" && part.text.startsWith(HOOK_NOTE_LEAD);
}

const ownText = (content: ToolResult["content"]) => textOf(content.filter((part, index) => !isHookNote(part, index)));

/**
 * Serves one run: `print` and `call` gather, and `result` reads what they gathered, so it is asked
 * for once the script has ended. Nothing is reset, so a second script needs an instance of its
 * own.
 */
export class ScriptRun implements ScriptHost {
  private output = "";
  private callCount = 0;
  private terminated = false;
  /** Without their text, which the script has had. */
  private readonly made: Pick<ToolResultMessage, "usage">[] = [];
  private readonly failures: { readonly toolName: string; readonly text: string }[] = [];
  private readonly hookNotes = new Set<string>();
  private readonly images: ImagePart[] = [];

  constructor(
    private readonly callId: string,
    readonly signal: AbortSignal,
    private readonly onUpdate: (partial: ToolResult) => void,
    private readonly ctx: ToolContext,
  ) {}

  print(text: string): void {
    this.output += `${text}\n`;
    // An update carries the whole output so far. Past the limit the updates stop, yet the text is
    // still collected for `result`, which bounds it.
    if (this.output.length <= DEFAULT_MAX_BYTES) this.onUpdate(textResult(this.output));
  }

  async call(calls: readonly ScriptCall[]): Promise<ScriptAnswer[]> {
    const controls = controlsOf(this.ctx);
    const names = controls.scriptTools().map(({ name }) => name);
    // The whole batch is read before any of it runs, so one call without an object in a batch of
    // three ends the script with none of the three made.
    const parts = calls.map((call) => this.partOf(call, names));
    // A search is answered below from the catalog. It never reaches `runScriptCalls`, and so
    // counts neither as made nor as failed.
    const toRun = parts.filter(({ name }) => name !== SEARCH_TOOL);
    const { results, terminated } = await controls.runScriptCalls(this.callId, toRun, this.signal);
    // Kept before either throw below, so that `result` can still tell of the effects, failures and
    // usage of a batch that ends the script.
    for (const result of results) this.keep(result);
    this.terminated = terminated;
    if (terminated) throw new Error(results.map(({ content }) => textOf(content)).join("\n"));
    // A script that could catch a denial would go on to ask again, and the model would never read the user's reason.
    const refused = results.find(({ durationMs }) => durationMs === undefined);
    if (refused) throw new Error(`The script ended at its call of ${refused.toolName}. ${textOf(refused.content)}`);
    // The worker matches answers to calls by position, so they follow the order of `parts`,
    // whatever the order of `results`.
    return parts.map(({ id, arguments: args }) => {
      const result = results.find(({ toolCallId }) => toolCallId === id);
      if (result) return { text: ownText(result.content), isError: result.isError };
      const found = findTools(controls.scriptTools(), String(args["query"]));
      const callable = found.filter(({ outage }) => !outage).map(signatureOf);
      return { text: [...callable, ...outagesOf(found)].join("\n\n") || NOTHING_FOUND, isError: false };
    });
  }

  /** A failure comes first, for its first line is what the user sees. */
  async result(failure: string | undefined): Promise<ToolResult> {
    const printed = this.output.trimEnd();
    const { content, details } = await boundedText("codemode", printed);
    const text = [failure, textOf(content), this.remarks(failure)].filter(Boolean).join("\n\n");
    const usage = totalUsage(this.made.flatMap((made) => made.usage ?? []));
    return {
      content: [{ type: "text", text: text || "(no output)" }, ...this.images],
      ...(details && { details }),
      ...(failure !== undefined && { isError: true }),
      ...(this.terminated && { terminate: true }),
      ...(usage.totalTokens > 0 && { usage }),
    };
  }

  /** What the script may have kept to itself. */
  private remarks(failure: string | undefined): string {
    const { made } = this;
    const failures = this.failures.filter(({ text }) => !failure?.endsWith(text));
    const lines = [
      failure !== undefined && made.length > 0 && `[Calls made before it ended, whose effects stay: ${made.length}]`,
      failures.length > 0 && `[Failed calls: ${failures.length}]`,
      ...failures.slice(0, MOST_FAILURES_TOLD).map(({ toolName, text }) => `${toolName}: ${text}`),
      truncateHead([...this.hookNotes].join("\n")).content,
    ];
    return lines.filter(Boolean).join("\n");
  }

  private partOf({ name: written, json }: ScriptCall, names: readonly string[]): ToolCallPart {
    const args = tryParseJson(json);
    if (!isRecord(args)) throw new Error(`The script ended at its call of ${written}: a tool takes one object.`);
    // An exact name wins over a rewritten one. A name that matches neither way goes on as written.
    const name = names.includes(written)
      ? written
      : (names.find((known) => asIdentifier(known) === written) ?? written);
    // Numbered across all batches, searches included, so "s3" comes once in a run and `call` can
    // find a result by it.
    return { type: "toolCall", id: `s${++this.callCount}`, name, arguments: args };
  }

  private keep({ toolName, content, isError, durationMs, usage }: ToolResultMessage): void {
    // Without a duration the call does not count as made; `call` ends the script for it.
    if (durationMs === undefined) return;
    this.made.push(usage ? { usage } : {});
    // The end of the text is kept, which `remarks` compares with the end of the failure.
    if (isError) this.failures.push({ toolName, text: ownText(content).slice(-FAILURE_LENGTH) });
    for (const note of content.filter(isHookNote)) this.hookNotes.add(textOf([note]));
    this.images.push(...content.filter((part) => part.type === "image"));
    // With 11 images this removes the 3 oldest. With 5 the count is -3, which `splice` takes as 0.
    this.images.splice(0, this.images.length - MOST_IMAGES);
  }
}
