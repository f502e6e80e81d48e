// Find in the conversation. Matches are painted over the text, so a search changes nothing on the page.
import { ChevronDown, ChevronUp, X } from "lucide-react";
import { type KeyboardEvent, type RefObject, useEffect, useEffectEvent, useRef, useState } from "react";
import type { TranscriptDetail } from "../../../shared/settings";
import type { Translate } from "../../../shared/strings";
import type { FoldChoices } from "../../content/folds";
import { useT } from "../../i18n";
import { Column, IconButton } from "../../ui";
import type { BlockList } from "../blocks";
import type { Scroller } from "../scroller";
import { MATCH_LIMIT, Search, type Searched } from "./find";
import "./FindBar.css";

/**
 * Each keystroke clears the timer and starts it again, so a search begins once typing has paused
 * this long.
 */
const SEARCH_DELAY_MS = 150;

interface FindBarProps {
  readonly box: RefObject<HTMLElement | null>;
  readonly scroller: Scroller;
  readonly blocks: BlockList;
  readonly detail: TranscriptDetail;
  readonly folds: FoldChoices;
  /** Older messages are still on their way. */
  readonly incomplete: boolean;
  /** Rises each time the user asks for the bar. */
  readonly focus: number;
  readonly onClose: () => void;
}

/**
 * Typing changes only the query. After the delay an effect prepares a search, runs it and stores
 * it in a new result record, which redraws the count and repaints the highlights. Until then the
 * field is ahead of the result, and the buttons still move through the old matches.
 */
export function FindBar({ box, incomplete, focus, onClose, ...conversation }: FindBarProps) {
  const t = useT();
  const field = useRef<HTMLInputElement>(null);
  const [query, setQuery] = useState("");
  // A search changes in place; each change gets a new record.
  const [result, setResult] = useState({ search: new Search(""), incomplete });
  const { search } = result;

  // The callback alters the search in place, so the new record around it is what makes React
  // render and the highlight effect run again, even when the search is the same object.
  function change(next: Search, how: (where: Searched) => void): void {
    if (box.current) how({ ...conversation, box: box.current, t });
    setResult({ search: next, incomplete });
  }
  const move = (step: 1 | -1) => change(search, (where) => search.move(where, step));
  // An effect event, so after the wait in `searchNow` it sees the latest blocks and search. The
  // same search only recounts and keeps its place; a new one also scrolls to its first match in
  // view or after.
  const finish = useEffectEvent((next: Search) =>
    change(next, (where) => (next === search ? next.run(where) : next.start(where))),
  );
  const searchNow = useEffectEvent(async (signal: AbortSignal) => {
    // With an unchanged query the old search is kept, and with it the current match and the counts
    // of rows already seen, so arriving messages do not throw the reader back.
    const next = query === search.query ? search : new Search(query);
    await next.prepare({ ...conversation, t }, signal);
    // The query or the blocks may have changed during the wait; a newer search is then due, and
    // this one must not replace its result.
    if (!signal.aborted) finish(next);
  });

  useEffect(() => {
    const outdated = new AbortController();
    const timer = setTimeout(() => {
      searchNow(outdated.signal).catch((failure: unknown) => console.error("Searching failed", failure));
    }, SEARCH_DELAY_MS);
    // Clearing the timer stops a search that has not begun, and the signal stops one that is
    // already between slices.
    return () => {
      clearTimeout(timer);
      outdated.abort();
    };
  }, [query, conversation.blocks.content, conversation.detail, incomplete]);

  // Asking again while the bar is open raises the number, which selects the old query so that
  // typing replaces it.
  useEffect(() => {
    field.current?.focus();
    field.current?.select();
  }, [focus]);

  useHighlights(result, conversation.scroller, box);

  function onKeyDown(event: KeyboardEvent): void {
    // During composition Enter and Escape belong to the input method.
    if (event.nativeEvent.isComposing) return;
    if (event.key === "Escape") {
      event.stopPropagation();
      onClose();
    } else if (event.key === "Enter" && event.target === field.current) {
      // Limited to the field, since Enter on one of the buttons has to press that button.
      event.preventDefault();
      move(event.shiftKey ? -1 : 1);
    }
  }

  const none = search.matches.length === 0;
  // A count shows only if it belongs to the query in the field. Zero matches stay unsaid while
  // older messages were missing at the search, as those may hold some; three matches would be
  // shown even then.
  const counted = query !== "" && query === search.query && !(none && result.incomplete);
  return (
    <div className="find-bar">
      <Column>
        <search aria-label={t("find.label")} onKeyDown={onKeyDown}>
          <div className="find-bar-row">
            <input
              ref={field}
              aria-label={t("find.field")}
              placeholder={t("find.field")}
              spellCheck={false}
              value={query}
              onChange={(event) => setQuery(event.target.value)}
            />
            <output className="fig">{counted && countText(search, t)}</output>
            <IconButton
              small
              label={t("find.previous")}
              icon={<ChevronUp />}
              disabled={none}
              onClick={() => move(-1)}
            />
            <IconButton small label={t("find.next")} icon={<ChevronDown />} disabled={none} onClick={() => move(1)} />
            <IconButton small label={t("find.close")} icon={<X />} onClick={onClose} />
          </div>
          {counted && none && <p className="help">{t("find.noneHint")}</p>}
        </search>
      </Column>
    </div>
  );
}

/**
 * `current` counts from 0, so the first of 12 reads as 1. Exactly 1000 matches also take the
 * capped text, because the search stops there.
 */
function countText({ matches: { length: total }, current }: Search, t: Translate): string {
  if (total === 0) return t("find.none");
  return t(total === MATCH_LIMIT ? "find.countCapped" : "find.count", { current: current + 1, total });
}

/** Paints the matches again whenever rows come, go or change. */
function useHighlights(result: { readonly search: Search }, scroller: Scroller, box: FindBarProps["box"]): void {
  useEffect(() => {
    if (!box.current || result.search.matches.length === 0) return;
    function paint(): void {
      const { all, current } = result.search.ranges(scroller);
      CSS.highlights.set("find", new Highlight(...all));
      CSS.highlights.set("find-current", current ? new Highlight(current) : new Highlight());
    }
    paint();
    // Ranges point at text nodes, which go when rows are redrawn. Highlights do not change the
    // tree, so painting does not set off the observer again.
    const observer = new MutationObserver(paint);
    observer.observe(box.current, { subtree: true, childList: true, characterData: true });
    return () => {
      observer.disconnect();
      CSS.highlights.delete("find");
      CSS.highlights.delete("find-current");
    };
  }, [result, scroller, box]);
}
