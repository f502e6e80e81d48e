// What the user wrote on diff lines and design elements, to be sent to the agent as one message.

import type { Viewport } from "../design";
import type { ImageRef } from "../transcript";

export const COMMENT_TEXT_LIMIT = 10_000;

/** One artboard of a design. */
export type DesignBoard =
  { readonly kind: "viewport"; readonly viewport: Viewport } | { readonly kind: "slide"; readonly slide: number };

export interface DiffComment {
  readonly kind: "diff";
  /** The file's path in the repository. */
  readonly path: string;
  readonly side: "old" | "new";
  readonly start: number;
  readonly end: number;
  readonly text: string;
  /** The quoted lines. */
  readonly code: readonly string[];
}

export interface DesignComment {
  readonly kind: "design";
  readonly design: string;
  readonly board: DesignBoard;
  readonly selector: string;
  readonly html: string;
  readonly text: string;
  readonly images: readonly ImageRef[];
}

export type ReviewComment = (DiffComment | DesignComment) & { readonly id: string; readonly sent: boolean };
