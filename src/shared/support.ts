// What the About and Report pages show: tools, releases, updates and problem reports.
import type { Maker } from "@tolvan-ai/base/portable";
import type { PermissionsView } from "./settings";

export type ToolState =
  /** `detail` is a version line or a path; `managed` tells the copy that comes with Tolvan. */
  | { readonly kind: "found"; readonly detail: string; readonly managed: boolean }
  /** "silent" is there, but did not tell its version in time. */
  | { readonly kind: "missing" | "silent" | "unneeded" };

export interface ToolCheck {
  readonly tool: "shell" | "git" | "ripgrep" | "fd" | "pdftotext" | "gh";
  /** Only the shell has one of its own. */
  readonly name: string | null;
  readonly optional: boolean;
  readonly state: ToolState;
}

export interface Release {
  readonly version: string;
  readonly date: string | null;
  /** Markdown. */
  readonly body: string;
}

export interface AboutInfo {
  readonly version: string;
  readonly agentVersion: string;
  readonly agentDir: string;
  readonly sessionsDir: string;
  readonly tools: readonly ToolCheck[];
  readonly sandbox: PermissionsView["sandbox"];
  readonly releases: readonly Release[];
  readonly offline: boolean;
  readonly links: Pick<Maker, "site" | "repository">;
  /** Null where this platform has no update feed. */
  readonly feedHost: string | null;
}

export type NoUpdates = "unpackaged" | "offline" | "platform";

export type UpdateState =
  | { readonly kind: "unavailable"; readonly reason: NoUpdates }
  | { readonly kind: "idle"; readonly checkedAt: number | null }
  | { readonly kind: "checking" }
  | { readonly kind: "downloading"; readonly version: string; readonly percent: number; readonly notes: string | null }
  | { readonly kind: "ready"; readonly version: string; readonly notes: string | null; readonly date: string | null }
  | { readonly kind: "failed"; readonly message: string; readonly checkedAt: number };

export interface ReportInfo {
  /** Null while no gateway is set up. */
  readonly host: string | null;
  readonly offline: boolean;
  /** The open ones, the most recently active first. */
  readonly sessions: readonly { readonly id: string; readonly title: string | null; readonly model: string | null }[];
  readonly crash: { readonly at: string; readonly message: string } | null;
  readonly extensionErrors: number;
}

export interface ReportDraft {
  readonly sessionId: string | null;
  readonly description: string;
  readonly conversation: "transcript" | "summary" | "none";
  readonly summary: string | null;
}

export interface ReportFile {
  readonly name: string;
  readonly contentType: string;
  readonly text: string;
}

export interface ReportBundle {
  readonly id: string;
  readonly files: readonly ReportFile[];
}

const RELEASE_HEADING = /^## \[([^\]]+)\](?:\s+-\s+(\S+))?/;

/** The releases of a file in the Keep a Changelog form, in its order and without what is unreleased. */
export function parseChangelog(text: string, limit: number): Release[] {
  const sections: { version: string; date: string | null; lines: string[] }[] = [];
  for (const line of text.split(/\r?\n/)) {
    const [, version, date = null] = RELEASE_HEADING.exec(line) ?? [];
    if (version === undefined) sections.at(-1)?.lines.push(line);
    else sections.push({ version, date, lines: [] });
  }
  return sections
    .filter(({ version }) => version.toLowerCase() !== "unreleased")
    .slice(0, limit)
    .map(({ version, date, lines }) => ({ version, date, body: lines.join("\n").trim() }));
}
