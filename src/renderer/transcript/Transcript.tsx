// Draws the blocks of a conversation that lie near the screen, and an empty space for the others.
import { Fragment, memo, type Ref, use } from "react";
import type { TranscriptDetail } from "../../shared/settings";
import type { RunActivity } from "../../shared/transcript";
import { FoldScope, Reading } from "../content/folds";
import { ConversationImages } from "../content/Images";
import { useT } from "../i18n";
import { lazyView } from "../lazy-view";
import { Boundary } from "../ui";
import { ActivityLine } from "./ActivityLine";
import { AgentRow } from "./AgentRow";
import { type BlockList, blockAt, kindOf, sameBlock, type TranscriptBlock } from "./blocks";
import { Arriving, Item } from "./Item";
import { MessageActions } from "./MessageActions";
import { PlanCard } from "./PlanCard";
import { QuestionsCard } from "./QuestionsCard";
import type { Plan } from "./scroller";
import { isRunning, StepGroup, ThinkingBlock } from "./steps";
import { TranscriptRow } from "./TranscriptRow";
import { TurnFilesCard } from "./TurnFilesCard";

/**
 * The import stands inside the function, so the card's module is asked for when that runs and not
 * together with the transcript.
 */
const VisualCard = lazyView(async () => (await import("./VisualCard")).VisualCard);

interface TranscriptProps {
  readonly sessionId: string;
  readonly blocks: BlockList;
  /**
   * The rows to draw, each with the height of the empty space before it, and the space after the
   * last of them.
   */
  readonly plan: Plan;
  readonly running: boolean;
  readonly activity: RunActivity;
  /** The messages that the agent does not have yet. */
  readonly arriving: readonly string[];
  readonly detail: TranscriptDetail;
  /**
   * Gets the element that holds only rows and spaces. Arriving messages and the activity line lie
   * outside it.
   */
  readonly listRef: Ref<HTMLDivElement>;
}

export function Transcript(props: TranscriptProps) {
  const { sessionId, blocks, plan, running, activity, arriving, detail, listRef } = props;
  // The last block of the conversation, drawn or not. The first arriving message takes its `after`
  // from it, or null if there are no blocks.
  const last = blockAt(blocks, blocks.length - 1);
  const t = useT();
  // Rows that are drawn because the reader scrolls to them are no news for a screen reader.
  const reading = use(Reading);
  // While words arrive there is no other activity.
  const streamed = running && activity.kind === "none" ? lastSaid(blocks) : null;
  return (
    <div className="transcript" role="log" aria-label={t("transcript.label")} aria-live={reading ? "off" : "polite"}>
      <ConversationImages value={sessionId}>
        <div ref={listRef}>
          {plan.rows.map(({ index, block, space }) => {
            // Taken from all blocks and not from the drawn rows: the one above may not be drawn,
            // and `after` would then change as the reader scrolls.
            const above = blockAt(blocks, index - 1);
            return (
              <Fragment key={block.id}>
                <Space height={space} />
                <Row
                  sessionId={sessionId}
                  block={block}
                  index={index}
                  after={above ? kindOf(above) : null}
                  live={running && index === blocks.length - 1}
                  growing={running && index >= blocks.runStart}
                  streaming={index === streamed}
                  detail={detail}
                />
              </Fragment>
            );
          })}
          <Space height={plan.space} />
        </div>
      </ConversationImages>
      {arriving.map((message, place) => (
        <TranscriptRow key={place} kind="user" after={place > 0 ? "user" : last ? kindOf(last) : null}>
          <Arriving message={message} />
        </TranscriptRow>
      ))}
      <div className="transcript-end">
        <ActivityLine activity={activity} detail={detail} />
      </div>
    </div>
  );
}

/** The last block but for notices, which can arrive in the middle of a text. */
function lastSaid(blocks: BlockList): number | null {
  // The search ends at the start of the run, so a reply of an earlier run is never taken for one
  // that still streams. With a run from 3 to 5, a notice at 5 and a text at 4, the result is 4.
  for (let index = blocks.length - 1; index >= blocks.runStart; index--) {
    const block = blockAt(blocks, index);
    if (block && kindOf(block) !== "notice") return index;
  }
  // The run has nothing but notices so far. No index equals null, so no row is marked as
  // streaming.
  return null;
}

function Space({ height }: { height: number }) {
  // A height of 0 gives false, which React does not draw.
  return height > 0 && <div className="transcript-space" style={{ height }} />;
}

interface BlockProps {
  readonly sessionId: string;
  readonly block: TranscriptBlock;
  /** The last block of a run that goes on. */
  readonly live: boolean;
  /**
   * The block belongs to the run that goes on, whether or not it is the last one.
   */
  readonly growing: boolean;
  /**
   * True for one row at most. Block hands it on only to Item, so it has no effect on a group or a
   * card.
   */
  readonly streaming: boolean;
  readonly detail: TranscriptDetail;
}

interface RowProps extends BlockProps {
  readonly index: number;
  readonly after: ReturnType<typeof kindOf> | null;
}

/**
 * The props of a row that `===` can compare; the block is left to sameBlock. A new prop has to be
 * named here too, or a change in it alone would not draw the row again.
 */
const PLAIN_PROPS = ["sessionId", "index", "after", "live", "growing", "streaming", "detail"] as const;

/**
 * The block's id is set as the fold scope because the search looks folds up under that id as well.
 */
const Row = memo(
  function Row({ index, after, ...props }: RowProps) {
    return (
      <TranscriptRow kind={kindOf(props.block)} index={index} after={after}>
        <FoldScope value={props.block.id}>
          <Boundary>
            <Block {...props} />
          </Boundary>
        </FoldScope>
      </TranscriptRow>
    );
  },
  (a, b) => sameBlock(a.block, b.block) && PLAIN_PROPS.every((name) => a[name] === b[name]),
);

function Block({ sessionId, block, live, growing, streaming, detail }: BlockProps) {
  if (block.kind === "group") {
    // A step can still run after another block, such as a notice, has come below its group, so
    // being the last block is not the only sign of a live group.
    return <StepGroup steps={block.steps} live={live || block.steps.some(isRunning)} detail={detail} />;
  }
  if (block.kind === "actions") return <MessageActions sessionId={sessionId} item={block.item} reply={block.reply} />;
  const { item } = block;
  switch (item.kind) {
    case "thinking":
      // Once it has a duration a thought is over, even while it is still the last block. Verbose
      // detail opens it by default, as linesOf assumes for the search.
      return <ThinkingBlock thought={item} live={live && item.durationMs === null} opened={detail === "verbose"} />;
    case "agent":
      return <AgentRow sessionId={sessionId} agent={item} />;
    case "plan":
      return <PlanCard sessionId={sessionId} item={item} />;
    case "questions":
      return <QuestionsCard item={item} />;
    case "turn_files":
      return <TurnFilesCard sessionId={sessionId} item={item} />;
    case "visual":
      return <VisualCard sessionId={sessionId} item={item} />;
    default:
      // Takes the kinds that ItemProps allows. A new kind of item needs a case above or a place in
      // Item, or the types no longer fit.
      return <Item item={item} growing={growing} streaming={streaming} />;
  }
}
