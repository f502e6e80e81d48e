// What the shell can show, each loaded on first use where it is not needed at start. What has no entry is not offered.
import type { ComponentType } from "react";
import type { RequestAnswer, RequestParams } from "../../shared/ipc";
import type { SettingsPage } from "../../shared/settings";
import type { SettingsProject } from "../../shared/settings-project";
import type { SessionSummary, WorkspacesSnapshot, WorkspaceView } from "../../shared/workspaces";
import type { ModelMenuTarget, SignInStart } from "../actions";
import { lazyView } from "../lazy-view";
import { Home } from "../session/Home";
import type { PopoverAnchor } from "../ui";

export interface HomeProps {
  /** Those that are not archived. */
  readonly workspaces: readonly WorkspaceView[];
  readonly workspaceId: string | null;
}

export interface SessionViewProps {
  readonly summary: SessionSummary;
  readonly workspace: WorkspaceView | undefined;
  /** The subagent that shows in the transcript's place. */
  readonly agentId: string | null;
  readonly tree: boolean;
}

export interface SettingsNavProps {
  readonly page: SettingsPage;
  readonly onBack: () => void;
}

export interface SettingsPageProps {
  readonly project: SettingsProject | null;
  /** The setting to bring into view. */
  readonly field: string | undefined;
  readonly workspaces: WorkspacesSnapshot | null;
}

export interface TrustDialogProps {
  readonly prompt: NonNullable<RequestAnswer<"trust.check">>;
  /** The shell closes the dialog and sends the choice. Closing it unanswered is "deny-session". */
  readonly onAnswer: (choice: RequestParams<"trust.decide">["choice"]) => void;
}

export interface Closable {
  readonly onClose: () => void;
}

interface Views {
  readonly home?: ComponentType<HomeProps>;
  readonly session?: ComponentType<SessionViewProps>;
  /** Its outermost element takes the class "frame-side". */
  readonly settingsNav?: ComponentType<SettingsNavProps>;
  readonly trust?: ComponentType<TrustDialogProps>;
  readonly modelMenu?: ComponentType<Closable & { readonly anchor: PopoverAnchor; readonly target: ModelMenuTarget }>;
  readonly signIn?: ComponentType<Closable & { readonly start: SignInStart | null }>;
  readonly modelThinking?: ComponentType<Closable>;
}

export const VIEWS: Views = {
  settingsNav: lazyView(async () => (await import("../settings/SettingsNav")).SettingsNav),
  trust: lazyView(async () => (await import("../dialogs/TrustDialog")).TrustDialog),
  modelMenu: lazyView(async () => (await import("../models/ModelMenu")).ModelMenu),
  signIn: lazyView(async () => (await import("../sign-in/SignInDialog")).SignInDialog),
  modelThinking: lazyView(async () => (await import("../settings/ModelThinkingDialog")).ModelThinkingDialog),
  home: Home,
  session: lazyView(async () => (await import("../session/SessionView")).SessionView),
};

export const SETTINGS_VIEWS: { readonly [Page in SettingsPage]?: ComponentType<SettingsPageProps> } = {
  general: lazyView(async () => (await import("../settings/GeneralPage")).GeneralPage),
  appearance: lazyView(async () => (await import("../settings/AppearancePage")).AppearancePage),
  archived: lazyView(async () => (await import("../settings/ArchivedPage")).ArchivedPage),
  models: lazyView(async () => (await import("../settings/ModelsPage")).ModelsPage),
  permissions: lazyView(async () => (await import("../settings/PermissionsPage")).PermissionsPage),
  trust: lazyView(async () => (await import("../settings/TrustPage")).TrustPage),
  worktrees: lazyView(async () => (await import("../settings/WorktreesPage")).WorktreesPage),
};

export function offersSettings(page: SettingsPage): boolean {
  return page in SETTINGS_VIEWS;
}
