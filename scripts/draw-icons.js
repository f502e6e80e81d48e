// Draws resources/icons from the logo. Run it after changing src/shared/logo.ts; it needs "chromium" on the path.
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { bundleForNode } from "./lib/bundle.js";
import { ROOT, run } from "./lib/project.js";

const SIZES = { app: 256, "tray-16": 16, "tray-32": 32 };

const scratch = mkdtempSync(join(tmpdir(), "tolvan-icons-"));
await bundleForNode({ logo: join(ROOT, "src/shared/logo.ts") }, scratch, scratch);
writeFileSync(join(scratch, "package.json"), '{"type":"module"}');
/** @type {typeof import("../src/shared/logo")} */
const { LOGO_LAYERS, LOGO_SPACE, logoScale } = await import(pathToFileURL(join(scratch, "logo.js")).href);

const layers = LOGO_LAYERS.map(({ name, outline, from, to, stops }) => {
  const colors = stops.map(
    ({ at, color, opacity = 1 }) => `<stop offset="${at}" stop-color="${color}" stop-opacity="${opacity}"/>`,
  );
  return `<linearGradient id="${name}" gradientUnits="userSpaceOnUse" x1="${from[0]}" y1="${from[1]}" x2="${to[0]}" y2="${to[1]}">
    ${colors.join("")}</linearGradient><polygon points="${outline.join(" ")}" fill="url(#${name})"/>`;
});

mkdirSync(join(ROOT, "resources", "icons"), { recursive: true });
for (const [name, size] of Object.entries(SIZES)) {
  const seen = LOGO_SPACE / logoScale(size);
  const edge = (LOGO_SPACE - seen) / 2;
  const drawing = join(scratch, `${name}.svg`);
  const frame = `width="${size}" height="${size}" viewBox="${edge} ${edge} ${seen} ${seen}"`;
  writeFileSync(drawing, `<svg xmlns="http://www.w3.org/2000/svg" ${frame}>${layers.join("")}</svg>`);
  run("chromium", [
    "--headless",
    ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
    "--disable-background-networking",
    "--default-background-color=00000000",
    `--user-data-dir=${join(scratch, "profile")}`,
    `--window-size=${size},${size}`,
    `--screenshot=${join(ROOT, "resources", "icons", `${name}.png`)}`,
    drawing,
  ]);
}
rmSync(scratch, { recursive: true });
