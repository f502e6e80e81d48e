// The conversation's edge, graduated by the user's messages.
import { type KeyboardEvent, memo, useMemo, useState } from "react";
import type { UserItem } from "../../../shared/transcript";
import { useT } from "../../i18n";
import { type BlockList, turnAt, turnCount } from "../blocks";
import { firstLine } from "../steps";
import { ticksFor } from "./rail-ticks";
import "./Rail.css";

const PEEK_HEIGHT = 92;
/** More than a name needs and than the card shows. */
const TEXT_LIMIT = 400;

interface RailProps {
  readonly blocks: BlockList;
  readonly height: number;
  readonly current: number;
  readonly onPick: (blockIndex: number) => void;
}

export const Rail = memo(function Rail({ blocks, height, current, onPick }: RailProps) {
  const t = useT();
  const count = turnCount(blocks);
  // A tick can stand for several turns, from `first` to `last`, when the height has no room for
  // one each.
  const { ticks, gap } = useMemo(() => ticksFor(count, height), [count, height]);
  const [peek, setPeek] = useState<number | null>(null);
  if (count < 2 || height === 0) return null;
  // Follows the gap between 4 and 10 pixels: a gap of 7.4 gives 7, one of 2 gives 4, one of 25
  // gives 10.
  const size = Math.min(10, Math.max(4, Math.round(gap)));
  // The slot can outlast its tick when the ticks are laid out anew; it then yields undefined and
  // no card is drawn.
  const peeked = peek === null ? undefined : ticks[peek];
  const textOf = (turn: number) => messageText(turnAt(blocks, turn)?.item) || t("transcript.image");
  return (
    <nav className="rail" aria-label={t("turnRail.label")}>
      {ticks.map(({ first, last, top }, slot) => {
        const on = current >= first && current <= last;
        // Clears the card only if it is still this tick's. With the focus on slot 2 and the
        // pointer on slot 5, a blur of slot 2 leaves the card of slot 5 open.
        const leave = () => setPeek((now) => (now === slot ? null : now));
        return (
          <button
            key={slot}
            type="button"
            style={{ top: Math.round(top - size / 2), height: size }}
            aria-label={t("transcript.pinned", { text: firstLine(textOf(first)) })}
            aria-current={on || undefined}
            tabIndex={on ? 0 : -1}
            data-distance={peek === null ? undefined : Math.min(3, Math.abs(slot - peek))}
            onPointerEnter={() => setPeek(slot)}
            onFocus={() => setPeek(slot)}
            onPointerLeave={leave}
            onBlur={leave}
            onKeyDown={moveAlongRail}
            onClick={() => onPick(turnAt(blocks, first)?.index ?? 0)}
          />
        );
      })}
      {peeked && (
        <div
          className="rail-peek"
          style={{ top: Math.max(0, Math.min(height - PEEK_HEIGHT, peeked.top - PEEK_HEIGHT / 2)) }}
          aria-hidden
        >
          <div>
            <p>{textOf(peeked.first)}</p>
          </div>
        </div>
      )}
    </nav>
  );
}, sameRail);

/** The blocks are new with every event, the user's messages among them are not. */
function sameRail(a: RailProps, b: RailProps): boolean {
  // Comparing the last turn's item and index, with `older`, stands in for comparing all turns. An
  // answer growing after the last message therefore leaves the rail undrawn, while a new message
  // or a shifted index draws it.
  const [last, other] = [a, b].map(({ blocks }) => turnAt(blocks, turnCount(blocks) - 1));
  const sameTurns = a.blocks.older === b.blocks.older && last?.item === other?.item && last?.index === other?.index;
  return sameTurns && a.height === b.height && a.current === b.current && a.onPick === b.onPick;
}

/**
 * A missing turn gives an empty text, and so does a message without words; the caller then falls
 * back to the image label. The cut comes after the skill's name is put in front, so both share the
 * limit.
 */
function messageText(item: UserItem | undefined): string {
  if (!item) return "";
  return (item.skill === null ? item.text : `/${item.skill} ${item.text}`).slice(0, TEXT_LIMIT);
}

/**
 * Moves the focus alone, which opens the card through `onFocus`; the conversation stays put until
 * a click. The default is prevented so that the arrows do not scroll as well.
 */
function moveAlongRail(event: KeyboardEvent<HTMLElement>): void {
  if (event.key !== "ArrowUp" && event.key !== "ArrowDown") return;
  event.preventDefault();
  const { previousElementSibling, nextElementSibling } = event.currentTarget;
  const next = event.key === "ArrowUp" ? previousElementSibling : nextElementSibling;
  // Past the last tick the sibling may be the card, a div, and before the first it is null; in
  // both cases the focus stays.
  if (next instanceof HTMLButtonElement) next.focus();
}
