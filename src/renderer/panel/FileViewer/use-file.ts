// A file as it was last read, and saving the user's edits over exactly the version that they started from.
import { useEffect, useEffectEvent, useState } from "react";
import type { FileView } from "../../../shared/files";
import { draftOf, dropDraft, keepDraft, saveDraft, useDraftBase, useSaving } from "../../files/file-drafts";
import { request } from "../../request";
import { useReport } from "../../ui";
import { diskText } from "../CodeEditor";

export interface ViewedFile {
  /** Null until the first answer; it stays while the file is read again. */
  readonly view: FileView | null;
  readonly unsaved: boolean;
  readonly saving: boolean;
  /** The disk changed under the edits, and the user has not said which holds. */
  readonly conflict: boolean;
  /** The file was deleted under the edits. A save puts it back. */
  readonly gone: boolean;
  readonly canSave: boolean;
  readonly save: () => void;
  readonly dropEdits: () => void;
  readonly keepEdits: () => void;
  readonly showFirstLines: () => void;
}

/** Reads again whenever `version` changes. */
export function useFile(sessionId: string, path: string, version: number): ViewedFile {
  const report = useReport();
  const [view, setView] = useState<FileView | null>(null);
  const [head, setHead] = useState(false);
  const [refused, setRefused] = useState(false);
  const [savesAgain, setSavesAgain] = useState(false);
  const base = useDraftBase(sessionId, path);
  if (base === null && refused) setRefused(false);
  const saving = useSaving(sessionId, path);

  // A read that overlaps a save could answer with the text from before it: none runs during one, and one follows it.
  useEffect(() => {
    if (saving) return;
    let latest = true;
    request("files.read", { sessionId, path, head }).then((read) => latest && setView(read), report);
    return () => {
      latest = false;
    };
  }, [sessionId, path, head, version, saving, report]);

  const hash = view?.kind === "text" ? view.hash : null;
  const conflict = base !== null && hash !== null && !saving && (base !== hash || refused);
  const gone = base !== null && view?.kind === "missing";
  const canSave = base !== null && (hash !== null || gone) && !saving && !conflict;

  async function write(text: string, over: string): Promise<string | null> {
    const result = await request("files.write", { sessionId, path, text, base: gone ? null : over });
    // The user's answer to a refusal is about the version that shows, so that must be the disk's by then.
    if (result.kind !== "saved") setView(await request("files.read", { sessionId, path, head }));
    setRefused(result.kind !== "saved");
    if (result.kind !== "saved") return null;
    setView({ kind: "text", size: text.length, text, head: false, hash: result.hash });
    return result.hash;
  }

  function save(): void {
    // On a server a save takes a while, and what was typed meanwhile is to be saved too.
    if (saving) setSavesAgain(true);
    if (!canSave) return;
    saveDraft(sessionId, path, write).catch((error: unknown) => {
      setRefused(false);
      report(error);
    });
  }
  const saveAgain = useEffectEvent(save);
  useEffect(() => {
    if (saving || !savesAgain) return;
    setSavesAgain(false);
    saveAgain();
  }, [saving, savesAgain]);

  function keepEdits(): void {
    const draft = draftOf(sessionId, path);
    if (draft && view?.kind === "text" && view.hash !== null) {
      keepDraft(sessionId, path, { ...draft, saved: diskText(view.text).doc, base: view.hash });
    }
    setRefused(false);
  }

  return {
    view,
    unsaved: base !== null,
    saving,
    conflict,
    gone,
    canSave,
    save,
    keepEdits,
    dropEdits: () => dropDraft(sessionId, path),
    showFirstLines: () => setHead(true),
  };
}
