// What the user has entered on the Report page, and the way from there to a saved or sent report.
import { errorMessage } from "@tolvan-ai/base/portable";
import { useRef, useState } from "react";
import type { ReportBundle, ReportDraft, ReportInfo } from "../../../shared/support";
import { RequestFailure, request } from "../../request";
import { useAction } from "../../ui";

type Conversation = ReportDraft["conversation"];

export type ReportOutcome =
  | { readonly kind: "saved"; readonly file: string }
  | { readonly kind: "uploaded"; readonly id: string }
  | { readonly kind: "upload-failed"; readonly message: string };

export type ReportForm = ReturnType<typeof useReportForm>;

/** `showFailure` gets null when a new attempt begins. */
export function useReportForm(info: ReportInfo, showFailure: (message: string | null) => void) {
  const [description, setDescription] = useState("");
  // The first session listed is preselected; with an empty list this is null and the report goes
  // without a conversation.
  const [sessionId, setSessionId] = useState(info.sessions[0]?.id ?? null);
  const [choice, setChoice] = useState<Conversation>(sessionId ? "summary" : "none");
  const [summary, setSummary] = useState<string | null>(null);
  const [summaryState, setSummaryState] = useState<"idle" | "writing" | "editing">("idle");
  const [review, setReview] = useState<ReportBundle | null>(null);
  const [outcome, setOutcome] = useState<ReportOutcome | null>(null);
  const { busy, run } = useAction();
  /** Rises with each session chosen: a summary that comes late is of another. */
  const turn = useRef(0);
  // Derived, not stored: while no session is chosen this reads "none" whatever `choice` holds, and
  // the earlier choice counts again once a session is picked.
  const conversation = sessionId ? choice : "none";

  // Turns a rejection of `work` into a message for `showFailure`, so the promise it returns
  // fulfils after a failed request too, and `writeSummary` below can drop it with `void`.
  function attempt(work: () => Promise<void>): Promise<void> {
    showFailure(null);
    return work().catch((failure: unknown) => showFailure(errorMessage(failure)));
  }

  // A summary already written goes along only when the kind is "summary"; for other kinds the
  // draft carries null, even if the text is still held in the form.
  function build(kind: Conversation = conversation): Promise<ReportBundle> {
    const draft = { sessionId, description, conversation: kind, summary: kind === "summary" ? summary : null };
    return request("report.build", draft);
  }

  async function save(report: ReportBundle | Promise<ReportBundle>): Promise<void> {
    const saved = await request("report.save", { reportId: (await report).id });
    // An answer without a file leaves the earlier outcome standing.
    if (saved) setOutcome({ kind: "saved", ...saved });
  }

  // Catches its own failures, so a failed upload becomes an outcome and does not reach
  // `showFailure`. The review is closed only after success; after a failure it stays open and can
  // be sent again.
  async function send({ id: reportId }: ReportBundle): Promise<void> {
    try {
      setOutcome({ kind: "uploaded", ...(await request("report.send", { reportId })) });
      setReview(null);
    } catch (failure) {
      // The note has its own words before the cause, and its own full stop after it.
      const sentence = failure instanceof RequestFailure ? failure.sentence : errorMessage(failure);
      // Cuts the prefix and one closing full stop: "Upload failed: Timed out." becomes "Timed
      // out", and a text without either is left as it is.
      const message = sentence.replace(/^(Upload failed: )?|[.。]$/g, "");
      setOutcome({ kind: "upload-failed", message });
    }
  }

  async function writeSummary(): Promise<void> {
    if (!sessionId) return;
    // Asked at turn 0, with another session chosen meanwhile, the answer finds turn 1: neither its
    // text nor the change to "idle" may touch the new session's state.
    const asked = turn.current;
    setSummaryState("writing");
    try {
      const text = await request("report.summarize", { sessionId, description });
      // An empty answer is kept as null, so `ready` stays false for a report that wants a summary.
      if (asked === turn.current) setSummary(text || null);
    } finally {
      if (asked === turn.current) setSummaryState("idle");
    }
  }

  /** The service keeps one report: after another was built, the one under review could no longer be sent. */
  async function exportDiagnostics(): Promise<void> {
    // Built before the review is cleared: if building fails, the review stays on the screen.
    const report = await build("none");
    setReview(null);
    await save(report);
  }

  return {
    description,
    sessionId,
    conversation,
    summary,
    summaryState,
    review,
    outcome,
    busy,
    ready: conversation !== "summary" || summary !== null,
    setDescription,
    setChoice,
    chooseSession(id: string | null): void {
      turn.current += 1;
      setSessionId(id);
      setSummary(null);
      setSummaryState("idle");
    },
    writeSummary: () => void attempt(writeSummary),
    editSummary: (text: string) => setSummary(text || null),
    toggleEditing: () => setSummaryState(summaryState === "editing" ? "idle" : "editing"),
    startReview: () => run(() => attempt(async () => setReview(await build()))),
    leaveReview: () => busy || setReview(null),
    // With a review open, that very report is saved; otherwise one is built first. `save` awaits
    // either.
    save: () => run(() => attempt(() => save(review ?? build()))),
    send: () => review && run(() => attempt(() => send(review))),
    exportDiagnostics: () => run(() => attempt(exportDiagnostics)),
  };
}
