// What the pages of designs and visuals have in common: the document around the agent's HTML, its colours, its answer.
import type { SchemeResponse } from "desktop-shell";
import type { DesignTheme } from "../../shared/design";

export const NOT_FOUND: SchemeResponse = { status: 404, headers: {}, body: "Not found" };
export const UNCACHED = { "X-Content-Type-Options": "nosniff", "Cache-Control": "no-store" };

const COLORS: Readonly<Record<string, readonly [light: string, dark: string]>> = {
  bg: ["#ffffff", "#0e0f13"],
  surface: ["#ffffff", "#1a1c23"],
  surface2: ["#f2f2f5", "#22252f"],
  text: ["#16171d", "#ecedf1"],
  muted: ["#555a66", "#a3a8b5"],
  faint: ["#636878", "#8c91a0"],
  border: ["#e4e4ea", "#2b2f3b"],
  accent: ["#6d28d9", "#a78bfa"],
  "accent-bg": ["rgba(124,58,237,0.09)", "rgba(167,139,250,0.14)"],
  ok: ["#15803d", "#4ade80"],
  warn: ["#a16207", "#fbbf24"],
  err: ["#dc2626", "#f87171"],
  info: ["#2563eb", "#60a5fa"],
};

const FONTS =
  '--font:system-ui,-apple-system,"Segoe UI","PingFang SC","Microsoft YaHei",sans-serif;' +
  '--mono:ui-monospace,"SF Mono",Consolas,monospace;';

/** The declarations of the variables that the agent is told of. */
export function themeVariables(theme: DesignTheme): string {
  const colors = Object.entries(COLORS).map(([name, [light, dark]]) => `--${name}:${theme === "dark" ? dark : light};`);
  return colors.join("") + FONTS;
}

/** A whole document works as `body` too: the parser folds its tags into these. */
export function htmlDocument(theme: DesignTheme | null, head: string, body: string): string {
  const root = theme ? `<html data-theme="${theme}">` : "<html>";
  return `<!doctype html>${root}<head><meta charset="utf-8">${head}</head><body>${body}</body></html>`;
}

interface SandboxedPage {
  readonly policy: string;
  /** Null: it follows the app's look. */
  readonly theme: DesignTheme | null;
  readonly style: string;
  readonly script: string;
  readonly html: string;
}

export function sandboxedPage({ policy, theme, style, script, html }: SandboxedPage): string {
  const head =
    `<meta http-equiv="Content-Security-Policy" content="${policy}">` +
    `<meta name="color-scheme" content="${theme ?? "light dark"}"><style>${style}</style><script>${script}</script>`;
  return htmlDocument(theme, head, html);
}

/** The sandbox stands in the header as well, for a page that is no frame. */
export function pageResponse(page: string | undefined, policy: string): SchemeResponse {
  if (page === undefined) return NOT_FOUND;
  const headers = {
    "Content-Type": "text/html; charset=utf-8",
    "Content-Security-Policy": `${policy}; sandbox allow-scripts`,
    // No content policy covers WebRTC, by which a page could send the folder's files to any server. Addresses are
    // left to the policy: a navigation that this list refuses would put an error page in the design's place.
    "Connection-Allowlist": '("*://*:*");webrtc=block',
    ...UNCACHED,
  };
  return { status: 200, headers, body: page };
}

/** The parts between the slashes; nothing when an escape is broken. */
export function decodedParts(path: string): string[] | undefined {
  try {
    return path.split("/").map(decodeURIComponent);
  } catch {
    return undefined;
  }
}
