import type { FolderEntry, FolderListing } from "../../../shared/files";

/**
 * By the folder's place: the names that lead to its row, joined like a path; the session's folder has the empty one.
 * Below a link an entry's place is not its path, and one path can have many places.
 */
export type Listings = ReadonlyMap<string, FolderListing>;

export interface Tree {
  readonly listings: Listings;
  readonly expanded: ReadonlySet<string>;
  /** The paths of the files with unsaved edits. */
  readonly edited: readonly string[];
}

interface EntryLine {
  readonly kind: "entry";
  readonly entry: FolderEntry;
  readonly place: string;
  readonly open: boolean;
  /** The file, or one in the closed folder, has unsaved edits. */
  readonly unsaved: boolean;
  readonly depth: number;
}

export type TreeLine =
  EntryLine | { readonly kind: "more"; readonly folder: string; readonly count: number; readonly depth: number };

const TOP = { place: "", path: "", depth: 0 };

/** The tree from top to bottom. */
export function treeLines(tree: Tree, { place: folder, path, depth } = TOP): TreeLine[] {
  const { listings, expanded, edited } = tree;
  const listing = listings.get(folder);
  if (!listing) return [];
  const unlisted = edited.filter(
    (file) => isBelow(file, path) && !listing.entries.some((entry) => file === entry.path || isBelow(file, entry.path)),
  );
  const lines = [...listing.entries, ...unlisted.map((file) => goneFile(file, path))].flatMap((entry): TreeLine[] => {
    const place = folder === "" ? entry.name : `${folder}/${entry.name}`;
    const open = entry.kind === "folder" && !entry.outside && expanded.has(place);
    const unsaved = edited.some((file) => file === entry.path || (!open && isBelow(file, entry.path)));
    return [
      { kind: "entry", entry, place, open, unsaved, depth },
      ...(open ? treeLines(tree, { place, path: entry.path, depth: depth + 1 }) : []),
    ];
  });
  return listing.more > 0 ? [...lines, { kind: "more", folder, count: listing.more, depth }] : lines;
}

function isBelow(file: string, folder: string): boolean {
  return folder === "" || file.startsWith(`${folder}/`);
}

/** The row by which the user still gets at the edits of a file that was deleted, maybe with its folder. */
function goneFile(path: string, folder: string): FolderEntry {
  const name = folder === "" ? path : path.slice(folder.length + 1);
  return { name, path, kind: "file", status: null, ignored: false, outside: false };
}
