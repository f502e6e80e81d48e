// The pictures of one session by id. An id says where its picture stands in the session's entries, so one that was
// dropped for space can be read again.

import type { SessionEntry, SessionMessage } from "@tolvan-ai/cli";
import { type Base64Image, imageBytes } from "../../shared/session";
import type { ImageRef } from "../../shared/transcript";
import { stringField } from "../base/fields";

/** Characters of base64 data. */
export const IMAGE_LIMIT = 48 * 1024 * 1024;
/** Of those that Tolvan puts into a conversation. An imported one may hold an SVG, which can take a window for ever. */
const SHOWN_TYPES = /^image\/(?:png|jpeg|gif|webp)$/;

/** `index` counts the message's images; `at` is the user message's timestamp. */
export type ImagePlace =
  | { readonly kind: "user"; readonly at: number; readonly index: number }
  | { readonly kind: "tool"; readonly callId: string; readonly index: number };

export class ImageStore {
  /** The least recently used first. */
  private readonly kept = new Map<string, Base64Image>();
  private total = 0;

  constructor(
    private readonly limit: number,
    private readonly entries: () => readonly SessionEntry[],
  ) {}

  put(place: ImagePlace, image: Base64Image): ImageRef {
    const id = imageId(place);
    this.keep(id, image);
    return imageRef(id, image);
  }

  get(id: string): Base64Image | undefined {
    const place = imagePlace(id);
    const image = this.kept.get(id) ?? (place && findImage(this.entries(), place));
    if (!image || !SHOWN_TYPES.test(image.mimeType)) return undefined;
    this.keep(id, image);
    return image;
  }

  private keep(id: string, image: Base64Image): void {
    this.drop(id);
    this.kept.set(id, image);
    this.total += image.data.length;
    for (const oldest of this.kept.keys()) {
      if (oldest === id || this.total <= this.limit) return;
      this.drop(oldest);
    }
  }

  private drop(id: string): void {
    this.total -= this.kept.get(id)?.data.length ?? 0;
    this.kept.delete(id);
  }
}

export function imageRef(id: string, { mimeType, data }: Base64Image): ImageRef {
  return { id, mimeType, bytes: imageBytes(data) };
}

export function contentImages(content: unknown): Base64Image[] {
  if (!Array.isArray(content)) return [];
  return content.flatMap((part: unknown) => {
    if (stringField(part, "type") !== "image") return [];
    const [mimeType, data] = [stringField(part, "mimeType"), stringField(part, "data")];
    return mimeType === undefined || data === undefined ? [] : [{ mimeType, data }];
  });
}

function imageId(place: ImagePlace): string {
  return place.kind === "user" ? `u:${place.index}:${place.at}` : `t:${place.index}:${place.callId}`;
}

function imagePlace(id: string): ImagePlace | undefined {
  const [, kind, digits, rest] = /^([ut]):(\d{1,4}):(.+)$/s.exec(id) ?? [];
  if (rest === undefined) return undefined;
  const index = Number(digits);
  if (kind === "t") return { kind: "tool", callId: rest, index };
  return Number.isSafeInteger(Number(rest)) ? { kind: "user", at: Number(rest), index } : undefined;
}

function findImage(entries: readonly SessionEntry[], place: ImagePlace): Base64Image | undefined {
  for (const entry of entries) {
    const content = entry.type === "message" ? contentAt(entry.message, place) : undefined;
    if (content !== undefined) return contentImages(content)[place.index];
  }
  return undefined;
}

function contentAt(message: SessionMessage, place: ImagePlace): unknown {
  if (place.kind === "user")
    return message.role === "user" && message.timestamp === place.at ? message.content : undefined;
  return message.role === "toolResult" && message.toolCallId === place.callId ? message.content : undefined;
}
