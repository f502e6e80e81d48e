// Where the app's own update stands.
import { type ReactNode, useState } from "react";
import type { Translate } from "../../../shared/strings";
import type { UpdateState } from "../../../shared/support";
import { unreachable } from "../../../shared/unreachable";
import { Markdown } from "../../content/Markdown";
import { useT } from "../../i18n";
import { request } from "../../request";
import { clock } from "../../time";
import { Button, Dot, Fold, Note, Spinner, useReport } from "../../ui";

/**
 * The record type takes in the whole `kind` union, so a new kind of update will not compile until
 * it has a mark here. Sharing these elements between renders is fine, as they hold nothing of the
 * update itself.
 */
const MARKS: Readonly<Record<UpdateState["kind"], ReactNode>> = {
  unavailable: <Dot />,
  idle: <Dot tone="ok" />,
  checking: <Spinner />,
  downloading: <Spinner />,
  ready: <Dot tone="info" />,
  failed: <Dot tone="err" />,
};

export function UpdateCard({ update }: { update: UpdateState }) {
  const t = useT();
  const report = useReport();
  const [open, setOpen] = useState(false);
  // Not all kinds of the union have `notes`, and the `in` test is what lets the compiler read the
  // field. A null here drops both the button and the fold below.
  const notes = "notes" in update ? update.notes : null;
  const actions = (
    <>
      {notes && (
        <Button variant="quiet" aria-expanded={open} onClick={() => setOpen(!open)}>
          {t("about.notes")}
        </Button>
      )}
      {update.kind === "ready" && (
        <Button variant="strong" onClick={() => request("update.install", {}).catch(report)}>
          {t("about.restart")}
        </Button>
      )}
    </>
  );
  // The fold stays mounted while closed and only its `open` flag changes; without notes it is not
  // rendered at all.
  return (
    <section className="about-page-update" aria-label={t("about.update")}>
      <Note mark={MARKS[update.kind]} actions={actions}>
        {updateText(update, t)}
      </Note>
      {notes && (
        <Fold open={open} className="about-page-notes">
          <Markdown text={notes} />
        </Fold>
      )}
    </section>
  );
}

/**
 * Each case narrows `update` to the fields of its kind. Once all kinds have a case the default
 * sees `never`, so a forgotten kind is a type error there.
 */
function updateText(update: UpdateState, t: Translate): string {
  switch (update.kind) {
    case "unavailable":
      // The reason is itself the end of a string key, so a new reason needs an `about.` string of
      // the same name.
      return t(`about.${update.reason}`);
    case "idle":
      return update.checkedAt === null ? t("about.notChecked") : t("about.upToDate", { time: clock(update.checkedAt) });
    case "checking":
      return t("about.checking");
    case "downloading":
      return t("about.downloading", { version: update.version, percent: update.percent });
    case "ready":
      return t("about.ready", { version: update.version });
    case "failed":
      return t("about.failed", { message: update.message });
    default:
      return unreachable(update);
  }
}
