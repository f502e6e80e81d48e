// A problem is described, the report read, and then saved or sent.
import { useEffect, useRef, useState } from "react";
import type { ReportBundle, ReportInfo } from "../../../shared/support";
import { useT } from "../../i18n";
import { request } from "../../request";
import { Button } from "../../ui";
import { Disclosure, Page, type SettingsPageProps, TextBlock, useFieldFocus, usePageData } from "../controls";
import { Entry } from "./Entry";
import { SideColumn } from "./SideColumn";
import { type ReportForm, useReportForm } from "./use-report-form";
import "./ReportPage.css";

/** Whole lines where they fit. Only the pieces in view are laid out: a transcript of megabytes would take many seconds. */
const PIECE = /.{1,8000}(?:\n|$)|.{1,8000}/gsu;

/**
 * Defined once outside the component, so `usePageData` gets the same function on each render.
 */
const loadInfo = () => request("report.info", {});

export function ReportPage({ field }: SettingsPageProps) {
  const t = useT();
  const { data: info, error } = usePageData(loadInfo);
  const [failure, setFailure] = useState<string | null>(null);
  useFieldFocus(field, info !== null);
  // While `info` is missing this picks the usual introduction, which may turn out wrong. The page
  // therefore holds the lead back until the info or an error is there, so the text does not change
  // under the reader.
  const intro = t(info?.host === null ? "report.introNoServer" : "report.intro");
  return (
    <Page title={t("settings.report")} lead={(info || error) && intro} error={error ?? failure}>
      {info && <Form info={info} onFailure={setFailure} />}
    </Page>
  );
}

/**
 * Owns the one form state that the entry, the review, the footer and the side column share.
 * `form.review` alone decides which view shows. The footer's key changes with the view, so its
 * buttons are mounted anew and the one just pressed does not live on as the send button.
 */
function Form({ info, onFailure }: { info: ReportInfo; onFailure: (message: string | null) => void }) {
  const form = useReportForm(info, onFailure);
  const column = useRef<HTMLDivElement>(null);
  // A yes-or-no value, so the effect runs on mount and when the view switches, not on every change
  // of the form. The selector takes the first match in the page: the title in the review, the
  // description box in the entry.
  const reviewing = form.review !== null;
  // Each view takes the keyboard as it appears: the button that led to it is gone.
  useEffect(() => column.current?.querySelector<HTMLElement>("h2, textarea")?.focus(), [reviewing]);
  return (
    <div className="report-page">
      <div ref={column} className="report-page-main">
        {form.review ? <Review report={form.review} host={info.host ?? ""} /> : <Entry info={info} form={form} />}
        <Footer key={String(reviewing)} info={info} form={form} />
      </div>
      <SideColumn info={info} form={form} />
    </div>
  );
}

/**
 * Splits each file with `PIECE` without losing a character. One line of 10,000 characters gives
 * pieces of 8,000 and 2,000 with the keys 0 and 8000, their offsets in the text. `matchAll` works
 * on a copy of the pattern, so the shared constant keeps no position between files.
 */
function Review({ report, host }: { report: ReportBundle; host: string }) {
  const t = useT();
  return (
    <div className="report-page-review">
      <h2 tabIndex={-1}>{t("report.reviewTitle", { host })}</h2>
      <p className="help">{t("report.reviewHelp")}</p>
      {report.files.map(({ name, text }) => (
        <Disclosure key={name} title={t("report.file", { name, size: sizeText(text) })} startsOpen>
          <TextBlock>
            {[...text.matchAll(PIECE)].map(({ 0: piece, index }) => (
              <span key={index}>{piece}</span>
            ))}
          </TextBlock>
        </Disclosure>
      ))}
    </div>
  );
}

/**
 * Counts bytes in UTF-8, not characters, so "é" counts as 2. 1023 bytes give "1023 B" and 1536
 * give "1.5 KB"; there is no larger unit.
 */
function sizeText(text: string): string {
  const bytes = new TextEncoder().encode(text).length;
  return bytes < 1024 ? `${bytes} B` : `${(bytes / 1024).toFixed(1)} KB`;
}

/**
 * The strong button first opens the review and sends only from there, so a report is shown before
 * it leaves. It needs a host and a connection, whereas saving needs only a ready form. Being busy
 * is expressed by `aria-disabled`, since a button that is really disabled cannot hold the focus.
 */
function Footer({ info: { host, offline }, form }: { info: ReportInfo; form: ReportForm }) {
  const t = useT();
  const { review, busy, ready } = form;
  const sendLabel = busy ? "report.sending" : "report.send";
  return (
    <footer className="report-page-footer">
      <span className="gap help">{host === null ? t("report.noHost") : t("report.host", { host })}</span>
      {review && (
        <Button variant="quiet" aria-disabled={busy} onClick={form.leaveReview}>
          {t("common.back")}
        </Button>
      )}
      <Button disabled={!ready} aria-disabled={busy} onClick={form.save}>
        {t("report.save")}
      </Button>
      <Button
        variant="strong"
        disabled={!ready || offline || host === null}
        aria-disabled={busy}
        onClick={review ? form.send : form.startReview}
      >
        {t(review ? sendLabel : "report.upload")}
      </Button>
    </footer>
  );
}
