// The addresses of designs, and the document and headers of each. Any page can ask for any address, so none fails.
import type { SchemeResponse } from "desktop-shell";
import {
  type CanvasBoard,
  DESIGN_PREFIX,
  type DesignTheme,
  designAddress,
  isDesignName,
  MAX_SLIDES,
  SLIDE_HEIGHT,
  SLIDE_WIDTH,
  VIEWPORTS,
} from "../../shared/design";
import { fileType } from "./design-folder";
import designScript from "./in-page/design?script";
import {
  decodedParts,
  htmlDocument,
  NOT_FOUND,
  pageResponse,
  sandboxedPage,
  themeVariables,
  UNCACHED,
} from "./sandboxed-page";

/**
 * What a page can show. `CanvasBoard` brings the `slide` and `viewport` kinds that `viewOf` also
 * returns.
 */
export type DesignView =
  | CanvasBoard
  | { readonly kind: "present"; readonly design: string; readonly slide: number }
  | { readonly kind: "print"; readonly design: string };

export type DesignTarget =
  | { readonly kind: "file"; readonly token: string; readonly path: string }
  | { readonly kind: "page"; readonly token: string; readonly view: DesignView; readonly theme: DesignTheme };

/**
 * Both stand in for a slide number and lie outside the range from 1 to `MAX_SLIDES` that `viewOf`
 * lets through, so neither can be mistaken for a real slide.
 */
const NO_SLIDE = 0;
const ALL_SLIDES = -1;
const SLIDE_SIZE = `width:${SLIDE_WIDTH}px;height:${SLIDE_HEIGHT}px`;

/**
 * The `!important` lets the black ground fill the window although `slideStyle` fixes `html` to the
 * size of a slide. The body's corner is moved to the middle and then pulled back by half its own
 * size, which centres it. `:where` adds no specificity, so a design's own `body` background wins.
 */
const PRESENT_STYLE =
  "html{width:100%!important;height:100%!important;background:#000!important}" +
  `body{position:absolute;left:50%;top:50%;${SLIDE_SIZE};transform:translate(-50%,-50%)}` +
  // A slide without a ground of its own would show its dark words on the black.
  ":where(body){background:Canvas}";

/**
 * The slide is not checked here; an address with one out of range is refused when `designTarget`
 * reads it.
 */
export function presentUrl(token: string, name: string, slide: number, theme: DesignTheme): string {
  return designAddress(token, name, `slide=${slide}&present=1&theme=${theme}`);
}

export function printUrl(token: string, name: string, theme: DesignTheme): string {
  return designAddress(token, name, `print=1&theme=${theme}`);
}

/**
 * Cuts off the fragment, then the query, and decodes what is left. In that order an encoded `%23`
 * or `%3F` stays part of a file's name. An address that cannot be read gives `undefined` and does
 * not throw.
 */
export function designTarget(address: string): DesignTarget | undefined {
  if (!address.startsWith(DESIGN_PREFIX)) return undefined;
  const [located = ""] = address.slice(DESIGN_PREFIX.length).split("#", 1);
  const [pathText = "", queryText = ""] = located.split("?", 2);
  const [token, name, ...rest] = decodedParts(pathText) ?? [];
  if (!token || !name) return undefined;
  // Anything after the second part makes this a file's address, so a design may itself be called
  // `files` as long as nothing follows it. `files/` with an empty rest names neither.
  if (rest.length > 0) {
    const path = rest.join("/");
    return name === "files" && path ? { kind: "file", token, path } : undefined;
  }
  const query = new URLSearchParams(queryText);
  const view = isDesignName(name) ? viewOf(name, query) : undefined;
  return view && { kind: "page", token, view, theme: query.get("theme") === "dark" ? "dark" : "light" };
}

/**
 * The order decides when several parameters are present: print, then viewport, then slide.
 * `present` matters only together with a valid slide.
 */
function viewOf(design: string, query: URLSearchParams): DesignView | undefined {
  if (query.get("print") === "1") return { kind: "print", design };
  const viewport = VIEWPORTS.find((known) => known === query.get("viewport"));
  if (viewport) return { kind: "viewport", design, viewport };
  // A missing parameter is `null`, which `Number` turns into 0, so it fails the lower bound. Text
  // that is no number becomes `NaN` and fails the integer test, as 2.5 does.
  const slide = Number(query.get("slide"));
  if (!Number.isInteger(slide) || slide < 1 || slide > MAX_SLIDES) return undefined;
  return { kind: query.get("present") === "1" ? "present" : "slide", design, slide };
}

/**
 * Limits a page to inline code and the files under its own token. Encoding the token keeps a space
 * or semicolon in it from ending the source or the directive, and the closing slash makes the
 * source cover everything below that folder.
 */
function designCsp(token: string): string {
  const files = `${DESIGN_PREFIX}${encodeURIComponent(token)}/files/`;
  return (
    `default-src 'none'; script-src 'unsafe-inline' ${files}; style-src 'unsafe-inline' ${files}; ` +
    `img-src data: blob: ${files}; font-src data: ${files}; media-src data: blob: ${files}; connect-src ${files}; ` +
    "form-action 'none'; base-uri 'none'"
  );
}

function themeStyle(theme: DesignTheme): string {
  return `:root{${themeVariables(theme)}color-scheme:${theme}}body{margin:0}`;
}

function slideStyle(slide: number): string {
  if (slide === NO_SLIDE) return "";
  const sized = `${SLIDE_SIZE};overflow:hidden;box-sizing:border-box`;
  // The page has the size of a slide and a break follows each section, so a deck prints one slide
  // to a page. `DesignRenderer.pdf` relies on this when it asks for the page size from the CSS.
  if (slide === ALL_SLIDES)
    return `@page{size:${SLIDE_WIDTH}px ${SLIDE_HEIGHT}px;margin:0}section[data-slide]{${sized};break-after:page}`;
  // The number of the slide does not appear in this style. A section stays hidden until it carries
  // `data-tolvan-shown`, which has to be set from outside the style.
  return (
    `html,body{${SLIDE_SIZE};overflow:hidden}section[data-slide]{${sized}}` +
    "section[data-slide]:not([data-tolvan-shown]){display:none!important}"
  );
}

/**
 * The braces give `shownView` a block of its own: the design script can read it, but it does not
 * clash with a name that the design declares.
 */
function pageScript(slide: number, present: boolean): string {
  return `{const shownView=${JSON.stringify({ slide, present })};${designScript}}`;
}

function slideOf(view: DesignView): number {
  if (view.kind === "viewport") return NO_SLIDE;
  return view.kind === "print" ? ALL_SLIDES : view.slide;
}

export function designPage(html: string, token: string, view: DesignView, theme: DesignTheme): string {
  const [slide, present] = [slideOf(view), view.kind === "present"];
  // `PRESENT_STYLE` comes last because it builds on the slide's style and overrides its size for
  // `html`.
  const style = themeStyle(theme) + slideStyle(slide) + (present ? PRESENT_STYLE : "");
  return sandboxedPage({ policy: designCsp(token), theme, style, script: pageScript(slide, present), html });
}

/** The page of an export, which opens without the app. A deck's slides stand one under another. */
export function standalonePage(html: string, title: string, deck: boolean, theme: DesignTheme): string {
  // The ampersand has to be escaped first, or the one in `&lt;` would be escaped again: `A<B`
  // would read `A&lt;B` in the title. A deck gets the style for all slides, as the one for a
  // single slide would hide each section without the mark.
  const head =
    '<meta name="viewport" content="width=device-width, initial-scale=1">' +
    `<title>${title.replaceAll("&", "&amp;").replaceAll("<", "&lt;")}</title>` +
    `<style>${themeStyle(theme)}${slideStyle(deck ? ALL_SLIDES : NO_SLIDE)}</style>`;
  return htmlDocument(theme, head, html);
}

/**
 * `token` has to be the one that the page was built with, since the policy names that token's
 * files.
 */
export function designPageResponse(page: string | undefined, token: string): SchemeResponse {
  return page === undefined ? NOT_FOUND : pageResponse(page, designCsp(token));
}

export function designFileResponse(bytes: Uint8Array | undefined, path: string): SchemeResponse {
  // Only missing bytes count as not found; an empty file is still an object and is answered with
  // 200.
  if (!bytes) return NOT_FOUND;
  const headers = {
    "Content-Type": fileType(path),
    // Opened as a document of its own, a file runs no script.
    "Content-Security-Policy": "default-src 'none'; style-src 'unsafe-inline'; img-src data:; sandbox",
    // A sandboxed page has no origin to name; the token is what keeps others out.
    "Access-Control-Allow-Origin": "*",
    ...UNCACHED,
  };
  return { status: 200, headers, body: bytes };
}
