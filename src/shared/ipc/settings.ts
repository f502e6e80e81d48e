// The desktop's settings and those it shares with the agent.

import { Type } from "@sinclair/typebox";
import type { WorktreeListing } from "../changes";
import type { InstructionFilesView, SubagentFilesView } from "../extensions";
import type { EditorsView } from "../files";
import { CACHE_WARMING } from "../models";
import {
  ApprovalTierSchema,
  FilePath,
  Id,
  oneOf,
  orNull,
  ProjectFolder,
  request,
  ThinkingLevelSchema,
  text,
  variant,
  WorkspaceId,
  YesNo,
} from "../schema";
import { type PermissionsView, TRANSCRIPT_DETAILS } from "../settings";
import type { SharedSettingsView } from "../settings-schemas";
import { DesktopChangeSchema, SharedChangeSchema } from "../settings-schemas";
import type { WorkspaceSites } from "../workspaces";

/**
 * Kinds that can stand for many files carry the path of the one meant. The others are named by
 * kind, and for "mcp" by scope, so the sender gives no path and the receiver has to find the file.
 */
const SettingsFileSchema = Type.Union([
  variant("user-settings", {}),
  variant("project-settings", {}),
  variant("instruction", { path: FilePath }),
  variant("subagent", { path: FilePath }),
  variant("lsp", {}),
  variant("skill", { path: FilePath }),
  variant("prompt", { path: FilePath }),
  variant("mcp", { scope: oneOf(["global", "project"]) }),
  variant("mcp-log", {}),
]);

/**
 * The accepted modes and detail levels come from shared constants. CACHE_WARMING, for one, also
 * yields the type CacheWarmingMode, so a mode added there widens the type and this check together.
 * "settings.setDesktop" and "settings.setShared" each take one `change`, whose shape is defined
 * beside the settings themselves. "settings.setApprovalMode" takes a tier and a project folder,
 * but not "plan", which only a session's own request accepts. "settings.editors" allows an empty
 * `chosen`, whereas a site to remove needs at least one character.
 */
export const settingsRequests = {
  "settings.setDesktop": request({ change: DesktopChangeSchema }),
  "settings.setTranscriptDetail": request({ detail: oneOf(TRANSCRIPT_DETAILS) }),
  "settings.setDataFolder": request({ folder: orNull(Id), copy: YesNo }),

  "settings.setDefaultThinking": request({ level: ThinkingLevelSchema }),
  "settings.setCacheWarming": request({ mode: oneOf(CACHE_WARMING) }),
  "settings.hideExtraUsageWarning": request({}),

  "settings.permissions": request(ProjectFolder).answers<PermissionsView>(),
  "settings.setApprovalMode": request({ mode: ApprovalTierSchema, ...ProjectFolder }),
  "settings.shared": request(ProjectFolder).answers<SharedSettingsView>(),
  "settings.setShared": request({ change: SharedChangeSchema }),
  "settings.openFile": request({ ...ProjectFolder, file: SettingsFileSchema }),

  "settings.editors": request({ chosen: text(0, 1000) }).answers<EditorsView>(),
  "settings.sites": request({}).answers<readonly WorkspaceSites[]>(),
  "settings.removeSite": request({ ...WorkspaceId, site: text(1, 300) }),
  "settings.instructions": request({ folder: Id }).answers<InstructionFilesView>(),
  "settings.subagents": request(ProjectFolder).answers<SubagentFilesView>(),
  "settings.worktrees": request({ folder: Id }).answers<WorktreeListing>(),
  "settings.removeWorktree": request({ folder: Id, path: Id }),
};
