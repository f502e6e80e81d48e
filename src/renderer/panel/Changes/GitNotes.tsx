// How the last commit, push or pull request ended, with the way out of each failure.
import type { GitFailure } from "../../../shared/changes";
import { forward } from "../../forward";
import { updateChangesView, useChangesView } from "../../git/changes-view";
import { doneText, type FailedNote, failureOutput, failureText, type GitNote } from "../../git/git-text";
import { useT } from "../../i18n";
import { leavesKeyboard, requestPane } from "../../pane-keyboard";
import { Beside, Button, LinkButton, Note, useCopy, useReport } from "../../ui";

/**
 * The only address the notes link to; the link button of a `no-gh` failure opens it.
 */
const GH_DOWNLOAD = "https://cli.github.com";

/** Every other failure is an error. */
const MILD: Partial<Record<GitFailure["kind"], "plain" | "warn">> = {
  "no-gh": "plain",
  "gh-signed-out": "plain",
  "no-remote": "warn",
  conflicts: "warn",
  detached: "warn",
  "nothing-to-commit": "warn",
};

interface GitNotesProps {
  readonly sessionId: string;
  /**
   * Called from an `identity` failure's button, so the owner of the overlays can open the dialog
   * that sets the identity.
   */
  readonly onIdentity: () => void;
  /**
   * The same for a `no-remote` failure, where the way out is to add a remote.
   */
  readonly onRemote: () => void;
}

/**
 * Gathers all the steps that went well into one note and gives each failure its own. Draws
 * nothing, not even the wrapper, while the session has no notes.
 */
export function GitNotes(props: GitNotesProps) {
  const t = useT();
  const { sessionId } = props;
  const { notes } = useChangesView(sessionId);
  if (notes.length === 0) return null;
  const done = notes.filter((note) => note.kind !== "failed");
  // Failures are keyed by their step and successes by their kind, so the list must not hold two of
  // either with the same key.
  const failed = notes.filter((note) => note.kind === "failed");
  // Notes live in the session's shared view, so dismissing writes back what stays. With one
  // success and two failures, closing the success keeps the two; closing a failure drops that very
  // object and keeps the rest.
  const keep = (kept: readonly GitNote[]) => updateChangesView(sessionId, (view) => ({ ...view, notes: kept }));
  return (
    <div className="changes-notes">
      {done.length > 0 && (
        <Note kind="ok" className="changes-note" onDismiss={() => keep(failed)}>
          {done.map((note) => (
            <p key={note.kind} ref={leavesKeyboard}>
              {doneText(note, t)}
            </p>
          ))}
        </Note>
      )}
      {failed.map((note) => (
        <FailureNote
          key={note.step}
          note={note}
          onDismiss={() => keep(notes.filter((other) => other !== note))}
          {...props}
        />
      ))}
    </div>
  );
}

interface FailureNoteProps extends GitNotesProps {
  readonly note: FailedNote;
  readonly onDismiss: () => void;
}

/**
 * Turns one failure into its text and its buttons. `kind` decides which remedy appears, and
 * copying is offered wherever there is output, whatever the kind.
 */
function FailureNote({ sessionId, note: { step, failure }, onIdentity, onRemote, onDismiss }: FailureNoteProps) {
  const t = useT();
  const report = useReport();
  const { copied, copy } = useCopy();
  const { kind } = failure;
  const { title, detail } = failureText(step, failure, t);
  const output = failureOutput(failure);
  // Only these three kinds print their output in the note; for the others it can just be copied.
  // Testing for null inside the constant also lets TypeScript treat `output` as text where the
  // flag is checked.
  const showsOutput = output !== null && ["hook", "failed", "unreached"].includes(kind);
  // A rejected or rewritten push can go to the agent as well, though its output is not printed.
  // Without output there is nothing to forward, so there is no button.
  const fixable = output !== null && (showsOutput || ["rejected", "rewritten"].includes(kind));
  const copyLabel = t(step === "pull-request" ? "git.copyGhError" : "git.copyError");
  // The button exists only when `fixable` holds, which rules out null, so the empty fallback just
  // satisfies the type.
  const fix = () =>
    forward(sessionId, output ?? "", (text) => t("git.fixMessage", { title, output: text })).catch(report);
  function signIn(): void {
    requestPane("terminal.signInGh", { sessionId }).catch(report);
  }
  return (
    <Note kind={MILD[kind] ?? "err"} className="changes-note" onDismiss={onDismiss}>
      <b>{title}</b>
      {t("common.gap")}
      {detail}
      {showsOutput && <pre>{output.trimEnd()}</pre>}
      <Beside ref={leavesKeyboard}>
        {kind === "identity" && (
          <Button ref={leavesKeyboard} onClick={onIdentity}>
            {t("git.setIdentity")}
          </Button>
        )}
        {kind === "no-remote" && (
          <Button ref={leavesKeyboard} onClick={onRemote}>
            {t("git.addRemote")}
          </Button>
        )}
        {kind === "no-gh" && <LinkButton href={GH_DOWNLOAD}>{t("git.getGh")}</LinkButton>}
        {kind === "gh-signed-out" && <Button onClick={signIn}>{t("git.openGhLogin")}</Button>}
        {fixable && <Button onClick={fix}>{t("pr.fix")}</Button>}
        {output !== null && (
          <Button variant="quiet" onClick={() => copy(output)}>
            {copied ? t("actions.copied") : copyLabel}
          </Button>
        )}
      </Beside>
    </Note>
  );
}
