// For fields that take a long paste as it is, where the message box makes a chip of it.
import { type ClipboardEvent, useRef } from "react";
import { foldPaste, quoted } from "./attachments";

/** `said` gives what counts as the user's words in the field's text, where that is not all: long pastes are quoted. */
export function usePasted() {
  const pastes = useRef<string[]>([]);
  return {
    onPaste({ currentTarget: field, clipboardData }: ClipboardEvent<HTMLTextAreaElement>): void {
      if (!foldPaste(clipboardData.getData("text/plain"))) return;
      const start = field.selectionStart;
      // A field that is nearly full takes less than all, and a full one nothing.
      const note = (event: Event) => {
        if (event instanceof InputEvent && event.inputType === "insertFromPaste")
          pastes.current.push(field.value.slice(start, field.selectionStart));
      };
      field.addEventListener("input", note, { once: true });
    },
    said(text: string): { readonly words?: string } {
      const kept = pastes.current.filter((paste) => text.includes(paste));
      const words = kept.reduce((told, paste) => told.replace(paste, () => `\n${quoted(paste)}\n`), text);
      return kept.length > 0 ? { words: words.trim() } : {};
    },
  };
}
