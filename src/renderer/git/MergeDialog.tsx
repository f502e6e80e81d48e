/*
 * Asks for a merge method and merges the pull request through a request to the host. A refusal
 * comes back as an outcome rather than a rejection, so `merge` turns it into an error for
 * `useAction`, whose `error` is shown under the choices. The dialog doesn't close itself after a
 * merge: `onMerged` has to do that.
 */
import { useState } from "react";
import { MERGE_METHODS, type MergeMethod, type PullRequest } from "../../shared/changes";
import { useT } from "../i18n";
import { request } from "../request";
import { Dialog, DialogButtons, ErrorLine, Segments, useAction } from "../ui";
import { failureOutput, failureText } from "./git-text";

/**
 * Needs a key for each entry of `MERGE_METHODS`, as the options look their labels up here.
 */
const METHODS = { squash: "merge.squash", merge: "merge.merge", rebase: "merge.rebase" } as const;

interface MergeDialogProps {
  readonly sessionId: string;
  readonly pullRequest: PullRequest;
  readonly onClose: () => void;
  readonly onMerged: () => void;
}

export function MergeDialog({ sessionId, pullRequest: { number, title }, onClose, onMerged }: MergeDialogProps) {
  const t = useT();
  const [method, setMethod] = useState<MergeMethod>("squash");
  const { run, busy, error } = useAction();

  async function merge(): Promise<void> {
    const outcome = await request("git.mergePullRequest", { sessionId, number, method });
    if (outcome.kind === "done") return onMerged();
    const lines = [failureText("merge", outcome.failure, t).title, failureOutput(outcome.failure)];
    // `failureOutput` may be null, and then the message is the title alone, without an empty
    // second line.
    throw new Error(lines.filter(Boolean).join("\n"));
  }

  return (
    <Dialog
      title={t("merge.title", { number })}
      subtitle={title}
      footer={<DialogButtons submit={t("merge.confirm")} disabled={busy} onCancel={onClose} />}
      onSubmit={() => run(merge)}
      onClose={onClose}
    >
      <Segments
        label={t("merge.method")}
        value={method}
        options={MERGE_METHODS.map((value) => ({ value, label: t(METHODS[value]) }))}
        onValue={setMethod}
      />
      <ErrorLine text={error} />
    </Dialog>
  );
}
