// A canvas as a folder of plain files: a manifest, and one page for each design.
import { realpath, stat } from "node:fs/promises";
import { join } from "node:path";
import { Type } from "@sinclair/typebox";
import { Value } from "@sinclair/typebox/value";
import { isInside, readRegularFile, tryParseJson, UserError } from "@tolvan-ai/base";
import {
  type ArtboardPlaces,
  artboardKey,
  artboardsOf,
  CANVAS_REACH,
  DESIGN_HTML_LIMIT,
  DESIGN_NAME_PATTERN,
  type Design,
  VIEWPORTS,
} from "../../../shared/design";
import { keyed, list, matching, oneOf } from "../../../shared/schema";
import { DESIGN_FILE_LIMIT } from "../design-folder";
import { ARTBOARD_KEY_LIMIT, DESIGN_HEAD, designViewports, MAX_DESIGNS, summarize } from "../designs";

/**
 * Both names are exported for callers; nothing in this module joins them to a path. `canvasFiles`
 * and the readers work with names relative to a canvas folder that the caller has already chosen.
 */
export const PROJECT_DESIGN_FOLDER = "design";
export const CANVAS_FOLDER = "canvas.tolvan-design";
const MANIFEST_FILE = "manifest.json";
const MANIFEST_VERSION = 1;
/**
 * Counts the characters taken from a title. A number such as `-2` is added after the cut, so a
 * whole name can be a little longer.
 */
const NAME_FROM_TITLE_LIMIT = 48;

/**
 * Shape that a manifest must have before any of it is used. The pattern for `file` is the design
 * name pattern without its last character, with `\.html$` put on. That works only while the name
 * pattern ends in a single `$`.
 */
const CanvasManifest = Type.Object({
  version: Type.Literal(MANIFEST_VERSION),
  designs: list(
    Type.Object({
      ...DESIGN_HEAD,
      viewports: list(oneOf(VIEWPORTS), VIEWPORTS.length),
      file: matching(`${DESIGN_NAME_PATTERN.slice(0, -1)}\\.html$`),
    }),
    MAX_DESIGNS,
  ),
  places: keyed(0, ARTBOARD_KEY_LIMIT, Type.Object({ x: Type.Number(), y: Type.Number(), user: Type.Boolean() })),
});

export interface Canvas {
  readonly designs: readonly Design[];
  readonly places: ArtboardPlaces;
}

/** A file's text by its name in the folder. */
type Reader = (name: string) => Promise<string>;

/** The folder's files by their names, the manifest first. */
export function canvasFiles({ designs, places }: Canvas): Map<string, string> {
  // `file` is derived from the name here, but `readCanvas` goes by the `file` it finds in the
  // manifest and does not work it out again from `name`.
  const manifest = {
    version: MANIFEST_VERSION,
    designs: designs.map(({ name, title, kind, viewports }) => ({
      name,
      title,
      kind,
      viewports,
      file: `${name}.html`,
    })),
    places: manifestPlaces(designs, places),
  };
  // A Map keeps the order of insertion, which is what puts the manifest first. Names have to be
  // distinct by now: of two designs with the same name, the later page would replace the earlier
  // one under the same key.
  const files = new Map([[MANIFEST_FILE, `${JSON.stringify(manifest, null, "\t")}\n`]]);
  for (const { name, html } of designs) files.set(`${name}.html`, html);
  return files;
}

/**
 * Keeps a place only if one of the designs has that artboard and neither coordinate is further
 * than `CANVAS_REACH` from zero; exactly at the reach still counts. Writing and reading both pass
 * through here, so stale keys are dropped in either direction. The entry is rebuilt from its three
 * fields, which leaves out any others.
 */
function manifestPlaces(designs: readonly Design[], places: ArtboardPlaces): ArtboardPlaces {
  const keys = new Set(designs.map(summarize).flatMap(artboardsOf).map(artboardKey));
  return Object.fromEntries(
    Object.entries(places)
      .filter(([key, { x, y }]) => keys.has(key) && Math.max(Math.abs(x), Math.abs(y)) <= CANVAS_REACH)
      .map(([key, { x, y, user }]) => [key, { x, y, user }]),
  );
}

/** Names may repeat in what it gives. */
export async function readCanvas(read: Reader): Promise<Canvas> {
  // The second handler turns a failed read into `undefined`, so a manifest that cannot be read
  // ends in the same message as a text for which `tryParseJson` gives `undefined`.
  const manifest = await read(MANIFEST_FILE).then(tryParseJson, () => undefined);
  if (manifest === undefined) throw new UserError({ key: "failure.noCanvas", values: { file: MANIFEST_FILE } });
  // Any departure from the schema lands here, not just another version number.
  if (!Value.Check(CanvasManifest, manifest))
    throw new UserError({ key: "failure.canvasVersion", values: { file: MANIFEST_FILE, version: MANIFEST_VERSION } });
  const designs: Design[] = [];
  for (const { name, title, kind, viewports, file } of manifest.designs) {
    // Unlike the manifest, a page that cannot be read lets its own error through. The whole read
    // then fails, and no partial canvas is returned.
    const html = await read(file);
    if (html === "" || html.length > DESIGN_HTML_LIMIT)
      throw new Error(`${file} is empty or longer than ${DESIGN_HTML_LIMIT} characters.`);
    designs.push({
      name,
      title,
      kind,
      html,
      viewports: designViewports(kind, viewports.length ? viewports : undefined),
    });
  }
  return { designs, places: manifestPlaces(designs, manifest.places) };
}

/** Reads a folder that came with a clone: a link there must not hand the agent a file from elsewhere. */
export function folderReader(folder: string): Reader {
  return async (name) => {
    // Links are resolved on both sides before they are compared. If the folder itself were left
    // unresolved, one that is reached through a link would seem to contain none of its own files.
    // A name with `..` in it is caught by the same comparison.
    const file = await realpath(join(folder, name));
    const facts = await stat(file);
    if (!facts.isFile() || !isInside(await realpath(folder), file)) throw new Error(`${name} is not a file.`);
    // The size is looked at first, so that a huge file is refused before its bytes are loaded.
    if (facts.size > DESIGN_FILE_LIMIT) throw new Error(`${name} is too large.`);
    return (await readRegularFile(file, DESIGN_FILE_LIMIT)).toString();
  };
}

/** Renames the designs whose names are in use. Their places go with them. */
export function withFreeNames(canvas: Canvas, inUse: readonly string[]): Canvas {
  // Grows with each design, so the names given here also differ from one another. With `a` in use,
  // a design `a` titled "Home" becomes `home`; a later design already called `home` with the same
  // title then becomes `home-2`.
  const taken = new Set(inUse);
  const renamed = new Map<string, string>();
  const designs = canvas.designs.map((design) => {
    const name = taken.has(design.name) ? designName(design.title, taken) : design.name;
    taken.add(name);
    if (name !== design.name) renamed.set(design.name, name);
    return { ...design, name };
  });
  // The part of a key before its first slash is taken as the design's name. It is looked up once,
  // by the old name, so with `a` now `home` and `home` now `home-2`, a key of `a` stops at `home`.
  const moved = (key: string) => key.replace(/^[^/]*/, (name) => renamed.get(name) ?? name);
  const places = Object.entries(canvas.places).map(([key, place]) => [moved(key), place]);
  return { designs, places: Object.fromEntries(places) };
}

/**
 * Makes a name from a title: "Café Menu!" is lowered, its accent split off, and each run of other
 * characters made one dash, giving `cafe-menu-` and, once trimmed, `cafe-menu`. A title with no
 * Latin letter or digit leaves nothing and becomes `visual`. `taken` is not changed, so the caller
 * has to add the result before asking for another name.
 */
export function designName(title: string, taken: ReadonlySet<string>): string {
  const dashed = title
    .toLowerCase()
    .normalize("NFKD")
    .replace(/[^a-z0-9]+/g, "-");
  const stem = dashed.replace(/^-|-$/g, "").slice(0, NAME_FROM_TITLE_LIMIT) || "visual";
  let name = stem;
  for (let number = 2; taken.has(name); number++) name = `${stem}-${number}`;
  return name;
}
