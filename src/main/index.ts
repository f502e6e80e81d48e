// The program's entry point.
import { join } from "node:path";
import { createAppShell, startApp } from "./app";
import { surviveCrashes } from "./frame/crashes";

const built = join(import.meta.dirname, "..");

/** Exported so that a test or benchmark in this process can drive the very program that ships. */
export const shell = createAppShell({
  appFolder: join(built, ".."),
  pagesFolder: join(built, "renderer"),
  // There is no installer: this entry always runs from a checkout.
  installed: false,
});

surviveCrashes();
await startApp(shell, { bridge: join(built, "preload", "index.js") });
