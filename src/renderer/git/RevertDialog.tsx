// The question before changes are thrown away.
import type { ChangedFile, ChangeScope, GitOperation } from "../../shared/changes";
import { lastSegment } from "../../shared/last-segment";
import { joinSentences } from "../../shared/strings";
import { useT } from "../i18n";
import { Button, Dialog, Note } from "../ui";
import { OPERATION_TEXTS } from "./git-text";

/** `deletes`: there is no earlier version to go back to. */
export type RevertTarget =
  | { readonly kind: "hunk"; readonly path: string }
  | { readonly kind: "file"; readonly path: string; readonly untracked: boolean; readonly deletes: boolean }
  | { readonly kind: "all"; readonly count: number; readonly deletes: boolean };

/**
 * Neither status has an earlier version to restore, so reverting such a file removes it.
 */
export function revertDeletes({ status }: ChangedFile): boolean {
  return status === "untracked" || status === "added";
}

/**
 * The two flags differ for an added file: `deletes` is true but `untracked` is false, so the
 * dialog keeps its usual wording and adds a sentence about the deletion.
 */
export function fileTarget(file: ChangedFile): RevertTarget {
  return { kind: "file", path: file.path, untracked: file.status === "untracked", deletes: revertDeletes(file) };
}

/** What has been staged for it goes with the changes, except where only unstaged ones are reverted. */
export function operationAtRisk(operation: GitOperation | null, scope: ChangeScope): GitOperation | null {
  return scope.kind === "unstaged" ? null : operation;
}

interface RevertDialogProps {
  readonly target: RevertTarget;
  /** Git takes up nothing twice: what a merge brought and was reverted counts as merged. */
  readonly operation: GitOperation | null;
  /**
   * Called on confirming too, just before `onRevert`, so it must not be taken to mean that the
   * user cancelled.
   */
  readonly onClose: () => void;
  readonly onRevert: () => void;
}

/**
 * An untracked file gets its own body text and button label. The extra sentence on deletion is
 * therefore left out for it, and a hunk has no `deletes` flag at all. The warning appears only
 * when `operation` is set; callers can pass it through `operationAtRisk` first, which drops it for
 * the unstaged scope.
 */
export function RevertDialog({ target, operation, onClose, onRevert }: RevertDialogProps) {
  const t = useT();
  const untracked = target.kind === "file" && target.untracked;
  const title =
    target.kind === "all"
      ? t("revert.allTitle", { count: target.count })
      : t(target.kind === "hunk" ? "revert.hunkTitle" : "revert.fileTitle", { file: lastSegment(target.path) });
  // The dialog closes before the revert starts, so errors of the revert have to be shown
  // elsewhere.
  function confirm(): void {
    onClose();
    onRevert();
  }
  // The autofocus mark is on Cancel and not on the dangerous button. No `onSubmit` is given to the
  // dialog either, so the revert hangs on a click of that button.
  const footer = (
    <>
      <Button data-autofocus onClick={onClose}>
        {t("common.cancel")}
      </Button>
      <Button variant="danger" onClick={confirm}>
        {t(untracked ? "revert.delete" : "revert.confirm")}
      </Button>
    </>
  );
  return (
    <Dialog title={title} footer={footer} onClose={onClose}>
      <p className="dim">{t(untracked ? "revert.untracked" : "revert.body")}</p>
      {target.kind !== "hunk" && target.deletes && !untracked && (
        <p>{t(target.kind === "all" ? "revert.deletesFiles" : "revert.deletesFile")}</p>
      )}
      {operation && (
        <Note kind="warn">
          {joinSentences([
            t(OPERATION_TEXTS[operation]),
            t("revert.operation", { command: `git ${operation} --abort` }),
          ])}
        </Note>
      )}
    </Dialog>
  );
}
