// How a server's state reads and looks.
import { awaitsTools, type McpServerView, type McpView, toolCount } from "../../../shared/extensions";
import type { Translate } from "../../../shared/strings";
import type { DotTone, Tone } from "../../ui";

/**
 * Being switched off outranks the lack of a session, so a disabled server never shows a tool
 * count. Any session kind other than "tools" reads as having no tools.
 */
export function stateText({ enabled, session }: McpServerView, t: Translate): string {
  if (!enabled) return t("mcp.disabled");
  if (!session) return t("mcp.noSession");
  return session.kind === "tools" ? toolCount(session.count, t) : t("mcp.noTools");
}

export function scopeText({ scope, override }: McpServerView, t: Translate): string {
  if (scope === "project") return t("mcp.scopeProject");
  return t(override ? "mcp.scopeOverridden" : "mcp.scopeGlobal");
}

/**
 * Tests in the same order as `stateText`, so that dot and words agree.
 */
export function stateDot({ enabled, session }: McpServerView): DotTone {
  if (!enabled) return "hollow";
  if (!session) return "plain";
  return session.kind === "tools" ? "ok" : "yours";
}

/**
 * Waiting for tools is asked first, or an enabled server with a session could show "ok" too early.
 */
export function stateBadge(server: McpServerView): Tone | undefined {
  if (awaitsTools(server)) return "warn";
  return server.enabled && server.session ? "ok" : undefined;
}

/**
 * The words are joined without quotes, so the result is for reading and can't be split back
 * reliably.
 */
export function transportText({ spec }: McpServerView): string {
  return spec.kind === "http" ? spec.url : [spec.command, ...spec.args].join(" ");
}

/**
 * `view.session` comes first because the other sentences name that session.
 */
export function sessionLine(server: McpServerView, view: McpView, t: Translate): string {
  if (!view.session) return t("mcp.sessionNone");
  const session = view.session.title ?? t("session.untitled");
  if (!server.enabled) return t("mcp.sessionDisabled", { session });
  if (server.session?.kind === "tools") return t("mcp.sessionTools", { session, count: server.session.count });
  return t("mcp.sessionNoTools", { session });
}
