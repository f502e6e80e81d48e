// Turns picked, pasted and dropped files into a draft's attachments, and a draft into the message that is sent.
import { fileBlock } from "@tolvan-ai/cli/attached-files";
import type { WrittenAttachment } from "../../shared/session";

export const MAX_IMAGE_BYTES = 20 * 1024 * 1024;
/** What one message may carry. */
export const MAX_IMAGES = 20;
export const MAX_TEXT_BYTES = 1024 * 1024;
/** A paste beyond either of these becomes a chip. */
const PASTE_LINES = 10;
const PASTE_CHARS = 1000;
export const IMAGE_TYPES = ["image/png", "image/jpeg", "image/gif", "image/webp"] as const;

interface AttachedImage {
  readonly mimeType: (typeof IMAGE_TYPES)[number];
  /** Base64. */
  readonly data: string;
}

export type Attachment =
  | { readonly kind: "image"; readonly id: number; readonly name: string; readonly image: AttachedImage }
  | { readonly kind: "file"; readonly id: number; readonly name: string; readonly text: string }
  | { readonly kind: "paste"; readonly id: number; readonly text: string; readonly lines: number };

export interface Refusal {
  readonly name: string;
  readonly reason: "too-large" | "not-text" | "unreadable";
}

export interface OutgoingMessage {
  readonly text: string;
  /** The text with what may be another's marked as quoted. */
  readonly words?: string;
  readonly images: readonly AttachedImage[];
}

let lastId = 0;

type Unnumbered<Each = Attachment> = Each extends unknown ? Omit<Each, "id"> : never;

/** Gives an attachment a new id: one that comes from another page may have an id that is taken here. */
export function numbered<Each extends Unnumbered>(attachment: Each): Each & { readonly id: number } {
  return { ...attachment, id: ++lastId };
}

function isImageType(type: string): type is AttachedImage["mimeType"] {
  return IMAGE_TYPES.some((known) => known === type);
}

/** The attachments of a message that comes back into the box. */
export function attachAgain(attachments: readonly WrittenAttachment[]): Attachment[] {
  return attachments.flatMap((attachment) => {
    if (attachment.kind === "file") return numbered(attachment);
    const { mimeType, data } = attachment.image;
    return isImageType(mimeType) ? numbered({ ...attachment, image: { mimeType, data } }) : [];
  });
}

function base64(file: File): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => {
      const url = String(reader.result);
      resolve(url.slice(url.indexOf(",") + 1));
    };
    reader.onerror = () => reject(reader.error ?? new Error(`Couldn't read ${file.name}.`));
    reader.readAsDataURL(file);
  });
}

/** By the start of a language's tag; elsewhere it was mostly "windows-1252". */
const EARLIER_ENCODINGS = new Map([
  ["zh", "gb18030"],
  ["ja", "shift_jis"],
  ["ko", "euc-kr"],
]);

/**
 * Spreadsheets still write the encodings of earlier days. No file names its own, so the user's languages tell: that of
 * the interface may be another.
 */
async function readText(file: File): Promise<string> {
  const text = await file.text();
  if (!text.includes("\uFFFD")) return text;
  const bytes = await file.arrayBuffer();
  try {
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    const languages = [document.documentElement.lang, ...navigator.languages];
    const [encoding] = languages.flatMap((language) => EARLIER_ENCODINGS.get(language.slice(0, 2)) ?? []);
    return new TextDecoder(encoding ?? "windows-1252").decode(bytes);
  }
}

async function readFile(file: File): Promise<Attachment | Refusal> {
  const { name, type, size } = file;
  const id = ++lastId;
  if (size > (isImageType(type) ? MAX_IMAGE_BYTES : MAX_TEXT_BYTES)) return { name, reason: "too-large" };
  // An image without bytes would have the whole message refused when it is sent.
  if (isImageType(type) && size === 0) return { name, reason: "not-text" };
  if (isImageType(type)) return { kind: "image", id, name, image: { mimeType: type, data: await base64(file) } };
  const text = await readText(file);
  return text.includes("\0") ? { name, reason: "not-text" } : { kind: "file", id, name, text };
}

/** A refused file never stops the others. */
export async function readFiles(files: Iterable<File>): Promise<{ attached: Attachment[]; failed: Refusal[] }> {
  const attached: Attachment[] = [];
  const failed: Refusal[] = [];
  // A picker's list is live: it may be emptied while the first file is read.
  for (const file of [...files]) {
    // A dropped folder looks like a file until it is read.
    const read = await readFile(file).catch((): Refusal => ({ name: file.name, reason: "unreadable" }));
    if ("reason" in read) failed.push(read);
    else attached.push(read);
  }
  return { attached, failed };
}

/** Makes an attachment of a long paste; null for a text short enough to go into the box as if it were typed. */
export function foldPaste(text: string): Attachment | null {
  const lines = text.split("\n").length;
  return lines <= PASTE_LINES && text.length <= PASTE_CHARS ? null : { kind: "paste", id: ++lastId, text, lines };
}

function attachmentText(attachment: Attachment): string {
  if (attachment.kind === "paste") return attachment.text;
  return fileBlock(attachment.name, attachment.kind === "file" ? attachment.text : undefined);
}

/** Marks a text as another's, for whoever judges what the user has said. */
export function quoted(text: string): string {
  return text.replace(/^/gm, "> ");
}

/** Joins the typed text and the attachments into the message to send; null when there is nothing to send. */
export function outgoing(typed: string, attachments: readonly Attachment[]): OutgoingMessage | null {
  const join = (parts: readonly string[]) => [typed.trim(), ...parts].filter((part) => part !== "").join("\n\n");
  const text = join(attachments.map(attachmentText));
  const images = attachments.flatMap((attachment) => (attachment.kind === "image" ? [attachment.image] : []));
  const pastes = attachments.flatMap((attachment) => (attachment.kind === "paste" ? [attachment.text] : []));
  const words = join(pastes.map(quoted));
  return text === "" ? null : { text, images, ...(pastes.length > 0 && { words }) };
}
