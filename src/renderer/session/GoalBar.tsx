// How the session's goal stands, with the commands that fit.
import { Check, CircleDashed, CirclePause, Goal, type LucideIcon, TriangleAlert, X } from "lucide-react";
import { type GoalFacts, type GoalStatus, goalMeters } from "../../shared/goal";
import type { StringKey, Translate } from "../../shared/strings";
import { focusMessageBox } from "../composer/drafts";
import { useT } from "../i18n";
import { request } from "../request";
import { Button, Column, Mark, type Tone, useReport } from "../ui";
import "./GoalBar.css";

/**
 * The name is a string key and not a text, so the table below can be built once, before a language
 * is known.
 */
interface GoalLook {
  readonly icon: LucideIcon;
  readonly tone: Tone | "dim";
  readonly name: StringKey;
}

/**
 * Record demands an entry for each status, so a status added to GoalStatus fails to compile until
 * it has a look here and commands below.
 */
export const GOAL_LOOKS: Readonly<Record<GoalStatus, GoalLook>> = {
  active: { icon: Goal, tone: "accent", name: "goal.active" },
  checking: { icon: CircleDashed, tone: "dim", name: "goal.checking" },
  paused: { icon: CirclePause, tone: "warn", name: "goal.paused" },
  blocked: { icon: X, tone: "err", name: "goal.blocked" },
  "usage-limited": { icon: TriangleAlert, tone: "warn", name: "goal.budgetUsed" },
  complete: { icon: Check, tone: "ok", name: "goal.complete" },
};

/** What the goal has used. Once it is met, nobody asks what was left of its budgets. */
export function goalUse(goal: GoalFacts, t: Translate): string {
  // goalMeters asks for the wording of each unit through the callback, and the unit becomes part
  // of the string key.
  return goal.status === "complete" ? "" : goalMeters(goal, (unit) => t(`goal.used.${unit}`));
}

/**
 * Edit never reaches the server from here, and dismiss has a request of its own. The other three
 * are sent as they are, as the kind of a session.goal command.
 */
type Command = "pause" | "resume" | "edit" | "clear" | "dismiss";

/**
 * The buttons for each status, in the order they are shown. While a goal is being checked there
 * are none; a blocked one or one that has used its budget can be resumed or cleared but not
 * edited.
 */
const COMMANDS: Readonly<Record<GoalStatus, readonly Command[]>> = {
  active: ["pause", "edit", "clear"],
  checking: [],
  paused: ["resume", "edit", "clear"],
  blocked: ["resume", "clear"],
  "usage-limited": ["resume", "clear"],
  complete: ["dismiss"],
};

interface GoalBarProps {
  readonly sessionId: string;
  readonly goal: GoalFacts;
  readonly onEdit: () => void;
}

/**
 * Keeps no state: a command sends a request, and the bar changes when a goal with another status
 * comes in as a prop.
 */
export function GoalBar({ sessionId, goal, onEdit }: GoalBarProps) {
  const t = useT();
  const report = useReport();
  const { status, objective } = goal;
  const { icon: Icon, tone, name } = GOAL_LOOKS[status];
  // Swaps the objective and the meters for fixed texts, and drops the tooltip that otherwise shows
  // the objective in full.
  const checking = status === "checking";

  function run(kind: Command): void {
    // Returns before the focus is moved, because onEdit decides what happens next and the message
    // box would take the keyboard from it.
    if (kind === "edit") {
      onEdit();
      return;
    }
    // Neither request is awaited, so the focus moves at once, and a failure reaches the user
    // through report.
    if (kind === "dismiss") request("session.dismissGoal", { sessionId }).catch(report);
    else request("session.goal", { sessionId, command: { kind } }).catch(report);
    // The button goes with its command, and would take the keyboard along.
    focusMessageBox(sessionId);
  }

  // Resume stands out as the primary button only for a paused goal. After a used budget it stays
  // quiet and takes the wording of goal.resumeMore.
  return (
    <section className="goal-bar" aria-label={t("goal.bar")}>
      <Column>
        <Mark className={tone}>
          <Icon />
        </Mark>
        <b className={tone}>{t(name)}</b>
        <span className="goal-bar-words cut" data-tip={checking ? undefined : objective}>
          {checking ? t("goal.checkingText") : objective}
        </span>
        <span className="goal-bar-meters fig cut">{checking ? t("goal.checkingLimit") : goalUse(goal, t)}</span>
        {COMMANDS[status].map((kind) => (
          <Button
            key={kind}
            small
            variant={kind === "resume" && status === "paused" ? "primary" : "quiet"}
            onClick={() => run(kind)}
          >
            {t(kind === "resume" && status === "usage-limited" ? "goal.resumeMore" : `goal.${kind}`)}
          </Button>
        ))}
      </Column>
    </section>
  );
}
