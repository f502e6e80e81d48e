/*
 * Turns a window's address fragment into its route, with the plain main window for whatever it
 * does not recognise.
 */
import { SETTINGS_PAGES } from "../../shared/settings";
import type { ShellView } from "../history";

export type WindowRoute =
  | { readonly kind: "main"; readonly start: ShellView | null }
  | { readonly kind: "session" | "panel"; readonly sessionId: string };

/** What a window is for, as the fragment of its address (with its "#") says. */
export function windowKind(fragment: string): WindowRoute {
  // Without a match, `kind` is undefined and `value` empty, so each test below fails and `start`
  // becomes null. "#panel=" is such a case, as at least one character must follow the "=".
  const [, kind, value = ""] = /^#(\w+)=(.+)$/.exec(fragment) ?? [];
  if (kind === "session" || kind === "panel") return { kind, sessionId: decodeURIComponent(value) };
  if (kind === "settings" && (value === "extensions" || value === "mcp")) {
    return { kind: "main", start: { kind: "extensions", tab: value === "mcp" ? "mcp" : "packages" } };
  }
  if (kind === "settings" && value === "servers") return { kind: "main", start: { kind: "servers" } };
  const page = SETTINGS_PAGES.find((name) => kind === "settings" && name === value);
  return { kind: "main", start: page ? { kind: "settings", page } : null };
}
