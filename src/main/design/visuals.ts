// The addresses and pages of visuals. Any page can ask for any address, so none of them fails.
import type { SchemeResponse } from "desktop-shell";
import { DESIGN_HTML_LIMIT } from "../../shared/design";
import { VISUAL_PREFIX } from "../../shared/visual";
import REPORTER from "./in-page/visual?script";
import { decodedParts, pageResponse, sandboxedPage, themeVariables } from "./sandboxed-page";

const VISUAL_CSP =
  "default-src 'none'; script-src 'unsafe-inline'; style-src 'unsafe-inline'; img-src data: blob:; font-src data:; " +
  "media-src data: blob:; form-action 'none'; base-uri 'none'";

const GROUND =
  "html{background:var(--surface);color:var(--text);font:14px/1.55 var(--font)}body{margin:0;padding:16px}";

const THEME =
  `:root{${themeVariables("light")}color-scheme:light dark}` +
  `@media (prefers-color-scheme:dark){:root{${themeVariables("dark")}}}` +
  GROUND;

/** A visual counts on its card's type and margins, which a design's page lacks. Where they fit, they go with it. */
export function visualAsDesign(html: string): string {
  const grounded = `<style>${GROUND}</style>\n${html}`;
  return grounded.length <= DESIGN_HTML_LIMIT ? grounded : html;
}

export function visualTarget(address: string): { sessionId: string; itemId: string } | undefined {
  if (!address.startsWith(VISUAL_PREFIX)) return undefined;
  const [path = ""] = address.slice(VISUAL_PREFIX.length).split(/[?#]/, 1);
  const [sessionId, itemId, ...more] = decodedParts(path) ?? [];
  return sessionId && itemId && more.length === 0 ? { sessionId, itemId } : undefined;
}

function visualPage(html: string): string {
  return sandboxedPage({ policy: VISUAL_CSP, theme: null, style: THEME, script: REPORTER, html });
}

export function visualResponse(html: string | undefined): SchemeResponse {
  return pageResponse(html === undefined ? undefined : visualPage(html), VISUAL_CSP);
}
