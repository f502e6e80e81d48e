// The difference between two texts of one file.

// The differ blocks the event loop while it works.
const TIME_LIMIT_MS = 200;

async function hunksOf(before: string, after: string) {
  const { structuredPatch } = await import("diff");
  const found = structuredPatch("", "", before, after, "", "", { context: 3, timeout: TIME_LIMIT_MS });
  return found?.hunks;
}

/**
 * The difference of two texts as a unified patch without the file's name. Absent when the texts differ too much to
 * compare in time.
 */
export async function unifiedPatch(before: string, after: string): Promise<string | undefined> {
  const hunks = await hunksOf(before, after);
  if (!hunks) return undefined;
  const range = (start: number, count: number) => `${count === 0 ? start - 1 : start},${count}`;
  const body = hunks.flatMap((hunk) => [
    `@@ -${range(hunk.oldStart, hunk.oldLines)} +${range(hunk.newStart, hunk.newLines)} @@`,
    ...hunk.lines,
  ]);
  return `${body.join("\n")}\n`;
}

/** Counts added and removed lines. Texts that differ too much to compare in time count as replaced whole. */
export async function countChangedLines(
  before: string,
  after: string,
): Promise<{ additions: number; deletions: number }> {
  const hunks = await hunksOf(before, after);
  const lineCount = (text: string) => text.match(/\n|[^\n]$/g)?.length ?? 0;
  if (!hunks) return { additions: lineCount(after), deletions: lineCount(before) };
  const marked = (mark: string) => hunks.flatMap((hunk) => hunk.lines).filter((line) => line.startsWith(mark)).length;
  return { additions: marked("+"), deletions: marked("-") };
}
