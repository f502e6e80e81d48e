// Where each shared setting stands in settings.json, and how the runtime reads and writes it.

import type { SettingsManager } from "@tolvan-ai/cli";
import type { SharedChange, SharedKey } from "../../../shared/settings-schemas";
import { unreachable } from "../../../shared/unreachable";

/**
 * Describes one setting for reading. Without a getter there is only the path to go by, so the
 * default that the runtime would apply is not known from here.
 */
interface Field {
  /** Keys from the top of the file, joined by dots. */
  readonly path: string;
  /** Gives the value that applies, the runtime's default included. */
  readonly get?: (manager: SettingsManager) => unknown;
}

/**
 * The Record type demands an entry for each shared key, so a new key doesn't compile until its
 * place is given. Names and paths often differ: shellPrefix stands under shellCommandPrefix, and
 * webSearchTimeoutMs under webSearch.timeoutMs, which is the key timeoutMs inside the object
 * webSearch. Related settings share such an object, as retry and maxRetries do. A getter's answer
 * may come from a default or from the project's file, so it doesn't show what the user wrote; for
 * that the path has to be looked up in the file itself.
 */
export const FIELDS: Readonly<Record<SharedKey, Field>> = {
  steeringMode: { path: "steeringMode", get: (manager) => manager.getSteeringMode() },
  doubleEscapeAction: { path: "doubleEscapeAction", get: (manager) => manager.getDoubleEscapeAction() },
  externalEditor: { path: "externalEditor" },
  defaultTools: { path: "defaultTools", get: (manager) => manager.getDefaultTools() },
  codemodeMode: { path: "codemode.mode" },
  codemodeBudget: { path: "codemode.inlineBudget" },
  fastModel: { path: "fastModel" },
  webSearch: { path: "webSearch.enabled" },
  webSearchModel: { path: "webSearch.model" },
  webExtractor: { path: "webSearch.webExtractor" },
  webSearchTimeoutMs: { path: "webSearch.timeoutMs" },
  webSearchMax: { path: "webSearch.maxPerSession" },
  sessionDir: { path: "sessionDir", get: (manager) => manager.getSessionDir() },
  compaction: { path: "compaction.enabled", get: (manager) => manager.getCompactionEnabled() },
  compactionReserve: { path: "compaction.reserveTokens", get: (manager) => manager.getCompactionReserveTokens() },
  compactionKeep: { path: "compaction.keepRecentTokens", get: (manager) => manager.getCompactionKeepRecentTokens() },
  branchSummarySkip: { path: "branchSummary.skipPrompt", get: (manager) => manager.getBranchSummarySkipPrompt() },
  imageResize: { path: "images.autoResize", get: (manager) => manager.getImageAutoResize() },
  blockImages: { path: "images.blockImages", get: (manager) => manager.getBlockImages() },
  mermaid: { path: "markdown.mermaid", get: (manager) => manager.getMermaidRenderingMode() },
  cacheNotices: { path: "showCacheMissNotices", get: (manager) => manager.getShowCacheMissNotices() },
  transport: { path: "transport", get: (manager) => manager.getTransport() },
  httpProxy: { path: "httpProxy" },
  retry: { path: "retry.enabled", get: (manager) => manager.getRetryEnabled() },
  maxRetries: { path: "retry.maxRetries", get: (manager) => manager.getRetrySettings().maxRetries },
  idleTimeoutMs: { path: "httpIdleTimeoutMs", get: (manager) => manager.getHttpIdleTimeoutMs() },
  shellPath: { path: "shellPath", get: (manager) => manager.getShellPath() },
  shellPrefix: { path: "shellCommandPrefix", get: (manager) => manager.getShellCommandPrefix() },
  analytics: { path: "enableAnalytics", get: (manager) => manager.getEnableAnalytics() },
  installTelemetry: { path: "enableInstallTelemetry", get: (manager) => manager.getEnableInstallTelemetry() },
  outputPad: { path: "outputPad", get: (manager) => manager.getOutputPad() },
  theme: { path: "theme", get: (manager) => manager.getThemeSetting() },
  agentsBackground: { path: "agents.defaultBackground" },
  agentsDepth: { path: "agents.maxSubagentDepth" },
  agentsParallel: { path: "agents.maxParallelAgents" },
  memoryAuto: { path: "memory.enableManagedAutoMemory" },
  memoryDream: { path: "memory.enableManagedAutoDream" },
  memoryTurns: { path: "memory.agentMaxTurns" },
  memoryMinutes: { path: "memory.agentTimeoutMinutes" },
  worktreeLinks: { path: "worktree.symlinkDirectories" },
  hideWorktree: { path: "ui.hideBuiltinWorktreeIndicator" },
  lsp: { path: "tools.lspEnabled" },
};

/**
 * Hands one change to the manager's setters and returns without waiting for the file. Whoever
 * calls it must flush the manager and collect its errors afterwards, as SettingsQueue.change does
 * with the function it is given; otherwise a failed write goes unnoticed.
 */
export function applyChange(manager: SettingsManager, change: SharedChange): void {
  // Switching on the key also narrows the type of the value, so each setter gets the type that
  // belongs to its setting without a cast.
  switch (change.key) {
    case "steeringMode":
      // Both modes follow the one shared setting, so that they can't drift apart: "all" sets
      // steering and follow-up messages to "all". FIELDS reads back only the steering mode, so a
      // follow-up mode edited by hand doesn't show there.
      manager.setSteeringMode(change.value);
      manager.setFollowUpMode(change.value);
      break;
    case "doubleEscapeAction":
      manager.setDoubleEscapeAction(change.value);
      break;
    // Reaches only the enabled key; the token limits kept in the same compaction object have
    // entries in FIELDS but no case here.
    case "compaction":
      manager.setCompactionEnabled(change.value);
      break;
    case "imageResize":
      manager.setImageAutoResize(change.value);
      break;
    case "blockImages":
      manager.setBlockImages(change.value);
      break;
    case "mermaid":
      manager.setMermaidRenderingMode(change.value);
      break;
    case "cacheNotices":
      manager.setShowCacheMissNotices(change.value);
      break;
    case "transport":
      manager.setTransport(change.value);
      break;
    case "retry":
      manager.setRetryEnabled(change.value);
      break;
    case "idleTimeoutMs":
      // Zero is a value of its own and must arrive as 0, so no fallback belongs here.
      manager.setHttpIdleTimeoutMs(change.value);
      break;
    case "shellPath":
      // A change carries null for a cleared path, while the setter takes undefined. The ?? turns
      // only null into undefined, so an empty string would pass through unchanged.
      manager.setShellPath(change.value ?? undefined);
      break;
    case "shellPrefix":
      // Cleared in the same way: after a change to null, a read shows null again for the user's
      // value.
      manager.setShellCommandPrefix(change.value ?? undefined);
      break;
    case "analytics":
      manager.setEnableAnalytics(change.value);
      break;
    case "installTelemetry":
      manager.setEnableInstallTelemetry(change.value);
      break;
    case "outputPad":
      // Like the idle timeout, 0 is a valid choice here and is passed on as it is.
      manager.setOutputPad(change.value);
      break;
    default:
      // A key without a case ends up here. Many keys in FIELDS, such as httpProxy, have none, so
      // making one of them changeable through SharedChange takes a new case above as well.
      unreachable(change);
  }
}
