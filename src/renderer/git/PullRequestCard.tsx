// The pull request of the session's branch: how it stands, and what can be done about it.
import { useEffect, useState } from "react";
import type { PullRequest } from "../../shared/changes";
import { useT } from "../i18n";
import { Badge, Button, classes, Dot, type DotTone, LinkButton, Mark, useReport } from "../ui";
import { MergeDialog } from "./MergeDialog";
import { askToFix, checksOf, headText, refreshPullRequest, usePullRequest } from "./pull-request";
import "./PullRequestCard.css";

interface PullRequestCardProps {
  readonly sessionId: string;
  readonly running: boolean;
  readonly className?: string | undefined;
}

/**
 * Shows nothing until a pull request is known. The hooks stand before that early return because
 * React needs them in the same order on every render. The merge dialog sits inside the section, so
 * it also goes if the pull request does.
 */
export function PullRequestCard({ sessionId, running, className }: PullRequestCardProps) {
  const t = useT();
  const report = useReport();
  const pullRequest = usePullRequest(sessionId);
  // The one that the user chose to merge, whatever a later read brings.
  const [merging, setMerging] = useState<PullRequest | null>(null);
  // The agent may have pushed in the run that ended.
  useEffect(() => {
    // Runs on mount and on a change of session as well as at the end of a run, but not while the
    // agent is running.
    if (!running) refreshPullRequest(sessionId);
  }, [sessionId, running]);
  if (!pullRequest) return null;

  const { failing, green } = checksOf(pullRequest);
  const fix = () => askToFix(sessionId, pullRequest, t).catch(report);
  // Closes the dialog first, then reads again so that the card can show the merged state.
  function onMerged(): void {
    setMerging(null);
    refreshPullRequest(sessionId);
  }
  return (
    <section
      className={classes("pull-request-card", className)}
      aria-label={t("pr.label", { number: pullRequest.number })}
    >
      <Head pullRequest={pullRequest} />
      <ul className="small dim">
        {failing.map(({ name, description }, index) => (
          <li key={index}>
            <span className="err">✕ {name}</span> {description}
          </li>
        ))}
      </ul>
      <footer>
        {failing.length > 0 && pullRequest.state === "open" && <Button onClick={fix}>{t("pr.fix")}</Button>}
        {green && <Button onClick={() => setMerging(pullRequest)}>{t("pr.merge")}</Button>}
        <LinkButton quiet href={pullRequest.url}>
          {t("pr.open")}
        </LinkButton>
      </footer>
      {merging && (
        <MergeDialog sessionId={sessionId} pullRequest={merging} onClose={() => setMerging(null)} onMerged={onMerged} />
      )}
    </section>
  );
}

/**
 * The count of checks shows only for an open pull request that isn't green. A merged or closed one
 * gets its badge instead, and the draft badge is likewise kept for the open state.
 */
function Head({ pullRequest }: { pullRequest: PullRequest }) {
  const t = useT();
  const { state, draft, title } = pullRequest;
  const { total, passed, pending, green } = checksOf(pullRequest);
  return (
    <header>
      <Mark>
        <Dot tone={toneOf(pullRequest)} />
      </Mark>
      <b className="gap cut" data-tip={title}>
        {headText(pullRequest, t)}
      </b>
      {state === "merged" && <Badge tone="accent">{t("pr.merged")}</Badge>}
      {state === "closed" && <Badge>{t("pr.closed")}</Badge>}
      {state === "open" && draft && <Badge>{t("pr.draft")}</Badge>}
      {state === "open" && !green && (
        <span className="fig">{t(pending ? "pr.checksRunning" : "pr.checks", { passed, total })}</span>
      )}
    </header>
  );
}

/**
 * The state is asked before the checks, so old failures don't colour a merged or closed pull
 * request. Failing outranks pending: with one check failed and two still running the tone is
 * "yours", not "info".
 */
function toneOf(pullRequest: PullRequest): DotTone {
  if (pullRequest.state !== "open") return "plain";
  const { failing, pending } = checksOf(pullRequest);
  if (failing.length > 0) return "yours";
  return pending ? "info" : "ok";
}
