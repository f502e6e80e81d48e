// What a report is about, and how much of the conversation goes with it.
import { useRef } from "react";
import type { ReportInfo } from "../../../shared/support";
import { useT } from "../../i18n";
import { Busy, Button, Field, FieldGroup, Note, RadioGroup, Select, TextArea } from "../../ui";
import type { ReportForm } from "./use-report-form";

/**
 * Stands for "no session" in the select, whose options carry strings, while the form uses null. It
 * is translated in both directions at the select, so the constant never reaches the form.
 */
const NO_SESSION = "";

/**
 * Keeps no state: every value and setter comes from `form`, so what was entered does not depend on
 * this component staying mounted while the report is reviewed.
 */
export function Entry({ info: { crash, sessions }, form }: { info: ReportInfo; form: ReportForm }) {
  const t = useT();
  // Falls back to a general wording when no session is chosen, when the chosen one is not in the
  // list, or when it has no model.
  const model = sessions.find(({ id }) => id === form.sessionId)?.model ?? t("report.sessionModel");
  // Without a session there is no conversation to include, so the transcript and the summary are
  // disabled and "none" remains open.
  const disabled = form.sessionId === null;
  return (
    <>
      {crash && (
        <Note kind="warn">
          {t("report.crash", { when: new Date(crash.at).toLocaleString(), message: crash.message })}
        </Note>
      )}
      <Field
        label={
          <>
            {t("report.description")}
            {t("common.gap")}
            <span className="faint">{t("report.optional")}</span>
          </>
        }
      >
        <TextArea rows={3} maxLength={10_000} value={form.description} onValue={form.setDescription} />
      </Field>
      <Field label={t("report.session")}>
        <Select
          value={form.sessionId ?? NO_SESSION}
          options={[
            ...sessions.map(({ id, title }) => ({ value: id, label: title ?? t("session.untitled") })),
            { value: NO_SESSION, label: t("report.noSession") },
          ]}
          onValue={(id) => form.chooseSession(id === NO_SESSION ? null : id)}
        />
      </Field>
      <FieldGroup label={t("report.conversation")}>
        <RadioGroup
          label={t("report.conversation")}
          value={form.conversation}
          options={[
            { value: "transcript", label: t("report.transcript"), help: t("report.transcriptHelp"), disabled },
            { value: "summary", label: t("report.summary", { model }), help: t("report.summaryHelp"), disabled },
            { value: "none", label: t("report.neither") },
          ]}
          onValue={form.setChoice}
        />
      </FieldGroup>
      {form.conversation === "summary" && <Summary form={form} model={model} />}
    </>
  );
}

function Summary({ form, model }: { form: ReportForm; model: string }) {
  const t = useT();
  // The section has a `tabIndex` of -1, so code can focus it although the Tab key skips it. That
  // is what lets `write` park the focus here.
  const box = useRef<HTMLElement>(null);
  const { summary, summaryState } = form;

  // Moves the focus before the writing starts, because the state change that follows replaces the
  // button with the busy line, and focus on a removed element is lost.
  function write(): void {
    // The button goes; the keyboard stays here.
    box.current?.focus();
    form.writeSummary();
  }

  // The order of the checks matters. Writing comes first, so an earlier summary is hidden while a
  // new one is made, and editing comes before the plain text, which would otherwise always win.
  function body() {
    if (summaryState === "writing") return <Busy>{t("report.writing", { model })}</Busy>;
    if (summaryState === "editing") {
      const label = t("report.summaryBox");
      return (
        <TextArea rows={8} maxLength={100_000} aria-label={label} value={summary ?? ""} onValue={form.editSummary} />
      );
    }
    // Tests for null and not for emptiness: a summary whose text was deleted still counts as
    // written, so the edit button in the header stays and the offer to write one does not come
    // back.
    if (summary !== null) return <p className="dim">{summary}</p>;
    return (
      <>
        <Button onClick={write}>{t("report.write")}</Button>
        <p className="help">{t("report.writeFirst")}</p>
      </>
    );
  }

  return (
    <section ref={box} className="report-page-summary" tabIndex={-1}>
      <header>
        <h2 className="gap">{t("report.summaryBox")}</h2>
        {summary !== null && (
          <Button variant="quiet" small onClick={form.toggleEditing}>
            {t(summaryState === "editing" ? "report.editDone" : "report.edit")}
          </Button>
        )}
      </header>
      {body()}
    </section>
  );
}
