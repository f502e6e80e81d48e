// Ties the text area to its draft: the text, the caret, and edits that the user did not type.
import { type SyntheticEvent, useEffect, useLayoutEffect, useRef, useState } from "react";
import { keepsKeys } from "../../pane-keyboard";
import { type DraftKey, draftOf, onMention, updateDraft, useDraft } from "../drafts";
import type { TextEdit } from "./mentions";
import { rewrite } from "./rewrite";

/** What is being typed in or answered: the box does not take the keyboard from there. */
const OCCUPIED = "input, textarea, [contenteditable], dialog, [role=dialog], [role=menu]";

/** A dock that has `replaced` the box gives its place back to whoever writes there, until the user has answered. */
export function useMessageText(key: DraftKey, waiting: boolean, replaced: boolean) {
  const ref = useRef<HTMLTextAreaElement>(null);
  const { text, attachments } = useDraft(key);
  const [caret, setCaret] = useState(text.length);
  // A new record each time, so that the same place can be asked for twice.
  const [placed, place] = useState({ caret, focus: false });
  const [stays, setStays] = useState(false);
  if (stays !== (replaced && (stays || text !== ""))) setStays(!stays);

  // In this order: only in a field that has the focus can a change be undone.
  useLayoutEffect(() => {
    if (placed.focus) ref.current?.focus();
  }, [placed]);
  useLayoutEffect(() => {
    if (ref.current) rewrite(ref.current, text);
  }, [text]);
  useLayoutEffect(() => {
    ref.current?.setSelectionRange(placed.caret, placed.caret);
    setCaret(placed.caret);
  }, [placed]);

  useEffect(() => {
    return onMention(key, () => {
      const [field, { text: next }] = [ref.current, draftOf(key)];
      setStays(true);
      // Where only the keyboard comes back, the user goes on at the place that they left.
      place({ caret: field?.value === next ? field.selectionStart : next.length, focus: true });
    });
  }, [key]);

  useLayoutEffect(() => {
    const { activeElement } = document;
    if (!waiting && !activeElement?.closest(OCCUPIED) && !keepsKeys(activeElement)) ref.current?.focus();
  }, [waiting]);

  function setText(next: string): void {
    updateDraft(key, (draft) => ({ ...draft, text: next }));
  }

  function edit(next: TextEdit): void {
    setText(next.text);
    place({ caret: next.caret, focus: true });
  }

  function onSelect({ currentTarget }: SyntheticEvent<HTMLTextAreaElement>): void {
    setCaret(currentTarget.selectionStart);
  }

  function onChange(event: SyntheticEvent<HTMLTextAreaElement>): void {
    setText(event.currentTarget.value);
    onSelect(event);
  }

  return {
    text,
    caret,
    attachments,
    edit,
    hidden: replaced && !stays,
    field: { ref, defaultValue: text, onChange, onSelect },
  };
}
