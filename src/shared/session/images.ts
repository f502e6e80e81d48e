// Pictures of a conversation: items name them, and a window fetches each when it shows it.

export interface Base64Image {
  readonly mimeType: string;
  /** Base64. */
  readonly data: string;
}

/** The size that base64 data decodes to. */
export function imageBytes(data: string): number {
  const padding = data.endsWith("==") ? 2 : Number(data.endsWith("="));
  return Math.max(0, Math.floor((data.length * 3) / 4) - padding);
}
