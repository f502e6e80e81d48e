// Models as menus and session snapshots show them.
import type { ThinkingLevel } from "@tolvan-ai/ai";

export interface ModelRef {
  readonly provider: string;
  readonly id: string;
}

export interface ModelView extends ModelRef {
  readonly providerName: string;
  readonly name: string;
  readonly contextWindow: number;
  /** Dollars per million tokens; null for a model that costs nothing. */
  readonly price: { readonly input: number; readonly output: number } | null;
  readonly thinkingLevels: readonly ThinkingLevel[];
  /** Whether it reads images. */
  readonly image: boolean;
}
