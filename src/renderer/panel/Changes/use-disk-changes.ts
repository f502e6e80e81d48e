import { type RefObject, useEffect, useRef } from "react";
import { useFilesWatch } from "../../files/files-watch";

/** A read looks at every file: while the folder keeps changing, the pane rests this many times as long as it reads. */
const REST = 3;

/** Reads again after a change in the session's folder, such as a save in another editor. */
export function useDiskChanges(sessionId: string, readMs: RefObject<number>, reload: () => void): void {
  const due = useRef<number | undefined>(undefined);
  useFilesWatch(sessionId, () => {
    due.current ??= window.setTimeout(() => {
      due.current = undefined;
      reload();
    }, REST * readMs.current);
  });
  useEffect(() => () => window.clearTimeout(due.current), []);
}
