// The text of a session's messages.
import type { ImagePart, UserMessage } from "@tolvan-ai/ai";
import { startOf } from "@tolvan-ai/base";
import { splitUserMessage, type UserWords } from "@tolvan-ai/cli";
import { lastSegment } from "../../shared/last-segment";
import type { WrittenAttachment, WrittenMessage } from "../../shared/session";
import { field, stringField } from "../base/fields";

const TITLE_LIMIT = 80;

/**
 * The text of a message's content, which is one text or a list of parts; images, thinking and tool calls add nothing.
 */
export function messageText(content: unknown): string {
  if (typeof content === "string") return content;
  if (!Array.isArray(content)) return "";
  let text = "";
  for (const part of content) if (field(part, "type") === "text") text += stringField(part, "text") ?? "";
  return text;
}

/** What the user typed, apart from the attached files and the skill's text that were sent with it. Files go by their base names. */
export function userWords(content: unknown): Omit<UserWords, "files"> & { readonly files: string[] } {
  const words = splitUserMessage(messageText(content));
  return { ...words, files: words.files.map(({ name }) => lastSegment(name)) };
}

/** A user's message as it stood in the message box, to be changed and sent again. */
export function writtenMessage(content: UserMessage["content"]): WrittenMessage {
  const { text, files, skill } = splitUserMessage(messageText(content));
  const images = typeof content === "string" ? [] : content.filter((part) => part.type === "image");
  const attachments = files.flatMap(({ name, text }): WrittenAttachment | [] => {
    if (text !== undefined) return { kind: "file", name, text };
    const image = images.shift();
    return image ? imageAttachment(name, image) : [];
  });
  attachments.push(...images.map((image) => imageAttachment(image.mimeType.replace("/", "."), image)));
  return { text: skill === null ? text : `/skill:${skill} ${text}`.trim(), attachments };
}

function imageAttachment(name: string, { mimeType, data }: ImagePart): WrittenAttachment {
  return { kind: "image", name, image: { mimeType, data } };
}

export function cutText(text: string, limit: number): string {
  return text.length > limit ? `${startOf(text, limit)}…` : text;
}

/** The first line that is not blank. */
export function leadingLine(text: string): string {
  const trimmed = text.trim();
  const end = trimmed.indexOf("\n");
  return end === -1 ? trimmed : trimmed.slice(0, trimmed[end - 1] === "\r" ? end - 1 : end);
}

/** The title of a session that nobody named, from its first message. */
export function messageTitle(text: string): string | null {
  return cutText(leadingLine(text), TITLE_LIMIT) || null;
}

export function collapseSpace(text: string): string {
  return text.replace(/\s+/g, " ").trim();
}
