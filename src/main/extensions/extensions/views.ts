// From what the runtime resolves to the rows of the page.
import { basename, dirname, join } from "node:path";
import { isRecord, readTextFile, tryParseJson } from "@tolvan-ai/base";
import {
  type ConfiguredPackage,
  loadSkills,
  loadTemplates,
  type ResolvedResource,
  type ResolvedResources,
  sourceKind,
} from "@tolvan-ai/cli";
import {
  BUILTIN,
  type BuiltinView,
  type NamedResource,
  type PackageRef,
  type PackageView,
  type PromptView,
  RESOURCE_KINDS,
  type ResourceKind,
  type ResourceOrigin,
  type SkillView,
} from "../../../shared/extensions";

/**
 * Source and scope must both match, because the user's and the project's settings can declare the
 * same source. Each declaration then gets its own files, with their own switches.
 */
export function belongsTo({ metadata }: ResolvedResource, { source, scope }: PackageRef): boolean {
  return metadata.origin === "package" && metadata.source === source && metadata.scope === scope;
}

/**
 * A package that is declared but not installed still gets a view, with null for its path, version
 * and commit. The commit is asked for only when an installed package comes from git. Resources are
 * grouped in the order of RESOURCE_KINDS and keep the resolver's order within a kind.
 */
export async function describePackage(
  { source, scope, filtered, installedPath }: ConfiguredPackage,
  resolved: ResolvedResources,
  commitOf: (folder: string) => Promise<string | null>,
): Promise<PackageView> {
  const kind = sourceKind(source);
  return {
    source,
    scope,
    kind,
    filtered,
    installedPath: installedPath ?? null,
    version: installedPath ? await versionOf(installedPath) : null,
    commit: installedPath && kind === "git" ? await commitOf(installedPath) : null,
    resources: RESOURCE_KINDS.flatMap((kind) =>
      resolved[kind]
        .filter((resource) => belongsTo(resource, { source, scope }))
        .map(({ path, enabled }) => ({ kind, path, name: resourceName(kind, path), enabled })),
    ),
  };
}

async function versionOf(folder: string): Promise<string | null> {
  // A package need not have a manifest.
  const manifest = await readTextFile(join(folder, "package.json")).then(tryParseJson, () => undefined);
  // A failed read has become undefined by now, so it ends as null here, as does a version that is
  // not a string.
  return isRecord(manifest) && typeof manifest["version"] === "string" ? manifest["version"] : null;
}

/** Files such as "index.ts" and "SKILL.md" are told apart by their folder. */
function resourceName(kind: ResourceKind, path: string): string {
  const [folder, file] = [basename(dirname(path)), basename(path)];
  // An extension at "lint/index.ts" is shown as "lint/index.ts", but one at "extensions/lint.ts"
  // only as "lint.ts", since the common folder would tell nothing.
  if (kind === "extensions" && folder !== "extensions") return `${folder}/${file}`;
  return kind === "skills" && file === "SKILL.md" ? folder : file;
}

export function readBuiltins(extensions: readonly ResolvedResource[]): BuiltinView[] {
  return extensions
    .filter(({ path }) => path.startsWith(BUILTIN))
    .map(({ path, enabled, metadata: { scope } }) => ({ name: path.slice(BUILTIN.length), enabled, scope }));
}

/**
 * Each resource is loaded by itself, so that every skill found can carry the origin and the switch
 * of the resource it came from. One resource may give several rows or none, and switching one of
 * them means switching `resource`, not `path`.
 */
export function readSkills(resources: readonly ResolvedResource[], cwd: string, agentDir: string): SkillView[] {
  const skills = resources.flatMap((resource) =>
    loadSkills({ cwd, agentDir, skillPaths: [resource.path], includeDefaults: false }).skills.map((skill) => ({
      name: skill.name,
      description: skill.description,
      path: skill.filePath,
      resource: resource.path,
      origin: originOf(resource),
      enabled: resource.enabled,
      modelInvocation: !skill.disableModelInvocation,
    })),
  );
  return withShadows(skills);
}

/** One that cannot be read stays listed, so that it can be opened and mended. */
export function readPrompts(resources: readonly ResolvedResource[]): PromptView[] {
  const prompts = resources.map((resource) => {
    // When nothing loads, `template` is undefined: the row then has an empty description and no
    // argument hint. For this reason the name comes from the file and not from the template.
    const [template] = loadTemplates([resource.path]).prompts;
    return {
      name: basename(resource.path).replace(/\.md$/i, ""),
      description: template?.description ?? "",
      argumentHint: template?.argumentHint ?? null,
      path: resource.path,
      origin: originOf(resource),
      enabled: resource.enabled,
    };
  });
  return withShadows(prompts);
}

/**
 * Only a package's origin carries its source. For the others the source serves just to tell
 * "auto", which becomes "folder", from the rest, which becomes "settings".
 */
function originOf({ metadata: { origin, source, scope } }: ResolvedResource): ResourceOrigin {
  if (origin === "package") return { kind: "package", source, scope };
  return { kind: source === "auto" ? "folder" : "settings", scope };
}

/**
 * Rows must come in order of precedence, as the first enabled one of a name wins. With three rows
 * named "plan", of which the second is disabled, the first two get null and the third gets the
 * origin of the first. A disabled row neither shadows nor is shadowed.
 */
function withShadows<Row extends Omit<NamedResource, "shadowedBy">>(rows: readonly Row[]) {
  const winners = new Map<string, ResourceOrigin>();
  return rows.map((row) => {
    const shadowedBy = (row.enabled && winners.get(row.name)) || null;
    if (row.enabled && !shadowedBy) winners.set(row.name, row.origin);
    return { ...row, shadowedBy };
  });
}
