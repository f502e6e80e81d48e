// The shape of every setting, of the desktop and of those shared with the agent, and of one change to it.
import { Type } from "@sinclair/typebox";
import type { Sentence } from "@tolvan-ai/base/portable";
import { oneOf, orNull, text, variant, whole, YesNo } from "./schema";
import {
  ACCENTS,
  APPEARANCES,
  CLOSE_ACTIONS,
  CODE_FONTS,
  type DataFolder,
  type DevtoolsDock,
  DOUBLE_ESCAPE_ACTIONS,
  ENTER_KEYS,
  LANGUAGE_SETTINGS,
  MERMAID_MODES,
  type ProjectRef,
  QUESTION_TIMEOUTS,
  QUEUE_MODES,
  SEND_WHILE_RUNNING,
  TRANSPORTS,
  type TranscriptDetail,
  UI_FONTS,
  WRITABLE_SETTINGS,
} from "./settings";
import type { Language } from "./strings";

/** The desktop's settings that `settings.setDesktop` changes. The state file holds those that were. */
export const DESKTOP_SETTINGS = {
  language: oneOf(LANGUAGE_SETTINGS),
  notifications: YesNo,
  closeLastWindow: oneOf(CLOSE_ACTIONS),
  appearance: oneOf(APPEARANCES),
  accent: oneOf(ACCENTS),
  uiFont: oneOf(UI_FONTS),
  codeFont: oneOf(CODE_FONTS),
  sendWhileRunning: oneOf(SEND_WHILE_RUNNING),
  enterKey: oneOf(ENTER_KEYS),
  autoUpdate: YesNo,
  questionTimeout: oneOf(QUESTION_TIMEOUTS),
  /** A command line; empty chooses an editor automatically. */
  editor: text(0, 1000),
};

type DesktopKey = keyof typeof DESKTOP_SETTINGS;
type DesktopValue<Key extends DesktopKey> = (typeof DESKTOP_SETTINGS)[Key]["static"];
export type DesktopChange = { [Key in DesktopKey]: { kind: Key; value: DesktopValue<Key> } }[DesktopKey];

export const DesktopChangeSchema = Type.Unsafe<DesktopChange>(
  Type.Union(Object.entries(DESKTOP_SETTINGS).map(([kind, value]) => variant(kind, { value }))),
);

/** The app's own preferences, as every window reads them from the settings stream. */
export type DesktopSettings = { readonly [Key in Exclude<DesktopKey, "language">]: DesktopValue<Key> } & {
  readonly dataFolder: DataFolder;
  /** Null where the app is not installed. */
  readonly startAtLogin: boolean | null;
  readonly transcriptDetail: TranscriptDetail;
  readonly panelWidth: number | null;
  readonly devtoolsDock: DevtoolsDock;
  readonly language: Language;
  readonly languageSetting: DesktopValue<"language">;
  readonly density: "compact" | "comfortable";
  /** When a diagram in a reply is drawn. */
  readonly mermaid: (typeof MERMAID_MODES)[number];
};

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
  readonly errors: readonly Sentence[];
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
