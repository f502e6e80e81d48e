// How a workspace is shown: its name, icon and colour.
import { startOf } from "@tolvan-ai/base/portable";
import { lastSegment } from "./last-segment";

export const WORKSPACE_NAME_LIMIT = 80;

export interface WorkspaceLook {
  readonly name: string;
  readonly icon: string;
  readonly color: string;
}

export const WORKSPACE_COLORS = ["#7C3AED", "#0E7490", "#BE185D", "#15803D", "#A16207", "#6B7280"] as const;

/** Offered as an icon besides the first letter of the name. */
export const WORKSPACE_SYMBOLS = ["▤", "⎇", "✦", "◎"] as const;

/** The name of a workspace for which none was chosen yet. */
export function nameOfFolder(folder: string): string {
  return startOf(lastSegment(folder), WORKSPACE_NAME_LIMIT);
}

/** The icon of a workspace for which none was chosen: the name's first character, never half of one. */
export function initialOf(name: string): string {
  const [first = ""] = name;
  return first.toUpperCase();
}

/** The colour of a workspace for which none was chosen: always the same for the same id. */
export function defaultColor(id: string): string {
  let hash = 0;
  for (let index = 0; index < id.length; index++) hash = (hash * 31 + id.charCodeAt(index)) >>> 0;
  return WORKSPACE_COLORS[hash % WORKSPACE_COLORS.length] ?? WORKSPACE_COLORS[0];
}
