// The shape of every setting shared with the agent, and of one change to it.
import { Type } from "@sinclair/typebox";
import { oneOf, orNull, text, whole, YesNo } from "./schema";
import type { ProjectRef } from "./settings";
import { DOUBLE_ESCAPE_ACTIONS, MERMAID_MODES, QUEUE_MODES, TRANSPORTS, WRITABLE_SETTINGS } from "./settings";

const Text = Type.String();
const Texts = Type.Array(Text);
const Figure = Type.Number();

export const SHARED_SETTINGS = {
  steeringMode: oneOf(QUEUE_MODES),
  doubleEscapeAction: oneOf(DOUBLE_ESCAPE_ACTIONS),
  externalEditor: Text,
  defaultTools: Texts,
  codemodeMode: oneOf(["on", "only"]),
  codemodeBudget: Figure,
  fastModel: Text,
  webSearch: YesNo,
  webSearchModel: Text,
  webExtractor: YesNo,
  webSearchTimeoutMs: Figure,
  webSearchMax: Figure,
  sessionDir: Text,
  compaction: YesNo,
  compactionReserve: Figure,
  compactionKeep: Figure,
  branchSummarySkip: YesNo,
  imageResize: YesNo,
  blockImages: YesNo,
  mermaid: oneOf(MERMAID_MODES),
  cacheNotices: YesNo,
  transport: oneOf(TRANSPORTS),
  httpProxy: Text,
  retry: YesNo,
  maxRetries: Figure,
  idleTimeoutMs: Type.Union([Figure, Type.Literal("disabled")]),
  shellPath: Text,
  shellPrefix: Text,
  analytics: YesNo,
  installTelemetry: YesNo,
  outputPad: oneOf([0, 1]),
  theme: Text,
  agentsBackground: YesNo,
  agentsDepth: Figure,
  agentsParallel: Figure,
  memoryAuto: YesNo,
  memoryDream: YesNo,
  memoryTurns: Figure,
  memoryMinutes: Figure,
  worktreeLinks: Texts,
  hideWorktree: YesNo,
  lsp: YesNo,
};

export type SharedKey = keyof typeof SHARED_SETTINGS;
type SharedValueOf<Key extends SharedKey> = (typeof SHARED_SETTINGS)[Key]["static"];

/** Null where a file leaves the setting out or holds a value of the wrong shape. */
export interface SharedValue<Value> {
  readonly user: Value | null;
  readonly project: Value | null;
  /** What applies for the user, the runtime's default included; the project has no say in it. */
  readonly value: Value | null;
}

export interface SharedSettingsView {
  readonly settings: { readonly [Key in SharedKey]: SharedValue<SharedValueOf<Key>> };
  readonly userFile: string;
  readonly project: (ProjectRef & { readonly file: string }) | null;
  /** The editor that the agent's own terminal program would start. */
  readonly editor: string | null;
  readonly errors: readonly string[];
}

/** What the desktop writes is narrower than what it reads. Null removes a setting. */
const WRITTEN = {
  ...SHARED_SETTINGS,
  idleTimeoutMs: whole(0, 86_400_000),
  shellPath: orNull(text(1, 4096)),
  shellPrefix: orNull(text(1, 4096)),
};

type WritableKey = (typeof WRITABLE_SETTINGS)[number];
export type SharedChange = { [Key in WritableKey]: { key: Key; value: (typeof WRITTEN)[Key]["static"] } }[WritableKey];

export const SharedChangeSchema = Type.Unsafe<SharedChange>(
  Type.Union(WRITABLE_SETTINGS.map((key) => Type.Object({ key: Type.Literal(key), value: WRITTEN[key] }))),
);
