// What the viewer shows of a file, and saving what was edited there. The caller says how the bytes are reached.
import { isUtf8 } from "node:buffer";
import { createHash } from "node:crypto";
import { extname } from "node:path";
import { BINARY_PROBE_BYTES, withFewMarks } from "@tolvan-ai/base";
import { type FileView, PREVIEW_LINES, type SaveResult } from "../../../shared/files";
import { unreachable } from "../../../shared/unreachable";
import { convertOffice, type OfficeKind } from "./office";

const MAX_TEXT_BYTES = 1_048_576;
const MAX_TEXT_LINES = 10_000;
const HEAD_BYTES = 524_288;
const MAX_IMAGE_BYTES = 20_971_520;
const MAX_PDF_BYTES = 33_554_432;
const MAX_OFFICE_BYTES = 20_971_520;
const BOM = Buffer.from([0xef, 0xbb, 0xbf]);

const IMAGE_TYPES = new Map([
  ["png", "image/png"],
  ["jpg", "image/jpeg"],
  ["jpeg", "image/jpeg"],
  ["gif", "image/gif"],
  ["webp", "image/webp"],
  ["bmp", "image/bmp"],
  ["ico", "image/x-icon"],
  ["avif", "image/avif"],
  ["svg", "image/svg+xml"],
]);
const OFFICE_KINDS = new Map<string, OfficeKind>([
  ["docx", "docx"],
  ["doc", "doc"],
  ["xlsx", "sheet"],
  ["xls", "sheet"],
]);

interface FileBytes {
  start(count: number): Promise<Buffer>;
  whole(): Promise<Buffer>;
}

type Preview =
  | { readonly kind: "image"; readonly mimeType: string }
  | { readonly kind: "pdf" | OfficeKind | "binary" | "large" | "text" };

function extension(name: string): string {
  return extname(name).slice(1).toLowerCase();
}

/**
 * Whether a file may be handed to the system's app for it: only what the viewer previews, since opening anything else
 * could run it.
 */
export function opensInDefaultApp(name: string): boolean {
  const type = extension(name);
  return type === "pdf" || IMAGE_TYPES.has(type) || OFFICE_KINDS.has(type);
}

function contentHash(bytes: Uint8Array): string {
  return createHash("sha256").update(bytes).digest("hex");
}

function previewKind(name: string, size: number, probe: Buffer): Preview {
  const type = extension(name);
  const mimeType = IMAGE_TYPES.get(type);
  const office = OFFICE_KINDS.get(type);
  if (mimeType) return size <= MAX_IMAGE_BYTES ? { kind: "image", mimeType } : { kind: "binary" };
  if (type === "pdf") return { kind: size <= MAX_PDF_BYTES ? "pdf" : "binary" };
  if (office) return { kind: size <= MAX_OFFICE_BYTES ? office : "binary" };
  if (probe.includes(0)) return { kind: "binary" };
  return { kind: size > MAX_TEXT_BYTES ? "large" : "text" };
}

/** Without the byte order mark. */
function decode(bytes: Buffer): string {
  return new TextDecoder().decode(bytes);
}

function firstLinesView(size: number, text: string): FileView {
  return { kind: "text", size, text: text.split(/\r?\n/, PREVIEW_LINES).join("\n"), head: true, hash: null };
}

function textView(size: number, head: boolean, bytes: Buffer): FileView {
  const text = decode(bytes);
  if (text.split("\n", MAX_TEXT_LINES + 1).length > MAX_TEXT_LINES) {
    return head ? firstLinesView(size, text) : { kind: "large", size };
  }
  // What the window gets is not what would be saved where characters did not decode, or are piled up beyond measure.
  const whole = isUtf8(bytes) && withFewMarks(text) === text;
  return { kind: "text", size, text, head: false, hash: whole ? contentHash(bytes) : null };
}

/** Reads a file as the viewer shows it. `head` asks for the first lines of a text that is too large to show whole. */
export async function fileView(name: string, size: number, head: boolean, bytes: FileBytes): Promise<FileView> {
  const preview = previewKind(name, size, await bytes.start(BINARY_PROBE_BYTES));
  switch (preview.kind) {
    case "image":
      return { ...preview, size, data: (await bytes.whole()).toString("base64") };
    case "pdf":
      return { kind: "pdf", size, data: (await bytes.whole()).toString("base64") };
    case "docx":
    case "doc":
    case "sheet":
      return { ...(await convertOffice(preview.kind, await bytes.whole())), size };
    case "binary":
      return { kind: "binary", size };
    case "large":
      return head ? firstLinesView(size, decode(await bytes.start(HEAD_BYTES))) : { kind: "large", size };
    case "text":
      return textView(size, head, await bytes.whole());
    default:
      return unreachable(preview);
  }
}

/** Writes the text only while the file still has the hash `base` that the viewer read, or with null is still missing. */
export async function saveText(
  text: string,
  base: string | null,
  file: { current(): Promise<Buffer | undefined>; write(bytes: Buffer): Promise<void> },
): Promise<SaveResult> {
  const current = await file.current();
  if ((current ? contentHash(current) : null) !== base) return { kind: "changed" };
  const marked = current?.subarray(0, BOM.length).equals(BOM);
  const bytes = Buffer.concat([...(marked ? [BOM] : []), Buffer.from(text)]);
  await file.write(bytes);
  return { kind: "saved", hash: contentHash(bytes) };
}
