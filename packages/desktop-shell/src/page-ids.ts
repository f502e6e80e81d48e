let lastId = 0;

/** One count for the pages of windows, views and drawings. */
export function nextPageId(): number {
  return ++lastId;
}
