// What is known of the built-in providers' models without asking. No table knows tomorrow's models, so this one speaks
// of lines: a new model has the abilities of the newest known one of its line until its provider's list says otherwise.
import { THINKING_LEVELS, type ThinkingLevel } from "../thinking-levels";
import type { ModelEntry } from "./model-entry";

type Facts = Omit<ModelEntry, "id">;

/** The models whose ids match, from a version on. Of a provider's lines the first that fits counts. */
type Line = readonly [ids: RegExp, since: string, facts: Facts];

export interface KnownModels {
  /** The line for everyday coding: neither the dearest, nor a small one, nor a preview. */
  readonly usual: RegExp;
  /** Offered until the provider's list has been read. */
  readonly starters: readonly ModelEntry[];
  readonly lines: readonly Line[];
}

/** A model that thinks with these efforts. `off` is its word for not thinking; null where it always does. */
export function efforts(levels: readonly unknown[], off?: string | null): Facts {
  const word = (level: ThinkingLevel) => (levels.includes(level) ? level : null);
  const map = Object.fromEntries(THINKING_LEVELS.slice(1).map((level) => [level, word(level)]));
  return { reasoning: true, thinkingLevelMap: off === undefined ? map : { ...map, off } };
}

const TO_HIGH = ["low", "medium", "high"];
const TO_MAX = [...TO_HIGH, "xhigh", "max"];
const LOW_HIGH_MAX = ["low", "high", "max"];
const SEES: Facts = { input: ["text", "image"] };
const ANY = "0";

const size = (contextWindow: number, maxTokens: number): Facts => ({ contextWindow, maxTokens });
const price = (input: number, output: number, cacheRead: number, cacheWrite: number) => ({
  cost: { input, output, cacheRead, cacheWrite },
});

const LARGE_CLAUDE = { ...SEES, ...size(1_000_000, 128_000) };
const CLAUDE: Line[] = [
  [/claude-haiku/, "5", { ...LARGE_CLAUDE, ...efforts(TO_MAX, "disabled") }],
  [/claude-(fable|mythos)/, ANY, { ...LARGE_CLAUDE, ...efforts(TO_MAX, null) }],
  [/claude-/, "5.5", { ...LARGE_CLAUDE, ...efforts(TO_MAX, null) }],
  [/claude-/, "4.7", { ...LARGE_CLAUDE, ...efforts(TO_MAX, "disabled") }],
  [/claude-/, "4.6", { ...LARGE_CLAUDE, ...efforts([...TO_HIGH, "max"], "disabled") }],
  [/claude-/, "3.7", { ...SEES, ...size(200_000, 32_000), reasoning: true, thinkingLevelMap: { off: "disabled" } }],
];

// OpenAI keeps the output's share of a window free, so the window that counts is the most input.
const LARGE_GPT = { ...SEES, ...size(922_000, 128_000) };
const GPT_5 = { ...SEES, ...size(272_000, 128_000) };
const GPT: Line[] = [
  [/^gpt-.*chat/, ANY, SEES],
  [/^gpt-.*codex/, ANY, { ...GPT_5, ...efforts(TO_HIGH, null) }],
  [/^gpt-.*(terra|luna)/, ANY, { ...LARGE_GPT, ...efforts(TO_MAX, "none") }],
  [/^gpt-.*astra/, ANY, { ...LARGE_GPT, ...efforts(TO_MAX, null) }],
  [/^gpt-\d/, "6.1", { ...LARGE_GPT, ...efforts(TO_MAX, null) }],
  [/^gpt-\d/, "5.6", { ...LARGE_GPT, ...efforts(TO_MAX, "none") }],
  [/^gpt-\d/, "5.2", { ...GPT_5, ...efforts([...TO_HIGH, "xhigh"], "none") }],
  [/^gpt-\d/, "5.1", { ...GPT_5, ...efforts(TO_HIGH, "none") }],
  [/^gpt-\d/, "5", { ...GPT_5, ...efforts(TO_HIGH, null) }],
  [/^gpt-4(o|\.1)/, ANY, SEES],
  [/^gpt-\d/, ANY, { maxTokens: 4096 }],
  [/^o\d/, ANY, { ...SEES, ...size(200_000, 100_000), ...efforts(TO_HIGH, null) }],
];

// These are served by several providers.
const GPT_OSS: Line = [/gpt-oss/, ANY, { ...size(131_072, 32_768), ...efforts(TO_HIGH, null) }];
const GLM: Line = [/glm-\d/i, "5.3", { ...size(1_000_000, 131_072), ...efforts(LOW_HIGH_MAX, null) }];
const KIMI: Line = [
  /kimi-k/i,
  "3",
  { ...SEES, ...size(1_048_576, 65_536), ...efforts(LOW_HIGH_MAX, null), compat: { thinkingFormat: "effort" } },
];
const QWEN = { ...SEES, ...size(1_000_000, 65_536) };
const QWEN_BUDGETS = { reasoning: true, thinkingLevelMap: { minimal: null, low: 4096, medium: 16_384, high: 32_768 } };
/** Thinks or does not, without steps between. */
const SWITCHED = { reasoning: true, thinkingLevelMap: { minimal: null, low: null, medium: null } };

export const KNOWN_MODELS: Readonly<Record<string, KnownModels>> = {
  anthropic: {
    usual: /^claude-sonnet-[\d-]+$/,
    starters: [
      { id: "claude-sonnet-5-6", name: "Claude Sonnet 5.6", ...price(2, 10, 0.2, 2.5) },
      { id: "claude-opus-5-6", name: "Claude Opus 5.6", ...price(4, 20, 0.2, 5) },
      { id: "claude-haiku-5-5", name: "Claude Haiku 5.5", ...price(0.1, 0.5, 0.01, 0.125) },
    ],
    lines: CLAUDE,
  },
  openai: {
    usual: /^gpt-[\d.]+(-sol)?$/,
    starters: [
      { id: "gpt-6.2-sol", ...price(2, 10, 0.1, 2.5) },
      { id: "gpt-6.3-astra" },
      { id: "gpt-6.1-terra", ...price(1, 5, 0.1, 1.25) },
      { id: "gpt-6-luna", ...price(0.1, 0.5, 0.01, 0.125) },
    ],
    lines: GPT,
  },
  openrouter: {
    usual: /^anthropic\/claude-sonnet-[\d.]+$/,
    starters: [{ id: "anthropic/claude-sonnet-5.6", ...LARGE_CLAUDE, ...efforts(TO_HIGH, null) }],
    lines: [],
  },
  google: {
    usual: /^gemini-[\d.]+-flash$/,
    starters: [{ id: "gemini-3.8-flash", contextWindow: 1_048_576 }, { id: "gemini-4-argon" }],
    lines: [[/^gemini-/, "2.5", { ...SEES, ...size(1_048_576, 65_536), ...efforts(TO_HIGH, null) }]],
  },
  deepseek: {
    usual: /^deepseek-flash$/,
    starters: [{ id: "deepseek-flash" }],
    lines: [
      [/^deepseek-flash/, ANY, { ...SEES, ...size(1_048_576, 393_216), ...efforts(LOW_HIGH_MAX) }],
      [/^deepseek-/, ANY, { ...size(1_048_576, 393_216), ...efforts(LOW_HIGH_MAX) }],
    ],
  },
  mistral: {
    usual: /^mistral-medium-latest$/,
    starters: [{ id: "mistral-medium-latest", ...SEES, contextWindow: 262_144, reasoning: true }],
    // Its list says which of them think.
    lines: [
      [/^magistral/, ANY, { ...efforts(["high"], null), compat: { thinkingFormat: "none" } }],
      [/./, ANY, { ...efforts(["high"], "none"), reasoning: false }],
    ],
  },
  groq: { usual: /^openai\/gpt-oss-120b$/, starters: [{ id: "openai/gpt-oss-120b" }], lines: [GPT_OSS] },
  xai: {
    usual: /^grok-[\d.]+$/,
    starters: [{ id: "grok-4.7" }],
    lines: [
      [/^grok-\d/, "4.5", { ...SEES, ...size(500_000, 65_536), ...efforts(TO_HIGH, null) }],
      [/^grok-\d/, "4", SEES],
    ],
  },
  alibaba: {
    usual: /^qwen[\d.]+-max$/,
    starters: [{ id: "qwen4-max" }],
    lines: [
      [/^qwen[\d.]+-(max|plus|flash)/, "4", { ...QWEN, ...QWEN_BUDGETS }],
      [/^qwen[\d.]+-(max|plus|flash)/, "3.5", { ...size(262_144, 65_536), ...QWEN_BUDGETS }],
    ],
  },
  moonshotai: {
    usual: /^kimi-k[\d.]+$/,
    starters: [{ id: "kimi-k3" }],
    lines: [KIMI, [/^kimi-k/, "2.5", { ...SEES, ...size(262_144, 32_768), ...SWITCHED }]],
  },
  zai: {
    usual: /^glm-[\d.]+$/,
    starters: [{ id: "glm-5.3" }],
    lines: [GLM, [/^glm-\d/, "4.5", { maxTokens: 32_768, ...SWITCHED }]],
  },
  togetherai: {
    usual: /^zai-org\/GLM-[\d.]+$/,
    starters: [{ id: "zai-org/GLM-5.3" }],
    // It has its own words for how hard they think.
    lines: [GLM, KIMI, GPT_OSS].map(([ids, since, facts]) => [ids, since, { ...facts, ...efforts(TO_HIGH, null) }]),
  },
  "fireworks-ai": {
    usual: /\/qwen[\dp]+-max$/,
    starters: [{ id: "accounts/fireworks/models/qwen4-max" }],
    lines: [[/qwen[\dp]+-max/, "4", { ...QWEN, ...efforts(TO_HIGH, null) }], GLM, KIMI, GPT_OSS],
  },
  cerebras: { usual: /^gpt-oss-120b$/, starters: [{ id: "gpt-oss-120b" }], lines: [GPT_OSS] },
};

/**
 * The version in an id as a number to compare by: "5-6", "5.6" and "5p6" are the same. A date or a size ("32b") behind
 * it is no part of it. An id without one, such as "…-latest", stands for the newest.
 */
function versionOf(id: string): number {
  // The one version that is meant as a decimal fraction: it came before 4.3.
  const [, major, minor = 0] = /(\d+)(?:[.p-](\d\d?)(?![\db]))?/.exec(id.replace("grok-4.20", "grok-4.2")) ?? [];
  return major === undefined ? Number.MAX_SAFE_INTEGER : Number(major) * 100 + Number(minor);
}

export function lineFacts(lines: readonly Line[], id: string): ModelEntry {
  const [, , facts] = lines.find(([ids, since]) => ids.test(id) && versionOf(id) >= versionOf(since)) ?? [];
  return { id, ...facts };
}

/** How one of Anthropic's models is told to think, wherever it is served: it refuses any other way. */
export function claudeThinking(id: string): ModelEntry {
  const { thinkingLevelMap } = lineFacts(CLAUDE, id.slice(Math.max(0, id.indexOf("claude-"))));
  return { id, ...(thinkingLevelMap && { thinkingLevelMap }) };
}

/** The first model is the one that a user without a default gets: the newest of the usual line that is here to stay. */
export function withUsualFirst({ usual }: KnownModels, models: ModelEntry[]): ModelEntry[] {
  const staying = models.filter(({ deprecated, endsAt }) => !deprecated && endsAt === undefined);
  const line = staying.filter((model) => (model.line ? model.line === "sonnet" : usual.test(model.id)));
  const first = line.sort((a, b) => versionOf(b.id) - versionOf(a.id))[0] ?? staying[0];
  return first ? [first, ...models.filter((model) => model !== first)] : models;
}
