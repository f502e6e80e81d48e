// Loads resources that are known by a name, of which the first wins.
import { errorMessage, readTextFileSync, samePath } from "@tolvan-ai/base";
import type { ResourceDiagnostic } from "../api/records";

/**
 * The order of `files` decides: the first file that gives a name keeps it. `read` may throw, and
 * that costs only its own file, which becomes a warning.
 */
export function loadNamed<Resource extends { name: string; filePath: string }>(
  what: string,
  files: readonly string[],
  read: (text: string, filePath: string) => Resource,
): { resources: Resource[]; diagnostics: ResourceDiagnostic[] } {
  const byName = new Map<string, Resource>();
  const diagnostics: ResourceDiagnostic[] = [];
  for (const path of files) {
    try {
      const resource = read(readTextFileSync(path), path);
      const winner = byName.get(resource.name);
      // The same file can be listed twice, and that repeat is dropped without a diagnostic.
      if (!winner) byName.set(resource.name, resource);
      else if (!samePath(winner.filePath, path)) {
        const message = `The ${what} "${resource.name}" is not used, because ${winner.filePath} has the same name.`;
        diagnostics.push({ type: "collision", message, path });
      }
    } catch (error) {
      diagnostics.push({ type: "warning", message: `The ${what} was not loaded: ${errorMessage(error)}`, path });
    }
  }
  // A Map keeps the order of insertion, so the resources come in the order of their winning files.
  return { resources: [...byName.values()], diagnostics };
}
