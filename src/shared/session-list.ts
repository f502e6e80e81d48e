// What was archived, in the order in which it is listed.
import type { SessionSummary } from "./workspaces";

const JUST_NOW_MS = 60_000;

interface Archivable {
  readonly archivedAt: number | null;
}

export type RowTime = { readonly kind: "modified" | "archived"; readonly at: number } | { readonly kind: "archived-now" };

/** The archived ones among sessions or workspaces, the latest first. */
export function listArchived<Entry extends Archivable>(entries: readonly Entry[]): Entry[] {
  return entries.filter(({ archivedAt }) => archivedAt !== null).sort((a, b) => (b.archivedAt ?? 0) - (a.archivedAt ?? 0));
}

export function rowTime({ archivedAt, modified }: SessionSummary, now: number): RowTime {
  if (archivedAt === null) return { kind: "modified", at: modified };
  return now - archivedAt < JUST_NOW_MS ? { kind: "archived-now" } : { kind: "archived", at: archivedAt };
}
