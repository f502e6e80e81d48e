// The program's entry point.
import { join } from "node:path";
import { createAppShell, startApp } from "./app";

const built = join(import.meta.dirname, "..");

await startApp(createAppShell({ appFolder: join(built, ".."), pagesFolder: join(built, "renderer") }), {
  bridge: join(built, "preload", "index.js"),
});
