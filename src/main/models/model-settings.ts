// The user's default model, thinking levels and cache warming.
import type { RequestSettings } from "@tolvan-ai/ai";
import type { CacheWarmingMode, ModelDefaults, ModelRef, ThinkingLevel } from "../../shared/models";
import { SettingsQueue, userSettings } from "../settings/agent-settings";

/**
 * Setters hand `change` a callback and return its promise, so a caller can wait for the change or
 * learn that it failed. Readers ask the same queue's `manager` directly, without waiting.
 */
export class ModelSettings {
  private readonly user: SettingsQueue;

  constructor(agentDir: string) {
    this.user = new SettingsQueue(userSettings(agentDir));
  }

  /** The readers below answer from the last reading. */
  async reload(): Promise<void> {
    await this.user.reload();
  }

  defaults(): ModelDefaults {
    const { manager } = this.user;
    const provider = manager.getDefaultProvider();
    const id = manager.getDefaultModel();
    // Half a reference counts as none: with a provider set but no model id, or the other way
    // round, `model` is null, so callers need not check the parts.
    return {
      model: provider && id ? { provider, id } : null,
      thinking: manager.getDefaultThinkingLevel() ?? null,
      modelThinking: manager.getAllModelThinkingLevels(),
      cacheWarming: manager.getCacheWarmingMode(),
    };
  }

  /**
   * Just an explicit `false` turns the warning off; a setting that was never written gives true.
   */
  extraUsageWarning(): boolean {
    return this.user.manager.getWarnings()["anthropicExtraUsage"] !== false;
  }

  deviceId(): string {
    return this.user.manager.getOrCreateDeviceId();
  }

  requestSettings(): RequestSettings {
    return this.user.manager.getRequestSettings();
  }

  setDefaultModel({ provider, id }: ModelRef): Promise<void> {
    return this.user.change((manager) => manager.setDefaultModelAndProvider(provider, id));
  }

  setDefaultThinking(level: ThinkingLevel): Promise<void> {
    return this.user.change((manager) => manager.setDefaultThinkingLevel(level));
  }

  setModelThinking({ provider, id }: ModelRef, level: ThinkingLevel): Promise<void> {
    return this.user.change((manager) => manager.setModelThinkingLevel(provider, id, level));
  }

  clearModelThinking({ provider, id }: ModelRef): Promise<void> {
    return this.user.change((manager) => manager.removeModelThinkingLevel(provider, id));
  }

  setCacheWarming(mode: CacheWarmingMode): Promise<void> {
    return this.user.change((manager) => manager.setCacheWarmingMode(mode));
  }

  hideExtraUsageWarning(): Promise<void> {
    // `setWarnings` gets the whole object, so the spread keeps the other warnings. They are read
    // inside the callback, from the manager that is being changed, not from an earlier reading.
    return this.user.change((manager) => manager.setWarnings({ ...manager.getWarnings(), anthropicExtraUsage: false }));
  }
}
