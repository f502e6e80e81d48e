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
import {
  ACCENTS,
  APPEARANCES,
  CLOSE_ACTIONS,
  CODE_FONTS,
  ENTER_KEYS,
  LANGUAGE_SETTINGS,
  type PermissionsView,
  QUESTION_TIMEOUTS,
  SEND_WHILE_RUNNING,
  TRANSCRIPT_DETAILS,
  UI_FONTS,
} from "../settings";
import type { SharedSettingsView } from "../settings-schemas";
import { SharedChangeSchema } from "../settings-schemas";
import type { WorkspaceSites } from "../workspaces";

/** The values of the desktop settings that `settings.setDesktop` changes; the state file holds the same. */
export const DesktopValues = {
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
  editor: text(0, 1000),
};

type DesktopKind = keyof typeof DesktopValues;
export type DesktopChange = {
  [Kind in DesktopKind]: { kind: Kind; value: (typeof DesktopValues)[Kind]["static"] };
}[DesktopKind];

const DesktopChangeSchema = Type.Unsafe<DesktopChange>(
  Type.Union(Object.entries(DesktopValues).map(([kind, value]) => variant(kind, { value }))),
);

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
