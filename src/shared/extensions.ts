// What the agent is made of, as the pages see it: packages and their resources, MCP servers, hooks, and the files that
// instruct it.
import type { Sentence } from "@tolvan-ai/base/portable";
import type { HookRow, McpServer, McpServerSpec } from "@tolvan-ai/cli";
import type { ResourceKind, ResourceScope } from "@tolvan-ai/cli/resource-kinds";
import type { ExtensionIssue } from "./session";
import type { Translate } from "./strings";

export * from "@tolvan-ai/cli/resource-kinds";
export type { HookRow, McpServer, McpServerSpec };

export interface ResourceToggle {
  readonly kind: ResourceKind;
  readonly path: string;
  readonly enabled: boolean;
}

/** A project with the file of its own that a view reads. */
interface ProjectFile {
  readonly folder: string;
  readonly file: string;
  readonly trusted: boolean;
}

type SourceKind = "npm" | "git" | "local";
export type PackageAction = "install" | "update" | "remove";

export interface PackageRef {
  readonly source: string;
  readonly scope: ResourceScope;
}

export interface PackageJob extends PackageRef {
  readonly action: PackageAction;
}

export type PackageTask =
  | { readonly kind: "idle" }
  | (PackageJob & { readonly kind: "running"; readonly message: string | null })
  | (PackageJob & { readonly kind: "done"; readonly results: readonly string[] })
  | (PackageJob & { readonly kind: "failed"; readonly error: string });

export interface InstallPlan extends PackageRef {
  readonly kind: SourceKind;
  /** Where the package will lie. */
  readonly folder: string;
  readonly settingsFile: string;
}

interface PackageResource extends ResourceToggle {
  readonly name: string;
}

export interface PackageView extends PackageRef {
  readonly kind: SourceKind;
  readonly filtered: boolean;
  readonly installedPath: string | null;
  readonly version: string | null;
  readonly commit: string | null;
  readonly resources: readonly PackageResource[];
}

export interface BuiltinView {
  readonly name: string;
  readonly enabled: boolean;
  readonly scope: ResourceScope;
}

export type ResourceOrigin =
  (PackageRef & { readonly kind: "package" }) | { readonly kind: "folder" | "settings"; readonly scope: ResourceScope };

/** A skill or a prompt template: of those with one name, the first that is on wins. */
export interface NamedResource {
  readonly name: string;
  readonly description: string;
  readonly path: string;
  readonly origin: ResourceOrigin;
  readonly enabled: boolean;
  /** Where the winner comes from. */
  readonly shadowedBy: ResourceOrigin | null;
}

export interface SkillView extends NamedResource {
  /** The path by which it is switched. */
  readonly resource: string;
  readonly modelInvocation: boolean;
}

export interface PromptView extends NamedResource {
  readonly argumentHint: string | null;
}

export interface ExtensionsView {
  readonly scope: ResourceScope;
  readonly userFile: string;
  readonly project: ProjectFile | null;
  readonly packages: readonly PackageView[];
  readonly builtins: readonly BuiltinView[];
  readonly skills: readonly SkillView[];
  readonly prompts: readonly PromptView[];
  readonly issues: readonly ExtensionIssue[];
  readonly offline: boolean;
  /** Why a settings file could not be read: the lists above then lack what it declares. */
  readonly errors: readonly Sentence[];
}

export const MCP_EXPOSURES = ["codemode", "deferred", "direct", "hidden"] as const;
export const MCP_SERVER_NAME = "^[A-Za-z0-9_-]{1,64}$";

export type McpScope = McpServer["scope"];
export type McpSessionState = { readonly kind: "tools"; readonly count: number } | { readonly kind: "none" };

export interface McpServerView extends McpServer {
  /** Null while no session is open to ask. */
  readonly session: McpSessionState | null;
}

export interface McpView {
  readonly userFile: string;
  readonly project: ProjectFile | null;
  readonly servers: readonly McpServerView[];
  readonly errors: readonly Sentence[];
  readonly session: { readonly id: string; readonly title: string | null } | null;
  readonly logFile: string;
  /** The session has tools for scripts or for search, and can do neither. */
  readonly unreachable: boolean;
}

/** Whether the session should have the server's tools and has none: it connects, has failed or waits for a sign-in. */
export function awaitsTools({ enabled, session }: McpServerView): boolean {
  return enabled && session?.kind === "none";
}

export function toolCount(count: number, t: Translate): string {
  return count === 1 ? t("mcp.tool") : t("mcp.tools", { count });
}

export interface HooksView {
  readonly hooks: readonly HookRow[];
  readonly disabled: boolean;
  readonly userFile: string;
  readonly project: ProjectFile | null;
  readonly warnings: readonly Sentence[];
}

export interface InstructionFile {
  readonly kind: "context" | "system" | "append";
  readonly level: "user" | "folder" | "parent" | "project";
  readonly path: string;
  readonly content: string;
}

export interface InstructionFilesView {
  readonly folder: string;
  readonly files: readonly InstructionFile[];
  readonly missing: readonly ("system" | "append")[];
}

export interface SubagentFile {
  readonly name: string;
  readonly description: string | null;
  /** Null for all of the caller's. */
  readonly tools: readonly string[] | null;
  /** Null for the caller's. */
  readonly model: string | null;
  readonly level: ResourceScope;
  readonly path: string;
  /** The agent tool leaves it out. */
  readonly unreadable: boolean;
}

export interface SubagentFilesView {
  readonly userFolder: string;
  /** Null without a trusted project. */
  readonly projectFolder: string | null;
  readonly files: readonly SubagentFile[];
}
