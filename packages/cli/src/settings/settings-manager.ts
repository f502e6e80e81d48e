// Each setting with its default. Setters change the user's file unless they say otherwise; `flush` writes them.

import { randomUUID } from "node:crypto";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { environmentProxy, type Model, type RequestSettings, type ThinkingLevel } from "@tolvan-ai/ai";
import { findProgram } from "@tolvan-ai/base";
import type { ApprovalMode } from "../api/decisions";
import { expandHome, PROJECT_DIR } from "../environment";
import type { PackageSource, Settings, SettingsScope } from "./schema";
import { SettingsFiles, type SettingsSources } from "./settings-files";

/**
 * All settings are optional in the layout; this is the type of one that is set.
 */
type Setting<Key extends keyof Settings> = NonNullable<Settings[Key]>;
type Trust = Pick<SettingsSources, "projectTrusted" | "stillTrusted">;
type MermaidMode = NonNullable<Setting<"markdown">["mermaid"]>;
export type SandboxSettings = Required<Setting<"sandbox">>;
export type CompactionSettings = Required<Setting<"compaction">>;

/**
 * The setter refuses more than this, and `getRequestSettings` cuts a larger number from a file
 * down to it.
 */
const MAX_IDLE_TIMEOUT_MS = 86_400_000;
/** About what the system prompt and the tools take of every request, which no compaction can shorten. */
const INSTRUCTION_TOKENS = 10_000;

/**
 * Getters read the merged settings at each call, so a project's value can go on hiding what a
 * setter has just changed for the user: with `outputPad` 1 in a trusted project, `setOutputPad(0)`
 * leaves `getOutputPad` at 1.
 */
export class SettingsManager extends SettingsFiles {
  static create(cwd: string, agentDir: string, trust: Trust): SettingsManager {
    // Without trust the project's path is left out altogether, so its file is not read. Trust
    // granted later needs a new manager, since `stillTrusted` can only take trust away.
    const project = trust.projectTrusted ? { project: join(cwd, PROJECT_DIR, "settings.json") } : {};
    return new SettingsManager({ ...trust, files: { global: join(agentDir, "settings.json"), ...project } });
  }

  /**
   * The settings given stand in for the user's. Setters work on them in memory, and as there is no
   * file, nothing is held and a flush writes nothing.
   */
  static inMemory(settings: Settings, trust: Trust): SettingsManager {
    return new SettingsManager({ ...trust, files: {}, initial: settings });
  }

  getSteeringMode(): Setting<"steeringMode"> {
    return this.getSettings().steeringMode ?? "one-at-a-time";
  }

  setSteeringMode(value: Setting<"steeringMode">): void {
    this.set(["steeringMode"], value);
  }

  getFollowUpMode(): Setting<"followUpMode"> {
    return this.getSettings().followUpMode ?? "one-at-a-time";
  }

  setFollowUpMode(value: Setting<"followUpMode">): void {
    this.set(["followUpMode"], value);
  }

  getDoubleEscapeAction(): Setting<"doubleEscapeAction"> {
    return this.getSettings().doubleEscapeAction ?? "tree";
  }

  setDoubleEscapeAction(value: Setting<"doubleEscapeAction">): void {
    this.set(["doubleEscapeAction"], value);
  }

  getExternalEditorCommand(): string | undefined {
    // A blank setting or an empty variable counts as unset and passes the choice on, which `??`
    // would not do.
    return this.getSettings().externalEditor?.trim() || process.env["VISUAL"] || process.env["EDITOR"] || undefined;
  }

  /**
   * Has no default of its own: undefined means that neither file names tools. A list is the
   * finished one, with the "+" and "-" entries already applied.
   */
  getDefaultTools(): string[] | undefined {
    return this.getSettings().defaultTools;
  }

  getSessionDir(): string | undefined {
    const folder = this.getSettings().sessionDir;
    // The application's own working folder depends on how it was started.
    return folder ? resolve(homedir(), expandHome(folder)) : undefined;
  }

  getCompactionEnabled(): boolean {
    return this.getSettings().compaction?.enabled ?? true;
  }

  /**
   * The path names one key within the group, so the token counts beside it stay as they are in the
   * file.
   */
  setCompactionEnabled(value: boolean): void {
    this.set(["compaction", "enabled"], value);
  }

  getCompactionReserveTokens(): number {
    return this.getSettings().compaction?.reserveTokens ?? 16_384;
  }

  getCompactionKeepRecentTokens(): number {
    return this.getSettings().compaction?.keepRecentTokens ?? 20_000;
  }

  /** Scaled down for a model with a small window, which would otherwise be compacted after every reply. */
  getCompactionSettings(model?: Pick<Model, "contextWindow">): CompactionSettings {
    // Without a model the window is infinite, both limits below fall away and the configured
    // numbers come back unchanged.
    const window = model?.contextWindow ?? Number.POSITIVE_INFINITY;
    // Half the window is the floor, because subtracting the instructions could leave nothing: a
    // window of 8,000 gives a room of 4,000 instead of -2,000. From 20,000 on, the subtraction
    // gives at least as much.
    const room = Math.max(window - INSTRUCTION_TOKENS, window / 2);
    const reserveTokens = Math.min(this.getCompactionReserveTokens(), Math.floor(room / 2));
    // Takes at most half of what the reserve leaves, so the two together never pass three quarters
    // of the room. The reserve has to be worked out first. For a room of 4,000 and the default
    // settings they are 2,000 and 1,000.
    const keepRecentTokens = Math.min(this.getCompactionKeepRecentTokens(), Math.floor((room - reserveTokens) / 2));
    return { enabled: this.getCompactionEnabled(), reserveTokens, keepRecentTokens };
  }

  getBranchSummarySkipPrompt(): boolean {
    return this.getSettings().branchSummary?.skipPrompt ?? false;
  }

  getTreeFilterMode(): Setting<"treeFilterMode"> {
    return this.getSettings().treeFilterMode ?? "default";
  }

  getImageAutoResize(): boolean {
    return this.getSettings().images?.autoResize ?? true;
  }

  setImageAutoResize(value: boolean): void {
    this.set(["images", "autoResize"], value);
  }

  getBlockImages(): boolean {
    return this.getSettings().images?.blockImages ?? false;
  }

  setBlockImages(value: boolean): void {
    this.set(["images", "blockImages"], value);
  }

  getMermaidRenderingMode(): MermaidMode {
    return this.getSettings().markdown?.mermaid ?? "final";
  }

  setMermaidRenderingMode(value: MermaidMode): void {
    this.set(["markdown", "mermaid"], value);
  }

  getShowCacheMissNotices(): boolean {
    return this.getSettings().showCacheMissNotices ?? false;
  }

  setShowCacheMissNotices(value: boolean): void {
    this.set(["showCacheMissNotices"], value);
  }

  getTransport(): Setting<"transport"> {
    return this.getSettings().transport ?? "auto";
  }

  setTransport(value: Setting<"transport">): void {
    this.set(["transport"], value);
  }

  getRetryEnabled(): boolean {
    return this.getSettings().retry?.enabled ?? true;
  }

  setRetryEnabled(value: boolean): void {
    this.set(["retry", "enabled"], value);
  }

  getRetrySettings(): { enabled: boolean; maxRetries: number } {
    return { enabled: this.getRetryEnabled(), maxRetries: this.getSettings().retry?.maxRetries ?? 3 };
  }

  getHttpIdleTimeoutMs(): Setting<"httpIdleTimeoutMs"> {
    return this.getSettings().httpIdleTimeoutMs ?? 300_000;
  }

  setHttpIdleTimeoutMs(value: number): void {
    // Put as a negated range so that NaN, which fails every comparison, is refused as well. Zero
    // is allowed.
    if (!(value >= 0 && value <= MAX_IDLE_TIMEOUT_MS)) {
      throw new Error(`The idle time-out must be between 0 and ${MAX_IDLE_TIMEOUT_MS} ms.`);
    }
    this.set(["httpIdleTimeoutMs"], value);
  }

  getRequestSettings(): RequestSettings {
    const idle = this.getHttpIdleTimeoutMs();
    // A file edited by hand can hold "disabled" or a number above the limit, neither of which went
    // through the setter. "disabled" becomes 0, the same as an idle time-out of 0, and a blank
    // proxy gives way to the environment's.
    return {
      proxy: this.getSettings().httpProxy?.trim() || environmentProxy(),
      idleTimeoutMs: idle === "disabled" ? 0 : Math.min(idle, MAX_IDLE_TIMEOUT_MS),
      blockImages: this.getBlockImages(),
      attribution: this.getEnableInstallTelemetry(),
    };
  }

  getShellPath(): string | undefined {
    const shell = this.getSettings().shellPath;
    if (!shell) return undefined;
    // A bare name such as "bash" is looked up as a program first. A value with a slash or
    // backslash skips the search, and so does not pick up a program of that name elsewhere. Both
    // end as a path from the current folder if no program was found.
    return (/[\\/]/.test(shell) ? undefined : findProgram(shell)) ?? resolve(expandHome(shell));
  }

  /**
   * Called without a value, it removes the key from the user's settings.
   */
  setShellPath(value?: string): void {
    this.set(["shellPath"], value);
  }

  getShellCommandPrefix(): string | undefined {
    return this.getSettings().shellCommandPrefix;
  }

  setShellCommandPrefix(value?: string): void {
    this.set(["shellCommandPrefix"], value);
  }

  getEnableAnalytics(): boolean {
    return this.getSettings().enableAnalytics ?? false;
  }

  setEnableAnalytics(value: boolean): void {
    this.set(["enableAnalytics"], value);
    // An id that exists is used again, so switching analytics off and on does not change it. The
    // check sees the user's own id only, because a project's is left out of the merge.
    if (value && !this.getSettings().trackingId) this.set(["trackingId"], randomUUID());
  }

  getEnableInstallTelemetry(): boolean {
    return this.getSettings().enableInstallTelemetry ?? false;
  }

  setEnableInstallTelemetry(value: boolean): void {
    this.set(["enableInstallTelemetry"], value);
  }

  /**
   * Looks in memory, then in the file, and makes an id only when both have none. The new id is in
   * memory at once, so a second call returns it even while the flush is running. Nobody waits for
   * that flush; a failed write turns up in `drainErrors`.
   */
  getOrCreateDeviceId(): string {
    // Another manager may have made one since this one read the file.
    if (!this.getSettings().deviceId) this.read("global");
    const stored = this.getSettings().deviceId;
    if (stored) return stored;
    const made = randomUUID();
    this.set(["deviceId"], made);
    void this.flush();
    return made;
  }

  getOutputPad(): 0 | 1 {
    return this.getSettings().outputPad ?? 1;
  }

  setOutputPad(value: 0 | 1): void {
    this.set(["outputPad"], value);
  }

  getThemeSetting(): string {
    return this.getSettings().theme ?? "system";
  }

  getDefaultProvider(): string | undefined {
    return this.getSettings().defaultProvider;
  }

  getDefaultModel(): string | undefined {
    return this.getSettings().defaultModel;
  }

  /**
   * Two changes are held, but one flush puts both into the file in a single update.
   */
  setDefaultModelAndProvider(provider: string, modelId: string): void {
    this.set(["defaultProvider"], provider);
    this.set(["defaultModel"], modelId);
  }

  getDefaultThinkingLevel(): ThinkingLevel | undefined {
    return this.getSettings().defaultThinkingLevel;
  }

  setDefaultThinkingLevel(value: ThinkingLevel): void {
    this.set(["defaultThinkingLevel"], value);
  }

  /**
   * The copy keeps callers from changing the merged settings, which are cached between calls.
   */
  getAllModelThinkingLevels(): Record<string, ThinkingLevel> {
    return { ...this.getSettings().modelThinkingLevels };
  }

  /**
   * Provider and model form one key, so dots and slashes in a model's name open no deeper level.
   */
  setModelThinkingLevel(provider: string, modelId: string, level: ThinkingLevel): void {
    this.set(["modelThinkingLevels", `${provider}/${modelId}`], level);
  }

  /**
   * Undefined removes just this entry. If it was the last one, an empty group stays behind.
   */
  removeModelThinkingLevel(provider: string, modelId: string): void {
    this.set(["modelThinkingLevels", `${provider}/${modelId}`], undefined);
  }

  getCacheWarmingMode(): Setting<"cacheWarming"> {
    return this.getSettings().cacheWarming ?? "off";
  }

  setCacheWarmingMode(value: Setting<"cacheWarming">): void {
    this.set(["cacheWarming"], value);
  }

  getWarnings(): Record<string, boolean> {
    return this.getSettings().warnings ?? {};
  }

  /**
   * Replaces the user's whole group, so a warning missing from `value` is forgotten. A caller that
   * changes one has to pass the others along.
   */
  setWarnings(value: Record<string, boolean>): void {
    this.set(["warnings"], value);
  }

  getEnableSkillCommands(): boolean {
    return this.getSettings().enableSkillCommands ?? true;
  }

  getDefaultProjectTrust(): Setting<"defaultProjectTrust"> {
    return this.getSettings().defaultProjectTrust ?? "ask";
  }

  setDefaultProjectTrust(value: Setting<"defaultProjectTrust">): void {
    this.set(["defaultProjectTrust"], value);
  }

  /**
   * The limit is applied at each reading and not when the mode is set, so the chosen mode takes
   * effect once a reload has made the files readable.
   */
  getApprovalMode(): ApprovalMode {
    return this.allowedApproval(this.getSettings().approvalMode ?? "default");
  }

  /** What a session may start in: no mode that leaves more to hooks and rules than asking does while those are unknown. */
  allowedApproval(mode: ApprovalMode): ApprovalMode {
    return mode !== "plan" && this.hidesRules() ? "default" : mode;
  }

  setApprovalMode(mode: ApprovalMode, scope: SettingsScope = "global"): void {
    this.set(["approvalMode"], mode, scope);
  }

  getSandboxSettings(): SandboxSettings {
    // The user's group is spread last, over the defaults, so a file that sets only `mode` still
    // gets the other three. A project has no part in it, as the merge drops its `sandbox`.
    return { mode: "off", network: true, writableRoots: [], windows: "unelevated", ...this.getSettings().sandbox };
  }

  /** As the user's file says at this moment. */
  readSandboxSettings(): SandboxSettings {
    // Only this key is taken anew, and other edits to the file stay unseen until a reload. If the
    // file cannot be read now, its last readable content counts.
    this.readUserKey("sandbox");
    return this.getSandboxSettings();
  }

  /**
   * The list replaces the user's own, whereas `getSettings` gives the user's entries followed by
   * the project's. Passing that joined list back would copy the project's packages into the user's
   * file, so start from `getGlobalSettings`. The same goes for the four path setters below.
   */
  setPackages(list: readonly PackageSource[]): void {
    this.set(["packages"], list);
  }

  setExtensionPaths(list: readonly string[]): void {
    this.set(["extensions"], list);
  }

  setSkillPaths(list: readonly string[]): void {
    this.set(["skills"], list);
  }

  setPromptTemplatePaths(list: readonly string[]): void {
    this.set(["prompts"], list);
  }

  setThemePaths(list: readonly string[]): void {
    this.set(["themes"], list);
  }

  /**
   * From here on the setters change the project's file, and they throw when the project is not
   * trusted.
   */
  setProjectPackages(list: readonly PackageSource[]): void {
    this.set(["packages"], list, "project");
  }

  setProjectExtensionPaths(list: readonly string[]): void {
    this.set(["extensions"], list, "project");
  }

  setProjectSkillPaths(list: readonly string[]): void {
    this.set(["skills"], list, "project");
  }

  setProjectPromptTemplatePaths(list: readonly string[]): void {
    this.set(["prompts"], list, "project");
  }

  setProjectThemePaths(list: readonly string[]): void {
    this.set(["themes"], list, "project");
  }
}
