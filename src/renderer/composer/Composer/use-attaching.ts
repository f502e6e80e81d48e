// The ways by which files reach a draft: the picker, the clipboard, and a drop anywhere in the window.

import { errorMessage } from "@tolvan-ai/base/portable";
import { type ChangeEvent, type ClipboardEvent, useEffect, useEffectEvent, useRef, useState } from "react";
import { joinSentences } from "../../../shared/strings";
import { useT } from "../../i18n";
import { type Attachment, foldPaste, readFiles } from "../attachments";
import { type DraftKey, updateDraft } from "../drafts";

const REFUSALS = {
  "too-large": "composer.tooLarge",
  "not-text": "composer.notText",
  unreadable: "composer.unreadable",
} as const;

/** Attaches picked, pasted and dropped files. `showFailure` gets each batch's refusals, an empty text for none. */
export function useAttaching(key: DraftKey, waiting: boolean, showFailure: (text: string) => void) {
  const t = useT();
  const input = useRef<HTMLInputElement>(null);
  const dragging = useFileDrop((files) => !waiting && attach(files));

  function add(added: readonly Attachment[]): void {
    updateDraft(key, (draft) => ({ ...draft, attachments: [...draft.attachments, ...added] }));
  }

  function attach(files: Iterable<File>): void {
    readFiles(files).then(
      ({ attached, failed }) => {
        add(attached);
        showFailure(joinSentences(failed.map(({ name, reason }) => t(REFUSALS[reason], { name }))));
      },
      (failure: unknown) => showFailure(errorMessage(failure)),
    );
  }

  function onPaste(event: ClipboardEvent): void {
    const carried = [...event.clipboardData.files];
    const files = carried.length > 0 && holdsWords(event.clipboardData) ? [] : carried;
    const folded = files.length > 0 ? null : foldPaste(event.clipboardData.getData("text/plain"));
    if (folded) add([folded]);
    else if (files.length > 0) attach(files);
    else return;
    event.preventDefault();
  }

  function onChange({ currentTarget }: ChangeEvent<HTMLInputElement>): void {
    attach(currentTarget.files ?? []);
    // Or the same file could not be picked twice in a row.
    currentTarget.value = "";
  }

  return {
    dragging: dragging && !waiting,
    onPaste,
    pick: () => input.current?.click(),
    picker: { ref: input, onChange },
  };
}

/** Spreadsheets and word processors add a picture of the copied text. What comes with a copied picture shows no words. */
function holdsWords(clipboard: DataTransfer): boolean {
  const page = new DOMParser().parseFromString(clipboard.getData("text/html"), "text/html");
  return clipboard.getData("text/plain").trim() !== "" && page.body.textContent.trim() !== "";
}

/** Whether files are being dragged over the window. */
function useFileDrop(onDrop: (files: Iterable<File>) => void): boolean {
  // Every element that the drag crosses reports its own entering and leaving.
  const [depth, setDepth] = useState(0);
  const drop = useEffectEvent(onDrop);
  useEffect(() => {
    const listening = new AbortController();
    function listen(
      type: "dragenter" | "dragleave" | "dragover" | "drop",
      hear: (files: Iterable<File>) => void,
    ): void {
      function onDrag(event: DragEvent): void {
        if (!event.dataTransfer?.types.includes("Files")) return;
        // A place that takes files itself has had these.
        const taken = event.defaultPrevented;
        event.preventDefault();
        hear(taken ? [] : event.dataTransfer.files);
      }
      window.addEventListener(type, onDrag, { signal: listening.signal });
    }
    listen("dragenter", () => setDepth((count) => count + 1));
    listen("dragleave", () => setDepth((count) => Math.max(0, count - 1)));
    listen("dragover", () => setDepth((count) => Math.max(1, count)));
    listen("drop", (files) => {
      setDepth(0);
      drop(files);
    });
    // An element that goes during the drag never reports its leaving; the pointer only moves again afterwards.
    window.addEventListener("pointermove", () => setDepth(0), { signal: listening.signal });
    return () => listening.abort();
  }, []);
  return depth > 0;
}
