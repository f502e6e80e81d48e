// The design skill, the design systems and the deck templates that ship beside the program.
import { readdir, realpath, stat } from "node:fs/promises";
import { join, relative, sep } from "node:path";
import { isInside, readRegularFile } from "@tolvan-ai/base";
import type { NamedExtension } from "@tolvan-ai/cli";
import type { Facts } from "desktop-shell";

/**
 * Locates the bundled design folder, offers the skill in it to the agent, and answers a path from
 * the model with a file's text or a folder's listing. Paths are resolved through links before they
 * are compared with the root, so what counts is where a path leads, not how it is spelled. An
 * unknown path fails with the full listing, from which the model can pick another.
 */
const RESOURCE_LIMIT = 200_000;

export function designResourceFolder(facts: Pick<Facts, "installed" | "resourcesFolder" | "appFolder">): string {
  return join(facts.installed ? facts.resourcesFolder : join(facts.appFolder, "resources"), "design");
}

export function designSkill(folder: string): NamedExtension {
  return {
    name: "desktop-design-skill",
    hidden: true,
    factory(api) {
      api.on("resources_discover", () => ({ skillPaths: [join(folder, "skill")] }));
    },
  };
}

/** A file's text, or a folder's listing. The path is the model's, and so are the failures. */
export async function readDesignResource(folder: string, path: string): Promise<string> {
  const root = await realpath(folder);
  // Backslashes count as separators, so \decks\a.html finds decks/a.html. An empty path joins to
  // the root itself, which ends in the listing of everything.
  const found = await realpath(join(root, path.replaceAll("\\", "/"))).catch(() => undefined);
  if (found === undefined) throw new Error(`There is no design resource ${path}. ${await listing(root, root)}`);
  if (!isInside(root, found)) throw new Error(`${path} is not a design resource.`);
  const facts = await stat(found);
  if (facts.isDirectory()) return listing(root, found);
  // Exactly 200,000 bytes still passes. The size is checked first so that the model is told the
  // limit.
  if (facts.size > RESOURCE_LIMIT) throw new Error(`${path} is larger than ${RESOURCE_LIMIT} bytes.`);
  return (await readRegularFile(found, RESOURCE_LIMIT)).toString();
}

async function listing(root: string, folder: string): Promise<string> {
  const paths = (await readdir(folder, { recursive: true, withFileTypes: true }))
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => relative(root, join(parentPath, name)).replaceAll(sep, "/"))
    .sort();
  return paths.length === 0 ? "There are no design resources." : `The design resources:\n${paths.join("\n")}`;
}
