/** The name of a file or folder, whichever platform wrote its path; the whole text for a root. */
export function lastSegment(path: string): string {
  return path.split(/[\\/]/).findLast(Boolean) ?? path;
}
