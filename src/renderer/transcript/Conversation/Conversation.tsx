// The box in which a session's transcript scrolls, with its rail, its find bar and the way back to the end.
import { ArrowDown } from "lucide-react";
import {
  memo,
  type Ref,
  type RefObject,
  useCallback,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useReducer,
  useRef,
  useState,
} from "react";
import { type ItemList, missingEnd } from "../../../shared/session";
import type { TranscriptDetail } from "../../../shared/settings";
import type { RunActivity } from "../../../shared/transcript";
import { type FoldChoices, Folds, Reading } from "../../content/folds";
import { useT } from "../../i18n";
import { isChord, usePageKeys } from "../../keys";
import { useOverlayOpen } from "../../ui";
import { toBlocks } from "../blocks";
import { type Bookmark, Scroller } from "../scroller";
import { Transcript } from "../Transcript";
import { FindBar } from "./FindBar";
import { Rail } from "./Rail";
import { useLongCopy } from "./use-long-copy";
import "./Conversation.css";

export interface ConversationHandle {
  /** Goes to the end, and stays there as rows arrive. */
  readonly follow: () => void;
}

/** What the reader left behind when another view took the conversation's place. */
export interface Reader {
  readonly folds: FoldChoices;
  bookmark: Bookmark | null;
}

interface ConversationProps {
  readonly ref: Ref<ConversationHandle>;
  readonly sessionId: string;
  readonly items: ItemList;
  readonly running: boolean;
  readonly activity: RunActivity;
  readonly arriving: readonly string[];
  readonly detail: TranscriptDetail;
  readonly reader: Reader;
}

export const Conversation = memo(function Conversation({ ref, items, detail, reader, ...run }: ConversationProps) {
  const box = useRef<HTMLDivElement>(null);
  const list = useRef<HTMLDivElement>(null);
  const blocks = useMemo(() => toBlocks(items, detail), [items, detail]);
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  const [scroller] = useState(() => new Scroller(blocks, redraw, reader.bookmark));
  const { folds } = reader;
  const find = useFind(box);
  useLongCopy(blocks, scroller, { detail, folds, t: useT() });
  const reveal = useCallback((index: number) => void scroller.reveal(index), [scroller]);

  useImperativeHandle(ref, () => ({ follow: () => scroller.follow() }), [scroller]);
  useLayoutEffect(() => {
    if (!box.current || !list.current) return;
    const letGo = scroller.attach(box.current, list.current);
    return () => {
      letGo();
      reader.bookmark = scroller.bookmark();
    };
  }, [scroller, reader]);
  useLayoutEffect(() => scroller.settle());

  const plan = scroller.plan(blocks);
  const { height, away, left, turn } = scroller.place;
  return (
    <div className="conversation transcript-frame">
      <Rail blocks={blocks} height={height} current={turn} onPick={reveal} />
      {find.asked > 0 && (
        <FindBar
          box={box}
          scroller={scroller}
          blocks={blocks}
          detail={detail}
          folds={folds}
          incomplete={missingEnd(items) > 0}
          focus={find.asked}
          onClose={find.close}
        />
      )}
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls the box only when it can have the focus */}
      <div ref={box} className="conversation-scroller" data-finding={find.asked > 0 || undefined} tabIndex={0}>
        <Folds value={folds}>
          <Reading value={left !== null}>
            <Transcript {...run} blocks={blocks} plan={plan} detail={detail} listRef={list} />
          </Reading>
        </Folds>
      </div>
      {away && (
        <JumpButton
          count={Math.max(0, blocks.content - (left ?? blocks.content))}
          onJump={(pressedByKey) => {
            // The button is about to go, and would take the focus with it.
            if (pressedByKey) box.current?.focus();
            scroller.follow();
          }}
        />
      )}
    </div>
  );
});

function JumpButton({ count, onJump }: { count: number; onJump: (pressedByKey: boolean) => void }) {
  const t = useT();
  return (
    <button
      type="button"
      className="conversation-jump num"
      aria-label={count > 0 ? t("transcript.jumpNew", { count }) : t("transcript.jump")}
      data-tip={t("transcript.jump")}
      onMouseDown={(event) => event.preventDefault()}
      onClick={({ detail }) => onJump(detail === 0)}
    >
      <ArrowDown />
      {count > 0 && <span>{count}</span>}
    </button>
  );
}

/** `asked` counts the requests for the find bar, and is 0 while it is closed. */
function useFind(box: RefObject<HTMLElement | null>) {
  const [asked, setAsked] = useState(0);
  const before = useRef<Element | null>(null);
  const covered = useOverlayOpen();
  usePageKeys((event) => {
    if (!isChord(event, "F") || covered || !box.current?.checkVisibility()) return;
    // A terminal keeps the key, and an editor has a find of its own.
    const focused = document.activeElement;
    if (event.defaultPrevented || focused?.closest(".xterm")) return;
    event.preventDefault();
    if (!focused?.closest(".find-bar")) before.current = focused;
    setAsked((count) => count + 1);
  });
  function close(): void {
    setAsked(0);
    if (before.current instanceof HTMLElement) before.current.focus({ preventScroll: true });
  }
  return { asked, close };
}
