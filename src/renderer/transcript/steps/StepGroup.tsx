// The calls between two replies: one line that opens into their rows.
import { use, useLayoutEffect, useMemo, useRef, useState } from "react";
import type { TranscriptDetail } from "../../../shared/settings";
import { FoldScope, GROUP_FOLD, Reading, STEP_SCOPE, useFold } from "../../content/folds";
import { Thumbnails } from "../../content/Images";
import { useT } from "../../i18n";
import { duration, useNow } from "../../time";
import { Fold, FoldArrow, Mark } from "../../ui";
import { groupLine, groupRows, groupStart, hasFailed, type Step, type StepGroupRow, toolsOf } from "./group";
import { EditsRow, StepRow } from "./StepRow";
import { ThoughtRow } from "./Thought";
import { useAtEnd } from "./use-at-end";
import "./StepGroup.css";

/**
 * Draws a run of steps as one button line that folds open into rows. StepGroup derives a single
 * held flag, true while the group is live and for as long after as the reader stays with it. That
 * flag goes both to the fold and to the row box, so both let go in the same render. A press on a
 * row while held turns the open state into a choice. Outside the verbose level, a box of more than
 * eight rows is clipped: it keeps to its newest row while held, and moves to the first failed one
 * afterwards.
 */
const ROWS_IN_VIEW = 8;

interface StepGroupProps {
  readonly steps: readonly Step[];
  readonly live: boolean;
  readonly detail: TranscriptDetail;
}

export function StepGroup({ steps, live, detail }: StepGroupProps) {
  const t = useT();
  const verbose = detail === "verbose";
  const tools = toolsOf(steps);
  const held = useHeld(live);
  // A failed tool counts here on its own, so the group still asks to be open after it is no longer
  // held.
  const [open, toggle, choose] = useFold(GROUP_FOLD, held || verbose || tools.some(hasFailed));
  // Only a closed group shows the images under its line; once open, the rows carry them in their
  // own bodies.
  const images = open ? [] : tools.flatMap((tool) => tool.images);
  return (
    <section className="step-group" data-live={live || undefined}>
      <button type="button" className="transcript-head" aria-expanded={open} onClick={toggle}>
        <Mark>
          <FoldArrow />
        </Mark>
        <span>{live ? <Working since={groupStart(tools)} /> : groupLine(tools, verbose, t)}</span>
      </button>
      {images.length > 0 && (
        <div className="step-group-images">
          <Thumbnails images={images} label={t("image.ofGroup")} />
        </div>
      )}
      <Fold open={open} className="step-group-fold">
        <FoldScope value={STEP_SCOPE}>
          <Rows steps={steps} live={held} verbose={verbose} onUse={() => held && choose(true)} />
        </FoldScope>
      </Fold>
    </section>
  );
}

/** True while the group is live, and afterwards for as long as the reader may be reading it. */
function useHeld(live: boolean): boolean {
  const reading = use(Reading);
  // Starts from live: a group that had already finished when it was mounted is not held, whatever
  // Reading says.
  const [wasHeld, setHeld] = useState(live);
  const held = live || (wasHeld && reading);
  // Set while rendering, so React renders again before the children see the old value; without the
  // check this would loop. Once false, only live raises it again: live ends while reading, still
  // held; reading ends, released; reading resumes, stays released.
  if (held !== wasHeld) setHeld(held);
  return held;
}

function Working({ since }: { since: number }) {
  const t = useT();
  // Else the conversation, which a screen reader follows, would have it read out every second.
  return <span aria-live="off">{t("transcript.workingFor", { time: duration(useNow(true) - since, t) })}</span>;
}

interface RowsProps extends Omit<StepGroupProps, "detail"> {
  readonly verbose: boolean;
  /** A row was pressed. What the user opened must not be folded away with the group. */
  readonly onUse: () => void;
}

function Rows({ steps, live, verbose, onUse }: RowsProps) {
  const box = useRef<HTMLDivElement>(null);
  // Keeps the grouping when only the scrolled state changes.
  const rows = useMemo(() => groupRows(steps), [steps]);
  // Counts rows and not steps, as one edits row stands for several tools: eight rows are left
  // whole, nine are clipped.
  const clipped = !verbose && rows.length > ROWS_IN_VIEW;
  const failed = steps.filter(hasFailed).length;
  const [scrolled, setScrolled] = useState(false);
  const { keepEnd, letGo, onScroll } = useAtEnd(box);

  // A row also grows after it was added: by its approval, and when it fails and opens.
  useLayoutEffect(() => {
    // The wrapper inside the box is observed, since its height follows the rows.
    const content = box.current?.firstElementChild;
    if (!clipped || !live || !content) return;
    const observer = new ResizeObserver(keepEnd);
    observer.observe(content);
    return () => observer.disconnect();
  }, [clipped, live, keepEnd]);

  // The counterpart of the effect above: it waits until the group is no longer held, so it does
  // not compete with keepEnd. The number of failures is a dependency, so a further one scrolls
  // again. The attribute it looks for is set by the rows in StepRow.
  useLayoutEffect(() => {
    if (!clipped || live || failed === 0) return;
    const row = box.current?.querySelector<HTMLElement>('[data-status="failed"]');
    if (row) box.current?.scrollTo({ top: row.offsetTop });
  }, [clipped, live, failed]);

  return (
    <div
      ref={box}
      className="step-group-rows"
      data-clipped={clipped || undefined}
      data-scrolled={scrolled || undefined}
      onClickCapture={() => {
        // The capture phase comes before the row's own handler, so the end is let go before the
        // pressed row changes its height.
        letGo();
        onUse();
      }}
      onScroll={({ currentTarget }) => {
        onScroll();
        setScrolled(currentTarget.scrollTop > 0);
      }}
    >
      <div>
        {rows.map((row) => (
          <Row key={row.id} row={row} verbose={verbose} />
        ))}
      </div>
    </div>
  );
}

function Row({ row, verbose }: { row: StepGroupRow; verbose: boolean }) {
  // Has to come first: an edits row has tools in place of a single step.
  if (row.kind === "edits") return <EditsRow tools={row.tools} opened={verbose} />;
  if (row.step.kind === "thinking") return <ThoughtRow thought={row.step} />;
  return <StepRow tool={row.step} opened={verbose || hasFailed(row.step)} />;
}
