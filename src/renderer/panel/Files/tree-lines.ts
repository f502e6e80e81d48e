import type { FolderEntry, FolderListing } from "../../../shared/files";

/**
 * By the folder's place: the names that lead to its row, joined like a path; the session's folder has the empty one.
 * Below a link an entry's place is not its path, and one path can have many places.
 */
export type Listings = ReadonlyMap<string, FolderListing>;

interface EntryLine {
  readonly kind: "entry";
  readonly entry: FolderEntry;
  readonly place: string;
  readonly open: boolean;
  readonly depth: number;
}

export type TreeLine =
  EntryLine | { readonly kind: "more"; readonly folder: string; readonly count: number; readonly depth: number };

/** The tree from top to bottom. */
export function treeLines(listings: Listings, expanded: ReadonlySet<string>, folder = "", depth = 0): TreeLine[] {
  const listing = listings.get(folder);
  if (!listing) return [];
  const lines = listing.entries.flatMap((entry): TreeLine[] => {
    const place = folder === "" ? entry.name : `${folder}/${entry.name}`;
    const open = entry.kind === "folder" && !entry.outside && expanded.has(place);
    return [
      { kind: "entry", entry, place, open, depth },
      ...(open ? treeLines(listings, expanded, place, depth + 1) : []),
    ];
  });
  return listing.more > 0 ? [...lines, { kind: "more", folder, count: listing.more, depth }] : lines;
}
