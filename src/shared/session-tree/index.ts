// A session's history as a tree, and the rows that show it.
export type * from "./entries";
export type { ListedEntry, TreeViewRow } from "./layout";
export { branchStart, labelTime, nearestRow, TREE_FILTERS, treeRows } from "./rows";
