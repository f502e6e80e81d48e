import type { FolderEntry, FolderListing } from "../../../shared/files";

/** By the folder's path; the session's folder has the empty one. */
export type Listings = ReadonlyMap<string, FolderListing>;

export type TreeLine =
  | { readonly kind: "entry"; readonly entry: FolderEntry; readonly depth: number }
  | { readonly kind: "more"; readonly folder: string; readonly count: number; readonly depth: number };

/** The tree from top to bottom. */
export function treeLines(listings: Listings, expanded: ReadonlySet<string>, folder = "", depth = 0): TreeLine[] {
  const listing = listings.get(folder);
  if (!listing) return [];
  const lines = listing.entries.flatMap((entry): TreeLine[] => [
    { kind: "entry", entry, depth },
    ...(isOpen(entry, expanded) ? treeLines(listings, expanded, entry.path, depth + 1) : []),
  ]);
  return listing.more > 0 ? [...lines, { kind: "more", folder, count: listing.more, depth }] : lines;
}

export function isOpen(entry: FolderEntry, expanded: ReadonlySet<string>): boolean {
  return entry.kind === "folder" && !entry.outside && expanded.has(entry.path);
}
