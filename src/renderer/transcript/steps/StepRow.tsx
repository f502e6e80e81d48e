// The rows of tool calls, each of which opens into what the call did.
import { ShieldCheck, ShieldX } from "lucide-react";
import { Fragment, memo, use, useLayoutEffect, useRef } from "react";
import { approvalLine } from "../../../shared/decisions";
import { joinSentences, type Translate } from "../../../shared/strings";
import type { OutputCut, ToolItem } from "../../../shared/transcript";
import { useFold } from "../../content/folds";
import { ConversationImages, StepImages } from "../../content/Images";
import { longText } from "../../content/long-text";
import { useT } from "../../i18n";
import { sizeText } from "../../sizes";
import { useSubagent } from "../../streams";
import { Button, Diff, Fold } from "../../ui";
import { fullCount } from "../usage-text";
import { sameSteps } from "./group";
import { Facts, StepLine } from "./StepLine";
import { StepOutputs } from "./step-outputs";
import { changeOf, editsText, lineFacts, shownOutput, stepText } from "./step-text";
import { useAtEnd } from "./use-at-end";
import "./StepRow.css";

/** A closed script shows its latest calls. */
const SCRIPT_CALLS_SHOWN = 3;

interface StepRowProps {
  readonly tool: ToolItem;
  readonly opened: boolean;
}

/**
 * Picks a component instead of branching around hooks, so each kind keeps its own fixed order of
 * them. A script without a session id has nowhere to look up its calls and is drawn as a plain
 * call. ScriptRow comes back here for every call under it.
 */
export const StepRow = memo(function StepRow(props: StepRowProps) {
  const sessionId = use(ConversationImages);
  if (props.tool.step.kind === "script" && sessionId !== null) return <ScriptRow {...props} sessionId={sessionId} />;
  return <CallRow {...props} />;
});

/** A script with its calls under it. It opens into its code, all its calls and what it printed. */
function ScriptRow({ tool, opened, sessionId }: StepRowProps & { readonly sessionId: string }) {
  const t = useT();
  const [open, toggle] = useFold(tool.id, opened);
  // Until the subagent is known, the defaults give a script with no code and no calls.
  const { task: code = "", calls = [] } = useSubagent(sessionId, tool.id) ?? {};
  const text = stepText(tool, t);
  // Counts all calls, hidden ones included, and goes before the other facts. It appears only when
  // a closed row could hide some: three calls show no count, four do.
  const count = { text: t("step.scriptCalls", { count: calls.length }), tone: "faint" } as const;
  const facts = calls.length > SCRIPT_CALLS_SHOWN ? [count, ...text.facts] : text.facts;
  // A call that works, or waits for the user, is never among the hidden ones.
  const shown = calls.filter(
    ({ status }, at) => open || status === "running" || at >= calls.length - SCRIPT_CALLS_SHOWN,
  );
  // With five calls and the row closed, those at 2, 3 and 4 are shown, and the one at 0 too while
  // it runs. With two calls the limit is -1, so both are. The calls stand between two folds that
  // share one state, code above and output below; the lower one stays shut while nothing was
  // printed.
  return (
    <div className="step-row" data-status={tool.status}>
      <StepLine
        step={tool.step}
        status={tool.status}
        text={{ ...text, facts, error: open ? null : text.error }}
        open={open}
        onToggle={toggle}
      />
      <ApprovalLine tool={tool} />
      <Fold open={open}>
        <div className="step-row-body">
          <pre className="step-row-output">{code}</pre>
        </div>
      </Fold>
      <div className="step-row-calls">
        {shown.map((call) => (
          <StepRow key={call.id} tool={call} opened={false} />
        ))}
      </div>
      <Fold open={open && tool.output !== ""}>
        <div className="step-row-body">
          <CutOutput tool={tool} />
          <StepImages images={tool.images} />
        </div>
      </Fold>
    </div>
  );
}

function CallRow({ tool, opened }: StepRowProps) {
  const t = useT();
  const [chosen, toggle] = useFold(tool.id, opened);
  const change = changeOf(tool);
  // Without any of these there is nothing to unfold: StepLine then gets undefined for open and
  // disables its button.
  const hasBody = tool.output !== "" || change !== null || tool.images.length > 0;
  // The choice is kept apart from what is drawn. A row that is to be open but has no body yet
  // stays closed, and opens by itself when the first output arrives.
  const open = hasBody && chosen;
  const text = stepText(tool, t);
  // The error leaves the head line only when the open body has output to show in its place. A
  // change is drawn as a diff once the call is done; while it runs, or after it failed, the output
  // is shown.
  return (
    <div className="step-row" data-status={tool.status}>
      <StepLine
        step={tool.step}
        status={tool.status}
        text={open && tool.output ? { ...text, error: null } : text}
        open={hasBody ? open : undefined}
        onToggle={toggle}
      />
      <ApprovalLine tool={tool} />
      {hasBody && (
        <Fold open={open}>
          <div className="step-row-body">
            {change && tool.status === "done" ? <Diff diff={change.diff} /> : <CutOutput tool={tool} />}
            <StepImages images={tool.images} />
          </div>
        </Fold>
      )}
    </div>
  );
}

interface EditsRowProps {
  readonly tools: readonly ToolItem[];
  readonly opened: boolean;
}

/** Finished edits of one file that follow each other. */
export const EditsRow = memo(function EditsRow({ tools, opened }: EditsRowProps) {
  const t = useT();
  const [first] = tools;
  // The fold belongs to the first edit's id, so it keeps its state when later edits join the row.
  // The hook runs before the check for an empty list, because React needs the same hooks in every
  // render.
  const [open, toggle] = useFold(first?.id ?? "", opened);
  const text = editsText(tools, t);
  if (!first || !text) return null;
  // The approvals stay outside the fold, so a closed row still shows what was answered for each
  // edit.
  return (
    <div className="step-row" data-status="done">
      <StepLine step={first.step} status="done" text={text} open={open} onToggle={toggle} />
      {tools.map((tool) => (
        <ApprovalLine key={tool.id} tool={tool} />
      ))}
      <Fold open={open}>
        <div className="step-row-body">
          {tools.map((tool, index) => {
            // An edit for which no change is found shows its output instead, so its number never
            // stands over a gap.
            const change = changeOf(tool);
            return (
              <Fragment key={tool.id}>
                <div className="step-row-note">
                  {t("step.editNumber", { index: index + 1 })}
                  {change && <Facts facts={lineFacts(change)} />}
                </div>
                {change ? <Diff diff={change.diff} /> : <Output tool={tool} />}
              </Fragment>
            );
          })}
        </div>
      </Fold>
    </div>
  );
}, sameEdits);

/**
 * Takes the place of memo's own comparison, under which a new array with the same tools would draw
 * the row again. It has to cover every prop: one that is added to EditsRowProps but not here would
 * not redraw the row when it changes.
 */
function sameEdits(a: EditsRowProps, b: EditsRowProps): boolean {
  return a.opened === b.opened && sameSteps(a.tools, b.tools);
}

function ApprovalLine({ tool: { approval } }: { tool: ToolItem }) {
  const t = useT();
  if (!approval) return null;
  // Both ways of allowing share the check mark; any other answer gets the cross.
  const Shield = approval.answer.kind === "once" || approval.answer.kind === "always" ? ShieldCheck : ShieldX;
  return (
    <div className="step-row-approval">
      <Shield size={14} />
      <span className="cut">{approvalLine(approval, t)}</span>
    </div>
  );
}

function CutOutput({ tool }: { tool: ToolItem }) {
  // Without output the note about a cut is left out as well.
  if (!tool.output) return null;
  return (
    <>
      {tool.cut && <CutNote tool={tool} cut={tool.cut} />}
      <Output tool={tool} />
    </>
  );
}

/** While the call runs, the box keeps its newest lines in view. */
function Output({ tool: { output, status } }: { tool: ToolItem }) {
  const box = useRef<HTMLPreElement>(null);
  const { keepEnd, onScroll } = useAtEnd(box);
  useLayoutEffect(() => {
    // Runs after each new piece of output and before the browser paints, so no frame shows the old
    // position. Once the status is no longer running, nothing pulls the box any more and it stays
    // where it was.
    if (status === "running" && output) keepEnd();
  }, [status, output, keepEnd]);
  return (
    <pre ref={box} className="step-row-output" onScroll={onScroll}>
      {longText(shownOutput(output))}
    </pre>
  );
}

/**
 * The button needs three things: a full output to open, a call that has ended, and a surrounding
 * view that provides the function to open it.
 */
function CutNote({ tool, cut }: { tool: ToolItem; cut: OutputCut }) {
  const t = useT();
  const openOutput = use(StepOutputs);
  return (
    <div className="step-row-note">
      <span>{cutText(cut, t)}</span>
      {cut.full && tool.status !== "running" && openOutput && (
        <Button small variant="quiet" onClick={() => openOutput(tool.id)}>
          {t("step.openFull")}
        </Button>
      )}
    </div>
  );
}

function cutText({ tool, characters }: OutputCut, t: Translate): string {
  // The unit has one value, so at most one of the first two parts applies; the characters can come
  // on top. With 120 of 500 lines hidden and no characters, only the first part is a sentence and
  // the others are false.
  const parts = [
    tool?.unit === "lines" && t("step.cutLines", { hidden: fullCount(tool.hidden), total: fullCount(tool.total) }),
    tool?.unit === "bytes" && t("step.cutBytes", { hidden: sizeText(tool.hidden), total: sizeText(tool.total) }),
    characters > 0 && t("step.cutCharacters", { hidden: fullCount(characters) }),
  ];
  // When no part applies, the general sentence stands in, so the note is not left blank.
  return joinSentences(parts) || t("step.cutSome");
}
