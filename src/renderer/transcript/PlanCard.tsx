/*
 * Draws a plan as a card with its title, its steps and, when opened, its whole text. The plan's
 * Markdown goes through `outline`, which gives the title and the steps, and one fold decides both
 * how many steps are listed and whether the full text follows. The badge tells what became of the
 * plan. If the plan has a file, its name is shown and a button asks for it to be opened.
 */
import { ChevronDown, ChevronUp, ListTodo } from "lucide-react";
import { memo } from "react";
import type { PlanItem, PlanStatus } from "../../shared/transcript";
import { MODE_KEYS } from "../approval/approval-text";
import { useFold } from "../content/folds";
import { Markdown } from "../content/Markdown";
import { useT } from "../i18n";
import { request } from "../request";
import { Badge, Button, IconButton, useReport } from "../ui";
import { outline, planFileName } from "./plan-outline";
import { Sheet, SheetRow } from "./Sheet";

/**
 * How many steps a closed card lists. Of five steps it lists two, and a last row counts the other
 * three.
 */
const SHOWN_STEPS = 2;

export const PlanCard = memo(function PlanCard({ sessionId, item }: { sessionId: string; item: PlanItem }) {
  const t = useT();
  const report = useReport();
  // The same name will do for each plan, since Transcript sets the block's id as the scope of the
  // folds inside it.
  const [open, toggle] = useFold("plan");
  const { title, steps } = outline(item.plan);
  // When open, the two lengths are equal, so the row that counts the remaining steps goes away by
  // itself.
  const listed = open ? steps : steps.slice(0, SHOWN_STEPS);
  // The request names the plan by its id and does not send the path. A failure goes to `report`.
  const editFile = () => request("session.openPlanFile", { sessionId, planId: item.id }).catch(report);
  return (
    <Sheet
      label={t("plan.card", { title })}
      mark={<ListTodo />}
      title={title}
      detail={
        <span className="mono" data-tip={item.file ?? undefined}>
          {item.file !== null && `${planFileName(item.file)} · `}
          {t(steps.length === 1 ? "plan.stepsOne" : "plan.steps", { count: steps.length })}
        </span>
      }
      end={
        <>
          <PlanBadge status={item.status} />
          {item.file !== null && (
            <Button variant="quiet" onClick={editFile}>
              {t("plan.editFile")}
            </Button>
          )}
          <IconButton
            small
            label={t(open ? "plan.hidePlan" : "plan.showPlan")}
            icon={open ? <ChevronUp /> : <ChevronDown />}
            aria-expanded={open}
            onClick={toggle}
          />
        </>
      }
    >
      {listed.map((step, index) => (
        <SheetRow key={index}>
          <span className="sheet-number num">{index + 1}. </span>
          <Markdown text={step} level={3} />
        </SheetRow>
      ))}
      {steps.length > listed.length && (
        <SheetRow className="faint">
          <span className="sheet-number" />
          {t("plan.more", { count: steps.length - listed.length })}
        </SheetRow>
      )}
      {open && (
        <SheetRow className="sheet-text">
          <Markdown text={item.plan} level={3} />
        </SheetRow>
      )}
    </Sheet>
  );
});

/**
 * What is neither waiting nor kept has been approved, and only then are `mode` and `goal` read.
 * The badge names the mode, in other words if a goal was set.
 */
function PlanBadge({ status }: { status: PlanStatus }) {
  const t = useT();
  if (status.kind === "waiting") return <Badge tone="warn">{t("plan.waiting")}</Badge>;
  if (status.kind === "kept") return <Badge>{t("plan.kept")}</Badge>;
  const mode = t(MODE_KEYS[status.mode]);
  return <Badge tone="ok">{t(status.goal ? "plan.approvedGoal" : "plan.approved", { mode })}</Badge>;
}
