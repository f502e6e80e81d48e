// Commits, with the user's message or one that the model drafts, and goes on to a push and a pull request.

import { errorMessage } from "@tolvan-ai/base/portable";
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import type { GitOutcome, RepoState } from "../../../shared/changes";
import type { Translate } from "../../../shared/strings";
import { setRetriesAll, useChangesView } from "../../git/changes-view";
import { type GitNote, type GitStep, pushNote } from "../../git/git-text";
import { refreshPullRequest } from "../../git/pull-request";
import { useT } from "../../i18n";
import { isModEnter } from "../../keys";
import { commitMessage } from "../../panel-drafts";
import { request } from "../../request";
import { Busy, Button, Checkbox, Dialog, ErrorLine, Field, Segments, TextArea, useAction } from "../../ui";

const MAX_MESSAGE_LENGTH = 20_000;
/**
 * In the order in which they run. Each choice includes those before it: "pull-request" commits,
 * pushes and then opens the pull request.
 */
const LAST_STEPS = ["commit", "push", "pull-request"] as const;
/**
 * Names both the choice and the submit button, so the button says how far the run will go.
 */
const AFTER = { commit: "commit.only", push: "commit.push", "pull-request": "commit.pullRequest" } as const;
/**
 * Has one entry more than GitStep, for the draft that may come before the commit.
 */
const STEPS = {
  draft: "commit.drafting",
  commit: "commit.committing",
  push: "commit.pushing",
  "pull-request": "commit.openingPullRequest",
} as const;

interface CommitDialogProps {
  readonly sessionId: string;
  /** As it is now: the agent may stage and commit, too. */
  readonly repo: RepoState;
  /** Whether files were staged when the dialog opened; null until that is known. Nothing is committed before. */
  readonly selected: boolean | null;
  readonly onClose: () => void;
  readonly onDone: (notes: readonly GitNote[]) => void;
}

/**
 * The message and retriesAll live outside the component, by session, so they survive closing the
 * dialog. The other choices start afresh each time it opens.
 */
export function CommitDialog({ sessionId, repo, selected, onClose, onDone }: CommitDialogProps) {
  const t = useT();
  const { staged, unstaged } = repo.counts;
  const message = commitMessage.useValue(sessionId);
  const setMessage = (text: string) => commitMessage.update(sessionId, () => text);
  // Null until the user touches the check box; from then on the user's choice wins over the
  // default below.
  const [included, setIncluded] = useState<boolean | null>(null);
  const { retriesAll } = useChangesView(sessionId);
  // By default everything goes in when nothing was staged at the opening, or when a retry asks for
  // it. With selected true the box starts clear, and files that the agent stages or unstages later
  // do not flip it. While selected is null, the present count stands in.
  const includeUnstaged = included ?? (retriesAll || !(selected ?? staged > 0));
  const [after, setAfter] = useState<GitStep>("commit");
  const [step, setStep] = useState<keyof typeof STEPS>("commit");
  const { run, busy, error } = useAction();
  // A merge can be concluded with nothing staged, so it counts as a change by itself. Otherwise 0
  // staged and 3 unstaged files are enough only with the box checked.
  const hasChanges = staged > 0 || (includeUnstaged && unstaged > 0) || repo.operation === "merge";
  const ready = selected !== null && hasChanges;

  // The field lost the focus while it was disabled.
  const field = useRef<HTMLTextAreaElement>(null);
  useEffect(() => {
    if (error !== null) field.current?.focus();
  }, [error]);

  // A failure is thrown on with a text that says the draft failed, which stops the run before
  // anything is committed. The draft is stored before it is returned, so it is in the field if the
  // commit then fails.
  async function draft(): Promise<string> {
    setStep("draft");
    const text = await request("git.draftMessage", { sessionId, includeUnstaged }).catch((failure: unknown) => {
      throw new Error(t("commit.draftFailed", { error: errorMessage(failure) }));
    });
    setMessage(text);
    return text;
  }

  function start(): void {
    // The keyboard shortcut gets here without passing the submit button, so its disabled state is
    // not enough.
    if (!ready) return;
    run(async () => {
      // A message of blanks alone counts as none and asks for a draft, while "  fix  " is sent as
      // "fix". The draft and the commit get the same includeUnstaged, so the words fit what is
      // committed.
      const commit = { sessionId, message: message.trim() || (await draft()), includeUnstaged };
      // If the commit request itself rejects, nothing below runs: the dialog stays open with its
      // message. A refusal by git is an outcome instead, and reaches onDone as a note.
      const notes = await runSteps(commit, after, setStep);
      // The commit's note comes first, whatever follows it.
      const [first] = notes;
      // Git refused it: the next try starts with the same words, a draft's too.
      if (first?.kind === "committed") setMessage("");
      // When a hook stops a commit that was to take in the unstaged files, the next opening has
      // the box checked again. Any other result clears the mark.
      setRetriesAll(sessionId, includeUnstaged && first?.kind === "failed" && first.failure.kind === "hook");
      onDone(notes);
    });
  }

  /** Only this gives the commit up. Escape or a press beside the dialog may be a slip. */
  function cancel(): void {
    setMessage("");
    setRetriesAll(sessionId, false);
    onClose();
  }

  function onKeyDown(event: KeyboardEvent): void {
    // Enter alone still makes a new line in the message.
    if (isModEnter(event)) start();
  }

  const footer = (
    <>
      {busy && <Busy className="gap small">{t(STEPS[step])}</Busy>}
      <Button disabled={busy} onClick={cancel}>
        {t("common.cancel")}
      </Button>
      <Button type="submit" variant="primary" disabled={busy || !ready}>
        {t(AFTER[after])}
      </Button>
    </>
  );
  // The obstacle serves as the tip too, so a choice that is disabled says why.
  const options = LAST_STEPS.map((value) => {
    const tip = obstacle(value, repo, t);
    return { value, label: t(AFTER[value]), tip, disabled: tip !== undefined };
  });
  // Closing is ignored during a run, so that its error still has a place to appear.
  return (
    <Dialog
      title={t("commit.title")}
      subtitle={branchText(repo, t)}
      footer={footer}
      onSubmit={start}
      onClose={() => busy || onClose()}
    >
      <Field label={t("commit.message")}>
        <TextArea
          ref={field}
          data-autofocus
          rows={3}
          maxLength={MAX_MESSAGE_LENGTH}
          placeholder={t("commit.placeholder")}
          disabled={busy}
          value={message}
          onValue={setMessage}
          onKeyDown={onKeyDown}
        />
      </Field>
      {unstaged > 0 && (
        <Checkbox
          label={t(unstaged === 1 ? "commit.includeOne" : "commit.include", { count: unstaged })}
          disabled={busy}
          checked={includeUnstaged}
          onValue={setIncluded}
        />
      )}
      <Segments label={t("commit.after")} options={options} disabled={busy} value={after} onValue={setAfter} />
      {!hasChanges && !busy && <p className="help">{t("commit.nothingStaged")}</p>}
      <ErrorLine text={error} />
    </Dialog>
  );
}

/**
 * A detached head shows its commit instead of a branch. Branch "work" reads "⎇ work", or "⎇ work →
 * origin/work" when pushTo is "origin/work".
 */
function branchText({ branch, head, pushTo }: RepoState, t: Translate): string {
  if (branch === null) return `⎇ ${t("commit.detached", { head: head ?? "" })}`;
  return pushTo === null ? `⎇ ${branch}` : `⎇ ${branch} → ${pushTo}`;
}

/** Why the run cannot go as far as this step. */
function obstacle(last: GitStep, { branch, defaultBranch }: RepoState, t: Translate): string | undefined {
  // Checked first, since without a branch neither a push nor a pull request can go ahead. On the
  // default branch only the pull request is ruled out, and a commit alone meets no obstacle.
  if (last !== "commit" && branch === null) return t("commit.needsBranch");
  return last === "pull-request" && branch === defaultBranch ? t("commit.onDefault") : undefined;
}

interface Commit {
  readonly sessionId: string;
  readonly message: string;
  readonly includeUnstaged: boolean;
}

/** The commit is made, whatever becomes of a step after it. */
function afterCommit<Value>(step: Promise<GitOutcome<Value>>): Promise<GitOutcome<Value>> {
  // Turns a rejection into a failed outcome. If it were thrown, runSteps would lose the notes it
  // has gathered, and the dialog would look as if no commit had been made.
  const failed = (error: unknown): GitOutcome<never> => ({
    kind: "failed",
    failure: { kind: "failed", output: errorMessage(error) },
  });
  return step.catch(failed);
}

/** One note for each step, up to `last` or to the first that fails. */
async function runSteps(commit: Commit, last: GitStep, onStep: (step: GitStep) => void): Promise<GitNote[]> {
  const { sessionId } = commit;
  onStep("commit");
  // Not wrapped in afterCommit: there is no earlier success to keep, so a rejection may go up to
  // the dialog.
  const committed = await request("git.commit", commit);
  // The failed outcome becomes the only note, and no later step runs.
  if (committed.kind === "failed") return [{ ...committed, step: "commit" }];
  const notes: GitNote[] = [{ kind: "committed", commit: committed.value }];
  // Runs for "pull-request" as well, since the branch has to be pushed before one can be opened
  // for it.
  if (last !== "commit") {
    onStep("push");
    const pushed = await afterCommit(request("git.push", { sessionId }));
    notes.push(pushNote(pushed));
    // Leaves before the pull request, with the commit's note still first in the list.
    if (pushed.kind === "failed") return notes;
  }
  if (last === "pull-request") {
    onStep("pull-request");
    const opened = await afterCommit(request("git.createPullRequest", { sessionId }));
    notes.push(
      opened.kind === "done" ? { kind: "pull-request", number: opened.value.number } : { ...opened, step: last },
    );
  }
  // Reached also when opening the pull request failed, but not after a failed commit or push.
  refreshPullRequest(sessionId);
  return notes;
}
