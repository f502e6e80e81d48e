/*
 * Shows a file's status as one toned letter, with the full wording as both its tip and its
 * accessible label.
 */
import type { FileStatus } from "../../shared/changes";
import { useT } from "../i18n";
import { classes } from "../ui";
import { statusBadge } from "./git-text";

export function StatusLetter({ status }: { status: FileStatus }) {
  const t = useT();
  const { letter, tone, tip } = statusBadge(status);
  return (
    <b className={classes("mono small", tone)} role="img" aria-label={t(tip)} data-tip={t(tip)}>
      {letter}
    </b>
  );
}
