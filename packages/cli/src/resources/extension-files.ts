// Imports an installed extension, written in TypeScript or JavaScript.
import { readFile } from "node:fs/promises";
import { isRecord } from "@tolvan-ai/ai";
import type { ExtensionFactory } from "../api/extension-api";

/** Reads the file anew each time, so that a reload runs what was edited. */
export async function importExtension(path: string): Promise<ExtensionFactory> {
  const { createJiti } = await import("jiti");
  // An extension lies outside the application, where these could not be found.
  const virtualModules = {
    "@tolvan-ai/cli": await import("../index"),
    "@tolvan-ai/ai": await import("@tolvan-ai/ai"),
    "@sinclair/typebox": await import("@sinclair/typebox"),
  };
  // The file cache would lie in the shared temporary folder, where another user could put code.
  const jiti = createJiti(path, { moduleCache: false, fsCache: false, virtualModules });
  const loaded = await jiti.evalModule(await readFile(path, "utf8"), {
    filename: path,
    async: true,
    forceTranspile: true,
  });
  const factory = isRecord(loaded) ? loaded["default"] : loaded;
  if (typeof factory !== "function") throw new Error("The extension's default export is not a function.");
  return (api) => factory(api);
}
