// One design as one page, with the files that it links put inside.
import { posix } from "node:path";
import type { Design, DesignTheme } from "../../../shared/design";
import { type DesignFolder, FolderUnreachable, fileType } from "../design-folder";
import { standalonePage } from "../design-pages";
import { decodedParts } from "../sandboxed-page";

const INLINE_LIMIT = 50 * 1024 * 1024;
/** What a byte may come to as text. */
const BYTE_COST = 1.4;
/** A sheet grows by a third with each that it is packed into. */
const IMPORT_DEPTH = 3;

// No part of a tag may pass a "<": a page of openings that never close would take quadratic time.
const STYLESHEET = /<link(?=\s)(?=[^<>]*>)[^<>]*?\shref\s*=\s*(["'])files\/([^"'?#<>]+\.css)\1[^<>]*>/gi;
const MEDIA = /\smedia\s*=\s*(?:"[^"]*"|'[^']*'|[^\s"'<>]+)/i;
const SCRIPT =
  /<script(?=\s)(?=[^<>]*><\/script>)([^<>]*?)\ssrc\s*=\s*(["'])files\/([^"'?#<>]+\.m?js)\2([^<>]*)><\/script>/gi;
/** With its query, which would become a part of the data. Only where one file is named may the name hold blanks. */
const FILE_LINK =
  /(?<=(?:\b(?:src|href|poster)\s*=|\burl\()\s*["'])files\/([^"'?#<>]+)(?:\?[^"'#<>]*)?|(?<=["'(=\s])files\/([^"'()\s?#<>]+)(?:\?[^"'()\s#<>]*)?/g;
const CSS_URL = /url\(\s*(?:"([^"]*)"|'([^']*)'|([^\s"'()]+))\s*\)/gi;
const CSS_IMPORT = /@import\s*("[^"]*"|'[^']*')/gi;
const NOT_RELATIVE = /^(?:[a-z]+:|[/#]|$)/i;

type Files = Pick<DesignFolder, "read">;
type Take = (link: string) => Promise<Buffer | undefined>;

export async function htmlExport(design: Design, folder: Files, theme: DesignTheme): Promise<string> {
  return standalonePage(await inlineFiles(design.html, folder), design.title, design.kind === "deck", theme);
}

/** A file that cannot be read, or for which no room is left, stays a link. */
async function inlineFiles(html: string, folder: Files): Promise<string> {
  const take = fileTaker(folder, INLINE_LIMIT - html.length);
  const styled = await replaceAsync(html, STYLESHEET, async ([tag, , link = ""]) => {
    const css = (await take(link))?.toString();
    const media = MEDIA.exec(tag)?.[0] ?? "";
    return css === undefined ? css : `<style${media}>${rebased(css, link).replace(/<\/(?=style)/gi, "<\\/")}</style>`;
  });
  // A script that waits for the page would not do so inside it.
  let late = "";
  const scripted = await replaceAsync(styled, SCRIPT, async ([, before, , link = "", after]) => {
    const code = (await take(link))?.toString();
    if (code === undefined) return undefined;
    const script = `<script${before}${after}>${code.replace(/<\/(?=script)/gi, "<\\/")}</script>`;
    if (!/\s(?:defer|async)\b/i.test(`${before}${after}`)) return script;
    late += script;
    return "";
  });
  return inlineLinks(scripted + late, take);
}

/** `depth`: how many sheets import one another around the text. */
function inlineLinks(text: string, take: Take, depth = 0): Promise<string> {
  return replaceAsync(text, FILE_LINK, async ([, whole, link = whole ?? ""]) => {
    const isSheet = /\.css$/i.test(link);
    const bytes = isSheet && depth === IMPORT_DEPTH ? undefined : await take(link);
    if (!bytes) return undefined;
    const data = isSheet ? Buffer.from(await inlineLinks(rebased(bytes.toString(), link), take, depth + 1)) : bytes;
    return `data:${fileType(link).replace(/;.*/, "")};base64,${data.toString("base64")}`;
  });
}

/** A file that cannot be read stays a link. But a page without any of its files must not pass for saved. */
function leaveLinked(error: unknown): undefined {
  if (error instanceof FolderUnreachable) throw error;
  return undefined;
}

/** Gives a linked file's bytes while the room lasts. Each is read once, and paid for at every link. */
function fileTaker(folder: Files, room: number): Take {
  const known = new Map<string, Buffer | undefined>();
  let left = room;
  return async (link) => {
    const path = decodePath(link);
    if (path === undefined) return undefined;
    const bytes = known.has(path) ? known.get(path) : await folder.read(path).catch(leaveLinked);
    const taken = bytes && bytes.length * BYTE_COST <= left ? bytes : undefined;
    known.set(path, taken);
    left -= (taken?.length ?? 0) * BYTE_COST;
    return taken;
  };
}

/** What a style sheet links is relative to the sheet; inside the page it has to be relative to the page. */
function rebased(css: string, sheet: string): string {
  const folder = sheet.slice(0, sheet.lastIndexOf("/") + 1);
  return css
    .replace(CSS_IMPORT, "@import url($1)")
    .replace(CSS_URL, (whole, double?: string, single?: string, bare?: string) => {
      const target = (double ?? single ?? bare ?? "").trim();
      if (NOT_RELATIVE.test(target)) return whole;
      const path = decodePath(folder + target)?.replace(/[%"'() ]/g, (sign) => `%${sign.charCodeAt(0).toString(16)}`);
      return `url("files/${path ?? target}")`;
    });
}

/** Nothing for a path that is broken, empty, or leads out of the folder. */
function decodePath(link: string): string | undefined {
  const parts = decodedParts(link);
  const path = parts && posix.join(".", ...parts).replace(/\/$/, "");
  return path === undefined || /^\.\.?(\/|$)/.test(path) ? undefined : path;
}

/** One match after the other. Where `replace` gives nothing, the match stays. */
async function replaceAsync(
  text: string,
  pattern: RegExp,
  replace: (match: RegExpExecArray) => Promise<string | undefined>,
): Promise<string> {
  let [result, end] = ["", 0];
  for (const match of text.matchAll(pattern)) {
    result += text.slice(end, match.index) + ((await replace(match)) ?? match[0]);
    end = match.index + match[0].length;
  }
  return result + text.slice(end);
}
