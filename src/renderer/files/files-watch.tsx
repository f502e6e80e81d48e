// The session's folder is watched for as long as some pane follows it.
import { useState } from "react";
import type { FolderChange, FolderWatchState } from "../../shared/files";
import { useT } from "../i18n";
import { useStreamUpdates } from "../streams";
import { useReport } from "../ui";
import "./files-watch.css";

/**
 * Returns null until the first snapshot arrives. Snapshots replace the state kept here, while each
 * later event goes straight to `onChange` and is not stored.
 */
export function useFilesWatch(sessionId: string, onChange: (change: FolderChange) => void): FolderWatchState | null {
  const report = useReport();
  const [watch, setWatch] = useState<FolderWatchState | null>(null);
  useStreamUpdates<FolderWatchState, FolderChange>(
    "files",
    sessionId,
    (update) => (update.kind === "snapshot" ? setWatch(update.snapshot) : onChange(update.event)),
    report,
  );
  return watch;
}

/**
 * A watch that is still null shows the ordinary footer: only an explicit `watching: false` says
 * that the folder is not watched. Remote sessions get no note.
 */
export function WatchNote({ watch, remote }: { watch: FolderWatchState | null; remote: boolean }) {
  const t = useT();
  if (remote) return null;
  const text = t(watch?.watching === false ? "files.notWatching" : "files.footer");
  return (
    <p className="files-watch-note cut" data-tip={text}>
      {text}
    </p>
  );
}
