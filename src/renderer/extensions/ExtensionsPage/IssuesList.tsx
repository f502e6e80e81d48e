// What the extensions of the open sessions have reported.
import { useState } from "react";
import type { ExtensionIssue } from "../../../shared/session";
import type { Translate } from "../../../shared/strings";
import { unreachable } from "../../../shared/unreachable";
import { useT } from "../../i18n";
import { FootNote, SettingsSection, TextBlock } from "../../settings/controls";
import { Badge, Button, Empty } from "../../ui";

/**
 * Lists each reported issue with a badge for its kind and a sentence that issueText builds from
 * the fields of that kind. An issue with an error field gets the error tone, the others the
 * warning tone. Runtime errors that carry a stack also get a button that unfolds it, and the state
 * holds the key of the one issue that is unfolded.
 */
export function IssuesList({ issues }: { issues: readonly ExtensionIssue[] }) {
  const t = useT();
  // A single key and not a set: opening a second stack closes the first, and pressing the button
  // of the open one sets it back to null.
  const [open, setOpen] = useState<string | null>(null);
  return (
    <SettingsSection id="issues" title={t("extensions.issues")}>
      {issues.length === 0 ? (
        <Empty>{t("extensions.noIssues")}</Empty>
      ) : (
        <ul className="extensions-page-issues" aria-label={t("extensions.issues")}>
          {issues.map((issue) => {
            // The whole content serves as identity, for React and for the open stack alike. It
            // does not depend on the position, so a stack stays open when other issues are added
            // before it.
            const key = JSON.stringify(issue);
            // Null for the other kinds, which leaves out both the button and the block. A runtime
            // error without a stack is treated the same way.
            const stack = issue.kind === "runtime-error" ? issue.stack : null;
            return (
              <li key={key}>
                <Badge tone={"error" in issue ? "err" : "warn"}>{t(`extensions.issue.${issue.kind}`)}</Badge>
                <p className="gap small dim">{issueText(issue, t)}</p>
                {stack && (
                  <Button
                    variant="quiet"
                    small
                    aria-expanded={open === key}
                    onClick={() => setOpen(open === key ? null : key)}
                  >
                    {t("extensions.stack")}
                  </Button>
                )}
                {open === key && <TextBlock>{stack}</TextBlock>}
              </li>
            );
          })}
        </ul>
      )}
      <FootNote>{t("extensions.desktopNote")}</FootNote>
    </SettingsSection>
  );
}

function issueText(issue: ExtensionIssue, t: Translate): string {
  switch (issue.kind) {
    case "load-error":
      return t("extensions.loadError", { path: issue.path, error: issue.error });
    case "runtime-error":
      return t("extensions.runtimeError", { path: issue.path, event: issue.event, error: issue.error });
    // These two bring their own finished text, which is shown as it is and not translated.
    case "warning":
    case "conflict":
      return issue.text;
    case "desktop":
      // The sentence is chosen by what is unsupported, so each value of that field needs its own
      // string. The key is optional and is left blank in the sentence when absent.
      return t(`extensions.unsupported.${issue.what}`, { key: issue.key ?? "" });
    default:
      // While each kind has its case, TypeScript narrows the issue to never here; a kind added to
      // the union without a case no longer narrows so.
      return unreachable(issue);
  }
}
