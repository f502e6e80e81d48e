/** As many as the name of a file can hold, and more than any script needs. */
const MARKS = /[\p{M}\p{Cf}]{2,128}/gu;

/**
 * The text without what is piled up on a letter beyond measure. An engine takes the square of the marks on one letter to
 * lay them out: 40,000 would hold a page for seconds.
 */
export function withFewMarks(text: string): string {
  if (!/[\u0300-\uffff]/.test(text)) return text;
  let end = -1;
  return text.replace(MARKS, (marks, at: number) => {
    const kept = at === end ? "" : marks;
    end = at + marks.length;
    return kept;
  });
}
