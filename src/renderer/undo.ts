/**
 * React writes each change into a text area's default value as well. That ends what the engine would undo at once, and
 * Ctrl+Z takes back letter by letter. Only the first default value, before the area is on the page, has an effect; the
 * caret, which the engine leaves in front of it, goes behind what the user has begun to write.
 */
export function keepTypingTogether(): void {
  const { prototype } = HTMLTextAreaElement;
  const original = Object.getOwnPropertyDescriptor(prototype, "defaultValue");
  if (!original?.set) return;
  const { set } = original;
  Object.defineProperty(prototype, "defaultValue", {
    ...original,
    set(this: HTMLTextAreaElement, text: string) {
      if (this.isConnected) return;
      set.call(this, text);
      this.setSelectionRange(text.length, text.length);
    },
  });
}
