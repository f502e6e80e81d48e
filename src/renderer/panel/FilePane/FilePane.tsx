// A file's tab: the viewer or the comparison, read again whenever the disk says so.

import { useState } from "react";
import type { FolderChange } from "../../../shared/files";
import { itemById, latestEdit, type OpenFile } from "../../../shared/session";
import { useFilesWatch, WatchNote } from "../../files/files-watch";
import { requestPane } from "../../pane-keyboard";
import { useReport } from "../../ui";
import { FileViewer } from "../FileViewer";
import type { PaneProps } from "../panes";
import { FileComparison } from "./FileComparison";

/**
 * The slash on both sides makes whole folder names match: a change of src/a concerns src/a/b.ts
 * and src/a itself, but not src/ab.ts.
 */
function concerns(change: FolderChange, { path, comparison }: OpenFile): boolean {
  // A folder that is moved away is reported without what it holds.
  if (change.kind === "changed") return change.paths.some((changed) => `${path}/`.startsWith(`${changed}/`));
  // A reset names no paths, so every tab reads again. Other kinds matter only to a comparison with
  // git, whose result can change while the file stays the same.
  return change.kind === "reset" || comparison?.source.kind === "git";
}

export function FilePane({ target, ...pane }: PaneProps & { readonly target: OpenFile }) {
  const report = useReport();
  const { sessionId, snapshot, workspace, host } = pane;
  const { path, comparison } = target;
  const { items } = snapshot;
  const remote = Boolean(workspace?.remote);
  // Only its rising matters: the viewer and the comparison get it as the sign to read again.
  const [version, setVersion] = useState(0);
  const watch = useFilesWatch(sessionId, (change) => {
    if (concerns(change, target)) setVersion((last) => last + 1);
  });
  const editId = latestEdit(items, path);
  // The edit's turn is passed on only when the item is a turn's files; otherwise the viewer gets
  // null.
  const edit = editId === null ? undefined : itemById(items, editId);

  // In file mode the tab keeps its comparison but shows the viewer.
  if (comparison && target.mode !== "file") {
    // Asks for the mode that makes the condition above fail, which brings up the viewer.
    const onEdit = () => void requestPane("files.comparisonMode", { sessionId, path, mode: "file" }).catch(report);
    return (
      <FileComparison
        key={target.seq}
        {...pane}
        path={path}
        comparison={comparison}
        version={version}
        onEdit={onEdit}
      />
    );
  }
  return (
    <>
      <FileViewer
        key={sessionId}
        sessionId={sessionId}
        target={target}
        version={version}
        editId={editId}
        editTurnId={edit?.kind === "turn_files" ? edit.turnId : null}
        remote={remote}
        host={host}
      />
      <WatchNote watch={watch} remote={remote} />
    </>
  );
}
