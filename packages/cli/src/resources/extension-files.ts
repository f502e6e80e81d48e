// Imports an installed extension, written in TypeScript or JavaScript.
import { isRecord, MAX_FILE_BYTES, readTextFile } from "@tolvan-ai/base";
import type { ExtensionFactory } from "../api/extension-api";

let packageExports: object = {};

/** Sets what an extension gets when it imports this package. The entry hands it down: importing it here is a circle. */
export function offerToExtensions(offered: object): void {
  packageExports = offered;
}

/** Loads an extension's file and gives its factory. It is read anew each time, so that a reload runs what was edited. */
export async function importExtension(path: string): Promise<ExtensionFactory> {
  const { createJiti } = await import("jiti");
  // An extension lies outside the application, where these could not be found.
  const virtualModules = {
    "@tolvan-ai/cli": packageExports,
    "@tolvan-ai/ai": await import("@tolvan-ai/ai"),
    "@sinclair/typebox": await import("@sinclair/typebox"),
  };
  // The file cache would lie in the shared temporary folder, where another user could put code.
  const jiti = createJiti(path, { moduleCache: false, fsCache: false, virtualModules });
  const loaded = await jiti.evalModule(await readTextFile(path, MAX_FILE_BYTES), {
    filename: path,
    async: true,
    forceTranspile: true,
  });
  const factory = isRecord(loaded) ? loaded["default"] : loaded;
  if (typeof factory !== "function") throw new Error("The extension's default export is not a function.");
  return (api) => factory(api);
}
