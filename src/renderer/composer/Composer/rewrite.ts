/** The engine takes seconds to insert thousands of lines as if they were typed. */
const LONGEST_UNDONE = 20_000;
const LETTERS = new Intl.Segmenter();

/**
 * Changes what a text area holds as the user would, so that it can be undone. A value that is simply set leaves the
 * engine with steps for a text that has gone, and undoing them puts pieces of old messages into the new one.
 */
export function rewrite(field: HTMLTextAreaElement, text: string): void {
  const { value, selectionStart, selectionEnd } = field;
  if (value === text) return;
  const most = Math.min(value.length, text.length);
  let [same, after] = [0, 0];
  while (same < most && value[same] === text[same]) same++;
  while (after < most - same && value.at(-1 - after) === text.at(-1 - after)) after++;
  // The engine writes beside an emoji or an accented letter, not into it, so those change whole.
  const letters = LETTERS.segment(value);
  const last = letters.containing(value.length - after - 1);
  same = letters.containing(same)?.index ?? same;
  if (last) after = value.length - last.index - last.segment.length;
  if (document.activeElement === field && Math.max(value.length, text.length) <= LONGEST_UNDONE) {
    field.setSelectionRange(same, value.length - after);
    const inserted = text.slice(same, text.length - after);
    document.execCommand(inserted ? "insertText" : "delete", false, inserted);
  }
  if (field.value !== text) field.value = text;
  // The user may be typing behind the change, as when a message comes back into the box.
  const moved = (place: number) => (place < same ? place : Math.max(same, place + text.length - value.length));
  field.setSelectionRange(moved(selectionStart), moved(selectionEnd));
}
