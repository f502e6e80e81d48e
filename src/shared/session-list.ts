// What was archived, in the order in which it is listed.

type Archived<Entry> = Entry & { readonly archivedAt: number };

/** The archived ones among sessions or workspaces, the latest first. */
export function listArchived<Entry extends { readonly archivedAt: number | null }>(
  entries: readonly Entry[],
): Archived<Entry>[] {
  return entries
    .filter((entry): entry is Archived<Entry> => entry.archivedAt !== null)
    .sort((a, b) => b.archivedAt - a.archivedAt);
}
