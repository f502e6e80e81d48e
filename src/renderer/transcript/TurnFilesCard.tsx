// The files that a turn changed, and a card for each document that it made.
import { Diff } from "lucide-react";
import { memo, useState } from "react";
import { insideFolder } from "../../shared/files";
import { lastSegment } from "../../shared/last-segment";
import { fileExtension, isOutput } from "../../shared/outputs";
import type { TurnFile, TurnFilesItem } from "../../shared/transcript";
import { useFold } from "../content/folds";
import { useT } from "../i18n";
import { requestPane } from "../pane-keyboard";
import { request } from "../request";
import { Badge, Button, useReport } from "../ui";
import { LineCounts, Sheet, SheetRow } from "./Sheet";
import { UndoDialog } from "./UndoDialog";

/**
 * A folded list hides at least two files: three are all listed, while four show two and hold back
 * two.
 */
const FOLDED_FROM = 4;
const SHOWN_FILES = 2;

/**
 * Draws the turn's files from `item` alone. Once `undone` is set, a badge replaces the buttons,
 * the rows lose their links and the cards for documents go. `memo` compares `item` by reference,
 * so a change has to arrive as a new object.
 */
export const TurnFilesCard = memo(function TurnFilesCard({
  sessionId,
  item,
}: {
  sessionId: string;
  item: TurnFilesItem;
}) {
  const { turnId, files, undone } = item;
  const t = useT();
  const report = useReport();
  const [allListed, listAll] = useFold("files");
  const [undoing, setUndoing] = useState(false);
  // Five files give the first two here, and the button below then offers the other 3.
  const listed = allListed || files.length < FOLDED_FROM ? files : files.slice(0, SHOWN_FILES);
  // Adds up every file, folded away or not, so the figures in the head stay the same when the list
  // unfolds.
  const total = (count: "additions" | "deletions") => files.reduce((sum, file) => sum + file[count], 0);
  const [added, removed] = [total("additions"), total("deletions")];
  // `edit` is true from a file's row and false from the review button. A failed request ends in
  // `report`, as no caller waits for the promise.
  const open = ({ path }: TurnFile, edit: boolean) =>
    requestPane("files.openComparison", { sessionId, path, source: { kind: "turn", turnId }, edit }).catch(report);
  // Undo only opens the dialog, which makes the request itself; the card changes when a new `item`
  // comes in. Review starts at the first file and does nothing for an empty list.
  const buttons = (
    <>
      <Button variant="quiet" onClick={() => setUndoing(true)}>
        {t("turn.undo")}
      </Button>
      <Button onClick={() => files[0] && open(files[0], false)}>{t("turn.review")}</Button>
    </>
  );
  return (
    <>
      <Sheet
        label={t("turn.card")}
        mark={<Diff />}
        title={files.length === 1 ? t("turn.editedOne") : t("turn.edited", { count: files.length })}
        detail={
          added + removed > 0 && (
            <span className="num">
              <span className="ok">+{added}</span> <span className="err">−{removed}</span>
            </span>
          )
        }
        end={undone ? <Badge>{t("turn.undone")}</Badge> : buttons}
      >
        {listed.map((file) => (
          <FileRow key={file.path} file={file} onOpen={undone ? null : () => open(file, true)} />
        ))}
        {files.length > listed.length && (
          <SheetRow>
            <button type="button" className="sheet-link label" aria-expanded={false} onClick={listAll}>
              {t("turn.showMore", { count: files.length - listed.length })}
            </button>
          </SheetRow>
        )}
      </Sheet>
      {!undone &&
        files
          .filter(isOutput)
          .map(({ path }) => <OutputCard key={path} sessionId={sessionId} turnId={turnId} path={path} />)}
      {undoing && <UndoDialog sessionId={sessionId} turnId={turnId} onClose={() => setUndoing(false)} />}
    </>
  );
});

/**
 * Without `onOpen` the path is plain, faint text but keeps its tip. A modified file is the usual
 * case and gets no word of its own; only added and deleted ones are marked. `bdi` keeps the path's
 * text direction apart from what surrounds it.
 */
function FileRow({ file, onOpen }: { file: TurnFile; onOpen: (() => void) | null }) {
  const t = useT();
  return (
    <SheetRow>
      {onOpen ? (
        <button type="button" className="sheet-link mono small cut path" data-tip={file.path} onClick={onOpen}>
          <bdi>{file.path}</bdi>
        </button>
      ) : (
        <span className="mono small cut path faint" data-tip={file.path}>
          <bdi>{file.path}</bdi>
        </span>
      )}
      {file.kind !== "modified" && (
        <span className="fig">{t(file.kind === "added" ? "turn.newFile" : "turn.deletedFile")}</span>
      )}
      <LineCounts added={file.additions} removed={file.deletions} />
    </SheetRow>
  );
}

/**
 * Has no rows beneath its head. The name and the button share one `open`, so both report a failure
 * the same way.
 */
function OutputCard({ sessionId, turnId, path }: { sessionId: string; turnId: string; path: string }) {
  const t = useT();
  const report = useReport();
  const name = lastSegment(path);
  const open = () => openOutput(sessionId, turnId, path).catch(report);
  return (
    <Sheet
      label={t("turn.output", { name })}
      mark={
        <span className="sheet-extension" aria-hidden>
          {fileExtension(path).replace("markdown", "md")}
        </span>
      }
      title={
        <button type="button" className="sheet-link" data-tip={path} onClick={open}>
          {name}
        </button>
      }
      detail={t("turn.outputKind")}
      end={<Button onClick={open}>{t("common.open")}</Button>}
    />
  );
}

/** Opens a turn's file in the session's panel or, outside the session's folder, in the system's app for it. */
export function openOutput(sessionId: string, turnId: string, path: string): Promise<unknown> {
  // Only the request for a file outside the folder names the turn. The promise goes back uncaught,
  // so each caller has to handle its failure.
  return insideFolder(path)
    ? requestPane("files.open", { sessionId, path, lines: null })
    : request("session.openTurnFile", { sessionId, turnId, path });
}
