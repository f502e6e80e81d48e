// Shows what undoing a turn would restore and what it would not, and undoes it when the user agrees.

import { type ReactNode, useCallback, useState } from "react";
import type { UndoPreview, UndoResult } from "../../shared/session";
import { joinSentences } from "../../shared/strings";
import { focusMessageBox } from "../composer/drafts";
import { useT } from "../i18n";
import { request } from "../request";
import { Button, Dialog, Lines, Note, Spinner, useAction, useLoaded } from "../ui";
import "./UndoDialog.css";

/**
 * Looked up by the reason with which the undo itself came back, so each reason that `UndoResult`
 * can carry needs an entry here.
 */
const REFUSALS = {
  running: "turn.refused.running",
  "not-found": "turn.refused.notFound",
  "already-undone": "turn.refused.alreadyUndone",
  "later-turn": "turn.refused.laterTurn",
  "changed-on-disk": "turn.refused.changedOnDisk",
  "not-undoable": "turn.refused.notUndoable",
  "design-later-turn": "turn.refused.designLaterTurn",
} as const;
/**
 * For a preview that already rules the undo out. It shows as a warning and the undo button is
 * never offered, whereas `REFUSALS` answers an attempt.
 */
const PREVIEW_REFUSALS = {
  blocked: "undo.nothingBlocked",
  running: "undo.nothingRunning",
  "already-undone": "undo.nothingUndone",
} as const;
/**
 * Keyed by what the turn did to the file, with the text for the opposite: a file that it added is
 * removed, one that it deleted is recreated.
 */
const RESTORES = { added: "undo.removed", modified: "undo.restored", deleted: "undo.recreated" } as const;
/**
 * Why a single file stays as it is. Such a file does not by itself stop the undo of the others;
 * `preview.refusal` decides that.
 */
const BLOCKS = { "later-turn": "undo.laterTurn", "no-version": "undo.noVersion" } as const;

type Refusal = Extract<UndoResult, { kind: "refused" }>;

interface UndoDialogProps {
  readonly sessionId: string;
  readonly turnId: string;
  readonly onClose: () => void;
}

/**
 * Loads the preview first, offers the undo only if that has no refusal, and closes itself only
 * after a successful undo. A refused undo leaves the dialog open, with the same preview sorted
 * anew around the paths that stopped it.
 */
export function UndoDialog({ sessionId, turnId, onClose }: UndoDialogProps) {
  const t = useT();
  // Keeps the loader the same function between renders; it changes only with the session or the
  // turn.
  const loaded = useLoaded(
    useCallback(() => request("session.undoPreview", { sessionId, turnId }), [sessionId, turnId]),
  );
  // Nothing sets this back to null, so after a refusal the undo button stays away until the dialog
  // is opened again.
  const [refused, setRefused] = useState<Refusal | null>(null);
  const { run, busy, error } = useAction();
  const failure = loaded.error ?? error;
  // Any failure, of the loading or of the undo, hides the preview, and `canUndo` turns false with
  // it.
  const preview = failure === null ? loaded.value : undefined;
  // While the preview loads, `undefined === null` is false, so nobody can undo before seeing what
  // it would do.
  const canUndo = preview?.refusal === null && !refused;

  // A refusal is an ordinary result and not an exception: it is kept in state, and `onClose` is
  // not reached.
  async function undo(): Promise<void> {
    const result = await request("session.undoTurn", { sessionId, turnId });
    if (result.kind !== "undone") return setRefused(result);
    onClose();
    // The button that opened the dialog goes with the undo, and what comes next is to ask again.
    focusMessageBox(sessionId);
  }

  // The first button reads as cancel only while there is something to cancel. `busy` blocks a
  // second press while the first undo is under way.
  const footer = (
    <>
      <Button data-autofocus onClick={onClose}>
        {t(canUndo ? "common.cancel" : "common.close")}
      </Button>
      {canUndo && (
        <Button variant="danger" disabled={busy} onClick={() => run(undo)}>
          {t("turn.undo")}
        </Button>
      )}
    </>
  );
  return (
    <Dialog wide className="undo-dialog" title={t("undo.title")} footer={footer} onClose={onClose}>
      {!preview && failure === null && <Spinner />}
      {failure !== null && <Note kind="err">{failure}</Note>}
      {refused && (
        <Note kind="err">{t(REFUSALS[refused.reason], { files: refused.paths.join(t("common.comma")) })}</Note>
      )}
      {preview?.refusal && <Note kind="warn">{t(PREVIEW_REFUSALS[preview.refusal])}</Note>}
      {preview && <Preview preview={preview} canUndo={canUndo} refused={refused} />}
    </Dialog>
  );
}

interface PreviewProps {
  readonly preview: UndoPreview;
  readonly canUndo: boolean;
  /** Names what stopped the undo itself, and stands above with its reason. */
  readonly refused: Refusal | null;
}

/**
 * Splits files and designs into those that come back and those that do not. The titles change from
 * what will happen to what would happen once the undo is not on offer.
 */
function Preview({ preview: { files, designs, commands }, canUndo, refused }: PreviewProps) {
  const t = useT();
  const stopped = refused?.paths ?? [];
  const byDesign = refused?.reason === "design-later-turn";
  // A refusal has one list of paths, which holds names of designs for `design-later-turn` and
  // paths of files for every other reason.
  const [stoppedFiles, stoppedDesigns] = [byDesign ? [] : stopped, byDesign ? stopped : []];
  // A file that only the refusal names has `blocked` null, so its row has no fate; the note above
  // gives the reason. If `b` changed on disk, `a` stays under what would be restored and `b` moves
  // to what cannot be.
  const isStuck = ({ path, blocked }: UndoPreview["files"][number]) => blocked !== null || stoppedFiles.includes(path);
  const isStuckDesign = ({ name, blocked }: UndoPreview["designs"][number]) => blocked || stoppedDesigns.includes(name);
  // The section on untracked changes is always drawn, even with no commands. A command that ran
  // several times is listed once, at its first place.
  return (
    <>
      <Section
        title={t(canUndo ? "undo.willRestore" : "undo.wouldRestore")}
        rows={files.flatMap((file) => (isStuck(file) ? [] : { name: file.path, fate: t(RESTORES[file.kind]) }))}
      >
        {canUndo && <p className="help">{t("undo.diskNote")}</p>}
      </Section>
      <Section
        title={t(canUndo ? "undo.willRestoreDesigns" : "undo.wouldRestoreDesigns")}
        rows={designs.filter((design) => !isStuckDesign(design))}
      />
      <Section
        title={t("undo.cannotRestoreDesigns")}
        rows={designs.filter(isStuckDesign).map(({ name }) => ({ name, fate: t("undo.laterTurn") }))}
      />
      <Section
        title={t("undo.cannotRestore")}
        rows={files.filter(isStuck).map(({ path, blocked }) => ({ name: path, fate: blocked && t(BLOCKS[blocked]) }))}
      />
      <section>
        <h3 className="label">{t("undo.untracked")}</h3>
        <p className="small dim">
          {joinSentences([t("undo.untrackedRule"), t(commands.length > 0 ? "undo.ranCommands" : "undo.noCommands")])}
        </p>
        {commands.length > 0 && <Rows rows={[...new Set(commands)].map((name) => ({ name }))} />}
      </section>
    </>
  );
}

interface UndoRow {
  readonly name: string;
  readonly fate?: string | null;
}

/**
 * Without rows the whole section goes, `children` included, so the note about the disk never
 * stands alone.
 */
function Section({ title, rows, children }: { title: string; rows: readonly UndoRow[]; children?: ReactNode }) {
  if (rows.length === 0) return null;
  return (
    <section>
      <h3 className="label">{title}</h3>
      <Rows rows={rows} />
      {children}
    </section>
  );
}

/**
 * The index is enough as a key, since the rows hold no state.
 */
function Rows({ rows }: { rows: readonly UndoRow[] }) {
  return (
    <Lines className="undo-dialog-lines small">
      {rows.map(({ name, fate }, index) => (
        <div key={index}>
          <span className="mono gap cut">{name}</span>
          <span className="dim">{fate}</span>
        </div>
      ))}
    </Lines>
  );
}
