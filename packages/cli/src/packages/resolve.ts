// Works out from folders and settings lists which resources there are and which of them are on.
import { join, resolve } from "node:path";
import { Type } from "@sinclair/typebox";
import { Value } from "@sinclair/typebox/value";
import { isInside, kindOfPath, parseJson, readTextFileSync, realPath } from "@tolvan-ai/base";
import { expandHome } from "../environment";
import { BUILTIN, type ResourceKind, type ResourceScope } from "../shared/resource-kinds";
import { resourceFiles } from "./discover";
import { sourceKind } from "./sources";

export interface ResolvedResource {
  readonly path: string;
  readonly enabled: boolean;
  readonly metadata: {
    readonly scope: ResourceScope;
    readonly origin: "package" | "top-level";
    /** The declared package, "auto" for a conventional folder, or the settings entry. */
    readonly source: string;
    readonly baseDir?: string;
  };
}

interface Switch {
  readonly target: string;
  readonly on: boolean;
  /** Written without a sign. */
  readonly bare: boolean;
}

function switchesOf(list: readonly string[] = []): Switch[] {
  const switches = list.map((entry) => {
    const target = entry.replace(/^[+!-]/, "");
    return { target, on: !/^[!-]/.test(entry), bare: target === entry };
  });
  return switches.filter(({ target }) => target !== "");
}

const placeOf = (target: string, baseDir: string) => resolve(baseDir, expandHome(target));

function decision(switches: readonly Switch[], path: string, baseDir: string): boolean | undefined {
  return switches.findLast(({ target }) => isInside(placeOf(target, baseDir), path))?.on;
}

export function builtinResource(
  name: string,
  lists: Record<ResourceScope, readonly string[] | undefined>,
): ResolvedResource {
  const path = `${BUILTIN}${name}`;
  const choice = (scope: ResourceScope) => switchesOf(lists[scope]).findLast(({ target }) => target === path)?.on;
  const scope = choice("project") === undefined ? "user" : "project";
  return { path, enabled: choice(scope) ?? true, metadata: { scope, origin: "top-level", source: "builtin" } };
}

/**
 * The resources that belong to no package. Signed entries name resources too: switching a declared file replaces its
 * bare entry, and it must stay listed.
 */
export function topLevelResources(
  kind: ResourceKind,
  scope: ResourceScope,
  baseDir: string,
  list: readonly string[] | undefined,
): ResolvedResource[] {
  const switches = switchesOf(list).filter(({ target }) => !target.startsWith(BUILTIN));
  const places = [
    { source: "auto", place: join(baseDir, kind), bare: false },
    ...switches.map(({ target, bare }) => ({ source: target, place: placeOf(target, baseDir), bare })),
  ];
  return places.flatMap(({ source, place, bare }) =>
    // What was declared and is gone stays listed, or nobody would miss it.
    (bare && !kindOfPath(place) ? [place] : resourceFiles(kind, place)).map((path) => ({
      path,
      enabled: decision(switches, path, baseDir) ?? true,
      metadata: { scope, origin: "top-level", source, baseDir },
    })),
  );
}

const Manifest = Type.Object({ tolvan: Type.Record(Type.String(), Type.Unknown()) });
const Paths = Type.Array(Type.String());

/** What a package's manifest lists of a kind; without a list there, the folder of that name. */
function declaredPaths(kind: ResourceKind, folder: string): readonly string[] {
  try {
    const manifest = parseJson(readTextFileSync(join(folder, "package.json")));
    const paths = Value.Check(Manifest, manifest) && manifest.tolvan[kind];
    return Value.Check(Paths, paths) ? paths : [kind];
  } catch {
    return [kind];
  }
}

/** The resources of a package. A filter with bare entries takes only what they name. */
export function packageResources(
  kind: ResourceKind,
  { source, scope, baseDir }: { source: string; scope: ResourceScope; baseDir: string },
  filter: readonly string[] | undefined,
): ResolvedResource[] {
  const switches = switchesOf(filter);
  const byDefault = !switches.some(({ bare }) => bare);
  const [root, isUsersOwn] = [realPath(baseDir), sourceKind(source) === "local"];
  // A manifest or a link could else make any file of the user's a template or a skill, which is sent to the model.
  const files = declaredPaths(kind, baseDir)
    .flatMap((path) => resourceFiles(kind, resolve(baseDir, path)))
    .filter((path) => isUsersOwn || isInside(root, realPath(path)));
  return files.map((path) => ({
    path,
    enabled: decision(switches, path, baseDir) ?? byDefault,
    metadata: { scope, origin: "package", source, baseDir },
  }));
}
