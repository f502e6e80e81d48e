// A tool call, or something the sandbox stopped, waits for the user's yes or no.
import { Lightbulb, TriangleAlert, X } from "lucide-react";
import { useState } from "react";
import type { Approval, ApprovalAnswer } from "../../shared/session";
import { useActions } from "../actions";
import { approvalTitle, rememberLabel, shortened, toolSentence } from "../approval/approval-text";
import { useT } from "../i18n";
import { isEnter } from "../keys";
import { request } from "../request";
import { Button, Diff, Input, Note } from "../ui";
import { createBegunAnswer } from "./begun-answer";
import { CallInput } from "./CallInput";
import { Dock, type DockProps } from "./Dock";
import { Excerpt } from "./Excerpt";
import "./ApprovalDock.css";

/**
 * Holds the text of the denial, which `Footer` reads when it mounts to decide where it starts.
 */
const useDenyNote = createBegunAnswer<string>();

/**
 * Goes from "none" to "loading" and then to "done" or "failed"; a retry leads from "failed" back
 * to "loading".
 */
type Explanation = { readonly kind: "none" | "loading" | "failed" } | { readonly kind: "done"; readonly text: string };

/**
 * Puts the call into a `Dock`: `Body` shows what is to be allowed, `Footer` takes the answer, and
 * the explanation stands between them. The explanation's state lives here because the footer
 * starts it and the note below the body shows it.
 */
export function ApprovalDock({ sessionId, decision, badges, answer }: DockProps<"approval">) {
  const t = useT();
  const { approval } = decision;
  const [explanation, setExplanation] = useState<Explanation>({ kind: "none" });
  const [key, code] = approvalTitle(approval);
  // Without a value the placeholder stays in the text, so the code can be set in its own element:
  // "Run {code}?" would give "Run " and "?". Where a title has no placeholder, `after` is
  // undefined and draws nothing.
  const [before, after] = t(key).split("{code}");

  // Also serves as the retry. Setting "loading" first takes the button out of the footer, so a
  // second request can start only after a failure.
  function explain(): void {
    setExplanation({ kind: "loading" });
    request("session.explainDecision", { sessionId, decisionId: decision.id }).then(
      (text) => setExplanation({ kind: "done", text }),
      (failure: unknown) => {
        console.warn("Explain failed", failure);
        setExplanation({ kind: "failed" });
      },
    );
  }

  return (
    <Dock
      title={t(key, { code })}
      heading={
        <>
          {before}
          {code && <code>{code}</code>}
          {after}
        </>
      }
      mark={isBlocked(approval) ? <X className="err" /> : <TriangleAlert />}
      end={badges}
      footer={
        <Footer
          sessionId={sessionId}
          decision={decision}
          onExplain={isExplainable(approval) && explanation.kind === "none" ? explain : null}
          onAnswer={(given) => answer({ kind: "approval", answer: given })}
        />
      }
    >
      <Body approval={approval} />
      <ExplanationNote explanation={explanation} onRetry={explain} />
    </Dock>
  );
}

/**
 * Not the opposite of `isRoutine`: a call that a hook asks about is neither, so it gets the
 * triangle as its mark but has Deny as the primary button.
 */
function isBlocked(approval: Approval): boolean {
  return approval.kind === "sandbox" || ["auto-blocked", "auto-unavailable"].includes(approval.cause.kind);
}

/** Asked by the mode alone: nothing has objected to the call. */
function isRoutine(approval: Approval): boolean {
  return approval.kind === "tool-call" && ["mode", "plan-mode"].includes(approval.cause.kind);
}

/**
 * The kind is tested first because a sandbox approval is not known to have a `subject`.
 */
function isExplainable(approval: Approval): boolean {
  return approval.kind === "tool-call" && approval.subject.kind !== "edit" && isRoutine(approval);
}

/**
 * A sandbox approval returns early with its command or its reason. For a tool call the objection
 * comes first, then the name if the heading lacks it, then what the call would do: a command, the
 * arguments or a diff.
 */
function Body({ approval }: { approval: Approval }) {
  const t = useT();
  if (approval.kind === "sandbox") {
    const { action } = approval;
    return action.kind === "command" ? <Excerpt text={action.command} /> : <p className="small">{action.reason}</p>;
  }
  const { subject, cause } = approval;
  // An edit goes by its path, other calls by their tool's name.
  const name = subject.kind === "edit" ? subject.path : approval.toolName;
  // These headings do not name the file or the tool, or not wholly, and nobody can approve what has no name.
  const unnamed = (isBlocked(approval) && subject.kind !== "command") || shortened(name) !== name;
  // False for commands and edits, which then draw no sentence.
  const sentence = subject.kind === "tool" && toolSentence(approval.toolName, t);
  return (
    <>
      {cause.kind === "auto-blocked" && <p>{t("approval.reason", { reason: cause.reason })}</p>}
      {cause.kind === "hook" && cause.reason && <p>{cause.reason}</p>}
      {unnamed && <Excerpt text={name} />}
      {subject.kind === "edit" && subject.target && (
        <p>{t("approval.linkTarget", { target: shortened(subject.target) })}</p>
      )}
      {subject.kind === "command" && subject.terminal && (
        <p>
          {t(subject.runsProgram ? "approval.inProgram" : "approval.inTerminal", {
            terminal: shortened(subject.terminal),
          })}
        </p>
      )}
      {subject.kind === "command" && <Excerpt text={subject.command} />}
      {sentence && <p>{sentence}</p>}
      {subject.kind === "tool" && <CallInput input={subject.input} />}
      {subject.kind === "edit" && subject.diff && <Diff className="approval-dock-diff" diff={subject.diff} />}
      {subject.kind === "edit" && !subject.diff && cause.kind !== "hook" && <p>{t("approval.noDiff")}</p>}
    </>
  );
}

/**
 * Draws nothing until an explanation has been asked for.
 */
function ExplanationNote({ explanation, onRetry }: { explanation: Explanation; onRetry: () => void }) {
  const t = useT();
  if (explanation.kind === "none") return null;
  if (explanation.kind === "done") {
    return (
      <Note className="approval-dock-note" mark={<Lightbulb className="faint" />}>
        {explanation.text}
      </Note>
    );
  }
  // Past the two returns only "loading" and "failed" are left, so one flag picks the kind, the
  // text and whether there is a retry.
  const failed = explanation.kind === "failed";
  const retry = (
    <Button variant="quiet" onClick={onRetry}>
      {t("approval.retry")}
    </Button>
  );
  return (
    <Note className="approval-dock-note" kind={failed ? "err" : "busy"} actions={failed && retry}>
      {t(failed ? "approval.explainFailed" : "approval.explaining")}
    </Note>
  );
}

/**
 * A null `onExplain` leaves the button out.
 */
interface FooterProps extends Pick<DockProps<"approval">, "sessionId" | "decision"> {
  readonly onExplain: (() => void) | null;
  readonly onAnswer: (answer: ApprovalAnswer) => void;
}

/**
 * Has two faces: the buttons, and the field for a note. Deny only opens the field; the denial goes
 * out from there, while allowing answers at once.
 */
function Footer({ sessionId, decision, onExplain, onAnswer }: FooterProps) {
  const t = useT();
  const { approval } = decision;
  const { navigate } = useActions();
  const [note, setNote] = useDenyNote(sessionId, decision, "");
  // "begun" opens the field for a note that was there at mount, without taking the focus; "note"
  // follows a press on Deny and does take it. "back" shows the buttons again with the focus on
  // Deny, and "ask" shows them without moving it. The note is read for this at mount only, so
  // emptying the field later does not close it.
  const [step, setStep] = useState<"begun" | "ask" | "note" | "back">(note ? "begun" : "ask");
  if (step === "note" || step === "begun") {
    // A note of nothing but blanks is sent as null.
    const deny = () => onAnswer({ kind: "deny", feedback: note.trim() || null });
    return (
      <DenyNote
        note={note}
        takesFocus={step === "note"}
        onNote={setNote}
        onBack={() => setStep("back")}
        onDeny={deny}
      />
    );
  }
  const routine = isRoutine(approval);
  // A routine approval is a tool call already, but the type checker cannot tell that from
  // `isRoutine`, hence the second test. Without something to remember there is no button for it.
  const remember = routine && approval.kind === "tool-call" ? approval.remember : null;
  // Takes the focus after "back", since the field and the button that had it are gone by then.
  const deny = (
    <Button variant={routine ? "plain" : "primary"} autoFocus={step === "back"} onClick={() => setStep("note")}>
      {t("approval.deny")}
    </Button>
  );
  // The primary button stands last in both orders: Allow for a routine call, with Deny before it,
  // and Deny once something has objected.
  return (
    <>
      {onExplain && (
        <Button variant="quiet" onClick={onExplain}>
          {t("approval.explain")}
        </Button>
      )}
      {approval.kind === "sandbox" && (
        <Button variant="quiet" onClick={() => navigate({ kind: "settings", page: "permissions" })}>
          {t("approval.sandboxSettings")}
        </Button>
      )}
      <span className="gap help">
        {approval.kind === "tool-call" && approval.cause.kind === "auto-blocked" && t("approval.noAlways")}
      </span>
      {routine && deny}
      {remember && <Button onClick={() => onAnswer({ kind: "always" })}>{rememberLabel(remember, t)}</Button>}
      <Button variant={routine ? "primary" : "plain"} onClick={() => onAnswer({ kind: "once" })}>
        {t(allowKey(approval))}
      </Button>
      {!routine && deny}
    </>
  );
}

/**
 * The sandbox case has to return first, for the line after it reads `cause`, which belongs to tool
 * calls.
 */
function allowKey(approval: Approval) {
  if (approval.kind === "sandbox") return "approval.runUnsandboxed";
  return approval.cause.kind === "hook" ? "approval.allow" : "approval.allowOnce";
}

interface DenyNoteProps {
  readonly note: string;
  /**
   * True if the user has just pressed Deny, false if the field is open because of an earlier note.
   */
  readonly takesFocus: boolean;
  readonly onNote: (note: string) => void;
  readonly onBack: () => void;
  readonly onDeny: () => void;
}

/**
 * Keeps no state of its own: the text lives in `Footer`, so going back and pressing Deny again
 * finds it unchanged. Enter in the field does the same as the Deny button, with or without a note.
 */
function DenyNote({ note, takesFocus, onNote, onBack, onDeny }: DenyNoteProps) {
  const t = useT();
  const label = t("approval.denyNote");
  return (
    <>
      <Input
        className="gap approval-dock-field"
        aria-label={label}
        placeholder={label}
        autoFocus={takesFocus}
        data-autofocus
        value={note}
        onValue={onNote}
        onKeyDown={(event) => isEnter(event) && onDeny()}
      />
      <Button onClick={onBack}>{t("common.back")}</Button>
      <Button variant="primary" onClick={onDeny}>
        {t("approval.deny")}
      </Button>
    </>
  );
}
