// Grows a reply from what a provider streams, and tells each step as an event.
import { randomBytes } from "node:crypto";
import { isRecord } from "@tolvan-ai/base";
import type { AssistantMessage, AssistantMessageEvent, ToolCallPart } from "../messages";
import { jsonOrText } from "./json-or-text";
import { PartialJson } from "./partial-json";

type Part = AssistantMessage["content"][number];

interface BuilderOptions {
  isIdTaken(id: string): boolean;
  onEvent: ((event: AssistantMessageEvent) => void) | undefined;
}

/** What every provider takes back, and what may stand in the path of a nested call. */
export const SOUND_CALL_ID = /^[\w-]{1,40}$/;

export class ReplyBuilder {
  /** The text or thinking that further pieces of its kind go on. */
  private openProse: number | undefined;
  private readonly openCalls = new Map<number, { json: string; preview: PartialJson }>();

  constructor(
    /** Replaced at each change, never changed: events hand it out. */
    public message: AssistantMessage,
    private readonly options: BuilderOptions,
  ) {}

  set(fields: Partial<AssistantMessage>): void {
    this.message = { ...this.message, ...fields };
  }

  addText(delta: string): void {
    if (delta === "") return;
    const index = this.prose({ type: "text", text: "" });
    const part = this.message.content[index];
    if (part?.type === "text") this.replace(index, { ...part, text: part.text + delta });
    this.emit("text_delta", index, { delta });
  }

  addThinking(delta: string): void {
    if (delta === "") return;
    const index = this.prose({ type: "thinking", thinking: "" });
    const part = this.message.content[index];
    if (part?.type === "thinking") this.replace(index, { ...part, thinking: part.thinking + delta });
    this.emit("thinking_delta", index, { delta });
  }

  signThinking(piece: string, extra: { redacted?: true } = {}): void {
    const index = this.prose({ type: "thinking", thinking: "" });
    const part = this.message.content[index];
    if (part?.type === "thinking")
      this.replace(index, { ...part, ...extra, signature: (part.signature ?? "") + piece });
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

  /** Ends every block that is still open. */
  endBlocks(): void {
    this.endProse();
    for (const [index, { json }] of this.openCalls) {
      this.changeCall(index, { arguments: wholeArguments(json) });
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
    this.options.onEvent?.({ type, contentIndex, ...fields, partial: this.message });
  }
}

/** Cut or broken arguments count as none, so that the call fails its check: half a file must never be written. */
function wholeArguments(json: string): Record<string, unknown> {
  const value = jsonOrText(json);
  return isRecord(value) ? value : {};
}
