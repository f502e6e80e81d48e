/** The sentence of anything that was thrown. */
export function errorMessage(error: unknown): string {
  // Not by its code: the system also says ENOSPC when it has run out of file watchers.
  if (error instanceof Error && /^(ENOSPC: no space|EDQUOT)/.test(error.message))
    return "The disk is full. Free some space, then try again.";
  return error instanceof Error ? error.message : String(error);
}
