// The messages of a conversation: those that models know, and the two kinds that only a session holds.
import type { AssistantMessage, ImagePart, TextPart, ToolResultMessage, UserMessage } from "@tolvan-ai/ai";
import type { Truncation } from "./records";

export type MessageContent = string | (TextPart | ImagePart)[];

/** A message from an extension or the application. The model reads it as the user's; `display` says whether it shows. */
export interface CustomMessage {
  role: "custom";
  customType: string;
  content: MessageContent;
  display: boolean;
  details?: unknown;
  timestamp: number;
}

export type CustomMessageInput = Pick<CustomMessage, "customType" | "content" | "display" | "details">;

/** A command the user ran. Imported sessions may hold these; no tool writes them. */
export interface BashExecutionMessage {
  role: "bashExecution";
  command: string;
  output: string;
  exitCode: number | null;
  truncation?: Truncation;
  fullOutputPath?: string;
  timestamp: number;
}

export type SessionMessage = UserMessage | AssistantMessage | ToolResultMessage | CustomMessage | BashExecutionMessage;

/** The text parts of a message or a tool result, joined. */
export function textOf(content: string | readonly { type: string; text?: string }[]): string {
  if (typeof content === "string") return content;
  return content.flatMap((part) => (part.type === "text" ? [part.text ?? ""] : [])).join("\n");
}
