// Draws the windows' icon, which a start needs before anything else. Run it after changing src/shared/logo.ts.
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { bundleForNode } from "./lib/bundle.js";
import { ROOT } from "./lib/project.js";

const scratch = mkdtempSync(join(tmpdir(), "tolvan-icons-"));
await bundleForNode({ logo: join(ROOT, "src/main/support/logo-png/index.ts") }, scratch, scratch);
writeFileSync(join(scratch, "package.json"), '{"type":"module"}');
/** @type {typeof import("../src/main/support/logo-png")} */
const { logoPng } = await import(pathToFileURL(join(scratch, "logo.js")).href);
writeFileSync(join(ROOT, "resources", "icons", "app.png"), logoPng(256, "small"));
rmSync(scratch, { recursive: true });
