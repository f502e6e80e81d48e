// The layout of settings.json. Files are edited by hand, so a value of the wrong shape counts as unset.
import { KindGuard, type Static, type TLiteral, type TProperties, type TSchema, Type } from "@sinclair/typebox";
import { Value } from "@sinclair/typebox/value";
import { THINKING_LEVELS } from "@tolvan-ai/ai";
import { isRecord, ownValue } from "@tolvan-ai/base";
import { APPROVAL_MODES } from "../api/decisions";

export type SettingsScope = "global" | "project";

/**
 * The mapped array has lost which literals it holds, so `Type.Unsafe` puts the exact union back
 * for `Static`. At run time the check is still one of a union of literals.
 */
function oneOf<const Option extends string | number>(...options: Option[]) {
  const literals: TLiteral[] = options.map((option) => Type.Literal(option));
  return Type.Unsafe<Option>(Type.Union(literals));
}

/**
 * Each key may be absent, which is why the getters meet undefined at every level and bring their
 * own defaults.
 */
function group<Properties extends TProperties>(properties: Properties) {
  return Type.Partial(Type.Object(properties));
}

const text = Type.String();
const texts = Type.Array(text);
const flag = Type.Boolean();
const number = Type.Number();
/**
 * Zero and fractions pass; a negative number does not fit and is dropped like any other wrong
 * value.
 */
const count = Type.Number({ minimum: 0 });
const queueMode = oneOf("one-at-a-time", "all");
const thinkingLevel = oneOf(...THINKING_LEVELS);
const resourceLists = { extensions: texts, skills: texts, prompts: texts, themes: texts };
/**
 * A package is a bare string or an object that must have `source` and may have resource lists.
 * `Type.Composite` makes one flat object of the two parts, so `source` stays required beside the
 * optional lists.
 */
const PackageSource = Type.Union([text, Type.Composite([Type.Object({ source: text }), group(resourceLists)])]);
export type PackageSource = Static<typeof PackageSource>;

const Settings = group({
  steeringMode: queueMode,
  followUpMode: queueMode,
  doubleEscapeAction: oneOf("tree", "fork", "none"),
  externalEditor: text,
  defaultTools: texts,
  codemode: group({ mode: oneOf("on", "only"), inlineBudget: count }),
  fastModel: text,
  webSearch: group({ enabled: flag, model: text, webExtractor: flag, timeoutMs: count, maxPerSession: count }),
  sessionDir: text,
  compaction: group({ enabled: flag, reserveTokens: count, keepRecentTokens: count }),
  branchSummary: group({ skipPrompt: flag }),
  treeFilterMode: oneOf("default", "no-tools", "user-only", "labeled-only", "all"),
  images: group({ autoResize: flag, blockImages: flag }),
  markdown: group({ mermaid: oneOf("off", "final", "streaming") }),
  showCacheMissNotices: flag,
  transport: oneOf("auto", "sse", "websocket", "websocket-cached"),
  httpProxy: text,
  retry: group({ enabled: flag, maxRetries: count }),
  httpIdleTimeoutMs: Type.Union([count, Type.Literal("disabled")]),
  shellPath: text,
  shellCommandPrefix: text,
  enableAnalytics: flag,
  enableInstallTelemetry: flag,
  trackingId: text,
  deviceId: text,
  outputPad: oneOf(0, 1),
  theme: text,
  defaultProvider: text,
  defaultModel: text,
  defaultThinkingLevel: thinkingLevel,
  modelThinkingLevels: Type.Record(text, thinkingLevel),
  cacheWarming: oneOf("off", "streaming", "idle"),
  warnings: Type.Record(text, flag),
  enableSkillCommands: flag,
  defaultProjectTrust: oneOf("ask", "always", "never"),
  approvalMode: oneOf(...APPROVAL_MODES),
  permissions: group({
    autoMode: group({
      hints: group({ allow: texts, softDeny: texts, deny: texts, hardDeny: texts }),
      environment: texts,
      classifyAllShell: flag,
      classifier: group({ timeouts: group({ stage1Ms: count }) }),
    }),
  }),
  sandbox: group({
    mode: oneOf("off", "read-only", "workspace-write"),
    network: flag,
    writableRoots: texts,
    windows: oneOf("unelevated", "elevated"),
  }),
  agents: group({ defaultBackground: flag, maxSubagentDepth: count, maxParallelAgents: count }),
  memory: group({
    enableManagedAutoMemory: flag,
    enableManagedAutoDream: flag,
    agentMaxTurns: count,
    agentTimeoutMinutes: count,
  }),
  worktree: group({ symlinkDirectories: texts }),
  ui: group({ hideBuiltinWorktreeIndicator: flag }),
  tools: group({ lspEnabled: flag }),
  goals: group({ tokenBudget: number, maxTurns: number, maxActiveMinutes: number }),
  experimental: group({ cron: flag, cronRecurringMaxAgeDays: number }),
  hooks: Type.Record(text, Type.Unknown()),
  disableAllHooks: flag,
  packages: Type.Array(PackageSource),
  ...resourceLists,
});
export type Settings = Static<typeof Settings>;

/** What one file says, without the values that do not fit. Keys that the layout does not name stay. */
export function checkSettings(raw: Record<string, unknown>): Settings {
  // The cast holds for the keys of the layout, because whatever failed its schema is gone by then.
  // Unknown keys are still in the object, though the type does not show them.
  return keepFitting(Settings, raw) as Settings;
}

/**
 * Objects and records are walked key by key, so one bad value costs only itself: { retry: {
 * enabled: "yes", maxRetries: 2 } } becomes { retry: { maxRetries: 2 } }. Anything else, arrays
 * and unions included, is kept or dropped whole, so a single number in `skills` unsets the entire
 * list.
 */
function keepFitting(schema: TSchema | undefined, value: unknown): unknown {
  if (!schema) return value;
  if (KindGuard.IsObject(schema)) return keepFields(value, (key) => ownValue(schema.properties, key));
  // A record built with string keys has one pattern, and its schema serves for every key.
  if (KindGuard.IsRecord(schema)) return keepFields(value, () => Object.values(schema.patternProperties)[0]);
  return Value.Check(schema, value) ? value : undefined;
}

function keepFields(value: unknown, schemaOf: (key: string) => TSchema | undefined): unknown {
  // A group that is no object, such as "retry": true, goes as a whole.
  if (!isRecord(value)) return undefined;
  const fields = Object.entries(value).map(([key, field]) => [key, keepFitting(schemaOf(key), field)]);
  // Undefined is the mark for a value that did not fit. A null under a known key ends up here too,
  // while a null under an unknown key stays.
  return Object.fromEntries(fields.filter(([, field]) => field !== undefined));
}
