// One file of the session's folder: in the editor when it is a text, else as a preview.
import { memo, useState } from "react";
import { flushSync } from "react-dom";
import type { OpenFile } from "../../../shared/session";
import { updateFilesView, useFilesView } from "../../files/files-view";
import { useT } from "../../i18n";
import { focusPane, requestPane } from "../../pane-keyboard";
import { Beside, Button, Dot, Note, useReport } from "../../ui";
import { CodeEditor } from "../CodeEditor";
import type { PaneHost } from "../panes";
import { markLine } from "./marks";
import { useFile, type ViewedFile } from "./use-file";
import { ViewBody } from "./ViewBody";
import { ViewerBar } from "./ViewerBar";
import "./FileViewer.css";

interface FileViewerProps {
  readonly sessionId: string;
  /**
   * Carries `path`, the `lines` to mark and reach, and `seq`. A changed `seq` makes the viewer
   * take over `lines` again, even when the path stays the same.
   */
  readonly target: OpenFile;
  /** Rises when the file changed on disk. */
  readonly version: number;
  /** The transcript item by which the latest turn edited the file. */
  readonly editId: string | null;
  /** That item's turn, when it is a turn's record of its files. */
  readonly editTurnId: string | null;
  /**
   * When true, both ways of opening the external editor are handed down as null, and the bar and
   * the body leave out their buttons for it.
   */
  readonly remote: boolean;
  readonly host: PaneHost;
}

/**
 * `useFile` reads the file and holds its state against the draft, and this component picks the
 * notes and the body that go with that state. The marked lines live here because the bar needs
 * them for its mention and the editor both draws and changes them.
 */
export const FileViewer = memo(function FileViewer(props: FileViewerProps) {
  const { sessionId, target, version, editId, editTurnId, remote, host } = props;
  const { path, lines, seq } = target;
  const t = useT();
  const report = useReport();
  const file = useFile(sessionId, path, version);
  // The mark remembers the `seq` it was made for. Marks set in the editor keep the current `seq`,
  // so they outlast a new read of the file.
  const [mark, setMark] = useState({ seq, lines });
  // Replaced while rendering, so that the old marks are not painted against the new target. The
  // comparison ends it: after one repeat the two numbers agree, and without it the render would
  // loop.
  if (mark.seq !== seq) setMark({ seq, lines });
  const { dismissed } = useFilesView(sessionId);
  // A dismissal holds for one edit. If item "a" was dismissed for this path and the latest edit is
  // "b", the ids differ and the note shows again.
  const edit = editId === dismissed.get(path) ? null : editId;
  const { view } = file;
  // Null for a preview, for a missing file and before the first read. The editor then gets an
  // empty text and an empty base, and appears just when a view is there and edits are unsaved.
  const text = view?.kind === "text" ? view : null;

  function openInEditor(line: number | null): void {
    requestPane("files.openInEditor", { sessionId, path, line, root: "folder" }).catch(report);
  }

  // A file that is no text shows through ViewBody, and the editor joins it below if there is a
  // draft. A deleted file with a draft gets its note and the editor, without the body. A text with
  // no hash is read-only unless a draft exists.
  return (
    <div className="file-viewer">
      <ViewerBar
        sessionId={sessionId}
        target={target}
        file={file}
        marked={mark.lines}
        edited={edit !== null}
        host={host}
        onOpenInEditor={remote ? null : () => openInEditor(mark.lines?.start ?? null)}
      />
      {file.conflict && <ConflictNote file={file} />}
      {file.gone && <GoneNote file={file} />}
      {edit !== null && <EditedNote sessionId={sessionId} path={path} itemId={edit} turnId={editTurnId} />}
      {!text && !file.gone && (
        <ViewBody
          view={view?.kind === "text" ? null : view}
          path={path}
          onOpenInEditor={remote ? null : () => openInEditor(null)}
          onFirstLines={file.showFirstLines}
        />
      )}
      {/* Edits whose file is gone, or is no text any more, stay within reach. */}
      {(text || (view && file.unsaved)) && (
        <CodeEditor
          sessionId={sessionId}
          path={path}
          text={text?.text ?? ""}
          base={text?.hash ?? ""}
          readOnly={!text?.hash && !file.unsaved}
          marked={mark.lines}
          scrollTo={lines?.start ?? null}
          seq={seq}
          onMark={(line, extend) => setMark({ seq, lines: markLine(mark.lines, line, extend) })}
          onSave={file.save}
        />
      )}
      {text?.head && <p className="file-viewer-cut help">{t("files.firstLines")}</p>}
      {view && "cut" in view && view.cut && <p className="file-viewer-cut help">{t("files.textCut")}</p>}
    </div>
  );
});

/** For a button that goes with its note: the text takes the keyboard from it. */
function answer(act: () => void): void {
  // The note has to leave the page before the focus moves. Without `flushSync` React could draw
  // later, and the focused button would vanish after `focusPane` had run.
  flushSync(act);
  focusPane();
}

/**
 * Shows while the draft's base differs from the hash on disk, or after a refused write. Reloading
 * drops the draft. Keeping moves the draft's base to the version on view, which ends the conflict
 * and lets the next save go over that version.
 */
function ConflictNote({ file }: { file: ViewedFile }) {
  const t = useT();
  return (
    <Note kind="asks" className="file-viewer-note">
      {t("files.changedOnDisk")}
      <Beside>
        <Button onClick={() => answer(file.dropEdits)}>{t("files.reloadFile")}</Button>
        <Button onClick={() => answer(file.keepEdits)}>{t("files.keepEdits")}</Button>
      </Beside>
    </Note>
  );
}

/**
 * Offers no button for putting the file back, as the ordinary save does that: with the file gone,
 * `useFile` sends a null base. Dropping the draft ends the `gone` state, and ViewBody then says
 * that the file is missing.
 */
function GoneNote({ file }: { file: ViewedFile }) {
  const t = useT();
  return (
    <Note kind="asks" className="file-viewer-note">
      <p>{t("files.missing")}</p>
      {t("files.putBack")}
      <Beside>
        <Button onClick={() => answer(file.dropEdits)}>{t("files.dropEdits")}</Button>
      </Beside>
    </Note>
  );
}

interface EditedNoteProps {
  readonly sessionId: string;
  readonly path: string;
  /**
   * What a dismissal stores, so that a later edit with another id is announced again.
   */
  readonly itemId: string;
  readonly turnId: string | null;
}

function EditedNote({ sessionId, path, itemId, turnId }: EditedNoteProps) {
  const t = useT();
  const report = useReport();
  // With a turn id the comparison is that turn's own. Without one it falls back to git's
  // uncommitted changes, and `fromFolder` is true.
  function seeChange(): void {
    requestPane("files.openComparison", {
      sessionId,
      path,
      source: turnId === null ? { kind: "git", scope: { kind: "uncommitted" } } : { kind: "turn", turnId },
      fromFolder: turnId === null,
    }).catch(report);
  }
  // Builds a new Map instead of changing the one in the view, which others may still hold and
  // compare by identity. A path has one entry, so this id replaces an earlier one.
  function dismiss(): void {
    updateFilesView(sessionId, (view) => ({ ...view, dismissed: new Map(view.dismissed).set(path, itemId) }));
  }
  const actions = (
    <>
      <Button variant="quiet" onClick={seeChange}>
        {t("files.seeChange")}
      </Button>
      <Button variant="quiet" onClick={() => answer(dismiss)}>
        {t("common.dismiss")}
      </Button>
    </>
  );
  return (
    <Note className="file-viewer-note" mark={<Dot tone="info" />} actions={actions}>
      {t("files.justEdited")}
    </Note>
  );
}
