// Grows a reply from what a provider streams, and tells each step as an event.
import { randomBytes } from "node:crypto";
import { errorMessage, isRecord } from "@tolvan-ai/base";
import { RequestError } from "../failure";
import type { AssistantMessage, AssistantMessageEvent, TextPart, ThinkingPart, ToolCallPart } from "../messages";
import { MAX_DEPTH, PartialJson } from "./partial-json";

type Part = AssistantMessage["content"][number];

/** Texts, thoughts and calls; and the characters in them. No model writes half as much in one reply. */
const MOST_PARTS = 1000;
const MOST_CHARACTERS = 4_000_000;

/** An endless reply is never silent for long enough to time out. */
export function giveUpEndless(): never {
  throw new RequestError([{ key: "failure.endless" }], { kind: "permanent" });
}

interface BuilderOptions {
  isIdTaken(id: string): boolean;
  onEvent: ((event: AssistantMessageEvent) => void) | undefined;
}

/** What every provider takes back, and what may stand in the path of a nested call. */
export const SOUND_CALL_ID = /^[\w-]{1,40}$/;

export class ReplyBuilder {
  /** The text or thinking that further pieces of its kind go on. */
  private openProse: number | undefined;
  private readonly openCalls = new Map<number, { json: string; preview: PartialJson; whole?: string }>();
  /** Of all pieces so far. */
  private characters = 0;

  constructor(
    /** Replaced at each change, never changed: events hand it out. */
    public message: AssistantMessage,
    private readonly options: BuilderOptions,
  ) {}

  set(fields: Partial<AssistantMessage>): void {
    this.message = { ...this.message, ...fields };
  }

  addText(delta: string, extra: Pick<TextPart, "phase"> = {}): void {
    if (delta === "") return;
    const index = this.prose({ type: "text", text: "" });
    const part = this.message.content[index];
    if (part?.type === "text") this.replace(index, { ...part, ...extra, text: part.text + delta });
    this.emit("text_delta", index, { delta });
  }

  addThinking(delta: string, extra: Pick<ThinkingPart, "field"> = {}): void {
    if (delta === "") return;
    const index = this.prose({ type: "thinking", thinking: "" });
    const part = this.message.content[index];
    if (part?.type === "thinking") this.replace(index, { ...part, ...extra, thinking: part.thinking + delta });
    this.emit("thinking_delta", index, { delta });
  }

  signThinking(signature: string, extra: { redacted?: true } = {}): void {
    const index = this.prose({ type: "thinking", thinking: "" });
    const part = this.message.content[index];
    if (part?.type === "thinking") this.replace(index, { ...part, ...extra, signature });
  }

  endProse(): void {
    const index = this.openProse;
    if (index === undefined) return;
    this.openProse = undefined;
    const part = this.message.content[index];
    if (part?.type === "text") this.emit("text_end", index, { content: part.text });
    if (part?.type === "thinking") this.emit("thinking_end", index, { content: part.thinking });
  }

  /** Gives the call's index. Providers repeat ids or use odd signs in them; such an id is replaced. */
  startCall(givenId: string, name: string): number {
    this.endProse();
    const isFree =
      SOUND_CALL_ID.test(givenId) &&
      !this.options.isIdTaken(givenId) &&
      !this.message.content.some((part) => part.type === "toolCall" && part.id === givenId);
    const id = isFree ? givenId : `call_${randomBytes(12).toString("hex")}`;
    const index = this.append({ type: "toolCall", id, name, arguments: {} });
    this.openCalls.set(index, { json: "", preview: new PartialJson() });
    this.emit("toolcall_start", index);
    return index;
  }

  changeCall(index: number, fields: Partial<ToolCallPart>): void {
    const part = this.message.content[index];
    if (part?.type === "toolCall") this.replace(index, { ...part, ...fields });
  }

  addArguments(index: number, delta: string): void {
    const call = this.openCalls.get(index);
    if (!call || delta === "") return;
    call.json += delta;
    call.preview.add(delta);
    this.changeCall(index, { arguments: call.preview.value() });
    this.emit("toolcall_delta", index, { delta });
  }

  /** Whether the call's arguments so far are a whole value. */
  hasWholeArguments(index: number): boolean {
    return this.openCalls.get(index)?.preview.isWhole ?? false;
  }

  /** Arguments that came in one piece beside the stream; they count when no piece is streamed. */
  offerArguments(index: number, json: string): void {
    const call = this.openCalls.get(index);
    if (call) call.whole = json;
  }

  /** Ends every block that is still open. */
  endBlocks(): void {
    this.endProse();
    for (const [index, { json, whole = "", preview }] of this.openCalls) {
      if (!json) preview.add(whole);
      this.changeCall(index, preview.isTooDeep ? TOO_DEEP : wholeArguments(json || whole));
      this.emit("toolcall_end", index);
    }
    this.openCalls.clear();
  }

  private prose(empty: Exclude<Part, ToolCallPart>): number {
    if (this.openProse !== undefined && this.message.content[this.openProse]?.type === empty.type)
      return this.openProse;
    this.endProse();
    const index = this.append(empty);
    this.openProse = index;
    this.emit(`${empty.type}_start`, index);
    return index;
  }

  private append(part: Part): number {
    if (this.message.content.length === MOST_PARTS) giveUpEndless();
    this.set({ content: [...this.message.content, part] });
    return this.message.content.length - 1;
  }

  private replace(index: number, part: Part): void {
    this.set({ content: this.message.content.with(index, part) });
  }

  private emit(
    type: AssistantMessageEvent["type"],
    contentIndex: number,
    fields: { delta?: string; content?: string } = {},
  ) {
    const { delta = "" } = fields;
    this.characters += delta.length;
    if (delta && this.characters > MOST_CHARACTERS) giveUpEndless();
    this.options.onEvent?.({ type, contentIndex, ...fields, partial: this.message });
  }
}

const TOO_DEEP = { arguments: {}, argumentsFault: `They are nested more than ${MAX_DEPTH} levels deep.` };
const EXCERPT_LENGTH = 60;

/** Cut or broken arguments count as none: half a file must never be written. */
function wholeArguments(json: string): Pick<ToolCallPart, "arguments" | "argumentsFault"> {
  try {
    const value: unknown = JSON.parse(json.trim() === "" ? "{}" : json);
    if (isRecord(value) || value === null) return { arguments: value ?? {} };
    return { arguments: {}, argumentsFault: `They began: ${json.slice(0, EXCERPT_LENGTH)}` };
  } catch (error) {
    const fault = errorMessage(error);
    const position = Number(/position (\d+)/.exec(fault)?.[1] ?? json.length);
    // The parser quotes the place itself where it gives no position, except at the end of the text.
    const place =
      fault.includes('"') && !fault.includes("position") ? "" : json.slice(0, position).slice(-EXCERPT_LENGTH);
    return { arguments: {}, argumentsFault: place ? `${fault}, after: ${place}` : fault };
  }
}
