// Where the session runs, and what it may do there.
import { Folder, GitBranch, Plug, Server } from "lucide-react";
import { memo, useEffect, useState } from "react";
import { GOAL_STATUS } from "../../../shared/goal";
import { lastSegment } from "../../../shared/last-segment";
import { AGENTS_STATUS, type ApprovalState, type ExtensionStatus, type ExtensionWidget } from "../../../shared/session";
import { approvalLabel, modeOutsidePlan, TIER_ICONS, tierOf } from "../../approval/ApprovalControl";
import { openChanges } from "../../git/changes-view";
import { PullRequestCard } from "../../git/PullRequestCard";
import { useT } from "../../i18n";
import { request } from "../../request";
import { type Remote, remoteLabel, useRemoteMachine } from "../../servers/remote-place";
import { StateDot } from "../../servers/StateDot";
import { Button, useReport } from "../../ui";
import { Section, SectionRow } from "./Section";
import type { InSession } from "./Work";

/**
 * Keys that the extension lines below must skip. The set is applied to statuses and widgets alike,
 * so adding a key hides both.
 */
const SHOWN_ELSEWHERE = new Set([GOAL_STATUS, "approval-mode", AGENTS_STATUS, "worktree"]);

interface ExtensionLines {
  readonly statuses: readonly ExtensionStatus[];
  readonly widgets: readonly ExtensionWidget[];
}

interface EnvironmentProps extends InSession, ExtensionLines {
  readonly folder: string;
  readonly remote: Remote | null;
  readonly worktree: boolean;
  readonly running: boolean;
  readonly approval: ApprovalState;
}

/**
 * The rest parameter gathers the statuses and widgets and hands them to `Extensions` unread. A
 * null branch, whether still unread or absent, removes the branch row, the commit button and the
 * pull request card together; the card also needs the session to be local.
 */
export const Environment = memo(function Environment({
  sessionId,
  folder,
  remote,
  worktree,
  running,
  approval,
  ...lines
}: EnvironmentProps) {
  const t = useT();
  const report = useReport();
  const branch = useBranch(sessionId, running);
  // Remote wins over worktree, so a remote session in a worktree is described as remote.
  const place = t(remote ? "overview.remote" : worktree ? "overview.worktree" : "overview.local");
  return (
    <Section title={t("overview.environment")}>
      <SectionRow icon={Folder} label={lastSegment(folder)} tip={folder} detail={place} />
      {remote && <Machine remote={remote} />}
      {branch !== null && <SectionRow icon={GitBranch} label={branch} />}
      <Approval approval={approval} />
      {branch !== null && (
        <>
          <Button className="overview-commit" onClick={() => openChanges(sessionId, { commit: true }).catch(report)}>
            {t("overview.commitOrPush")}
          </Button>
          {!remote && <PullRequestCard sessionId={sessionId} running={running} />}
        </>
      )}
      <Extensions {...lines} />
    </Section>
  );
});

/** Read when the card opens, and again when a run ends. */
function useBranch(sessionId: string, running: boolean): string | null {
  // Undefined means no answer yet, and null is an answer without a branch. Callers see null for
  // both, but `due` needs the difference.
  const [branch, setBranch] = useState<string | null>();
  // Opened in the middle of a run, this is true until the first answer, then false, and true again
  // when the run ends, which triggers the second read. Opened while idle, it reads at once, turns
  // false when a run starts and reads again after it.
  const due = !running || branch === undefined;
  useEffect(() => {
    if (!due) return;
    // Cleared when the session or `due` changes and on unmount, so a late answer cannot overwrite
    // the state with the branch of a session no longer shown.
    let wanted = true;
    request("session.branch", { sessionId }).then(
      (answer) => wanted && setBranch(answer),
      (failure: unknown) => console.error("Reading the branch failed", failure),
    );
    return () => {
      wanted = false;
    };
  }, [sessionId, due]);
  return branch ?? null;
}

/**
 * When the machine cannot be found, the row stays with a fallback name and without a state dot, so
 * the session is still recognisable as remote.
 */
function Machine({ remote }: { remote: Remote }) {
  const t = useT();
  const machine = useRemoteMachine(remote);
  return (
    <SectionRow
      icon={Server}
      label={machine?.name ?? t("sidebar.serverGone")}
      tip={remoteLabel(remote, machine)}
      detail={machine && <StateDot state={machine.state} />}
    />
  );
}

/**
 * Plan mode does not replace the label. The row names the mode that applies outside planning and
 * adds plan mode as a detail, so "yolo" keeps its warning tone even while the session is planning.
 */
function Approval({ approval }: { approval: ApprovalState }) {
  const t = useT();
  const planning = approval.mode === "plan";
  const mode = modeOutsidePlan(approval);
  return (
    <SectionRow
      icon={TIER_ICONS[tierOf(mode)]}
      tone={mode === "yolo" ? "warn" : "dim"}
      label={approvalLabel(mode, t)}
      detail={planning && t("mode.plan")}
    />
  );
}

function Extensions(lines: ExtensionLines) {
  const t = useT();
  const statuses = lines.statuses.filter(({ key }) => !SHOWN_ELSEWHERE.has(key));
  const widgets = lines.widgets.filter(({ key }) => !SHOWN_ELSEWHERE.has(key));
  // Checked after filtering, so a session whose only entries are shown elsewhere gets no empty
  // group with a heading.
  if (statuses.length + widgets.length === 0) return null;
  return (
    <fieldset className="overview-extensions">
      <legend className="fig">{t("overview.extensions")}</legend>
      {statuses.map(({ key, text }) => (
        <SectionRow key={key} icon={Plug} label={text} tip={key} />
      ))}
      {widgets.map((widget) => (
        <pre key={widget.key} className="overview-widget" data-tip={widget.key}>
          {widget.lines.join("\n")}
        </pre>
      ))}
    </fieldset>
  );
}
