// The model's thinking: one faint line among the steps, or a block of its own.
import { Lightbulb } from "lucide-react";
import { memo } from "react";
import type { ThinkingItem } from "../../../shared/transcript";
import { useFold } from "../../content/folds";
import { longText } from "../../content/long-text";
import { useT } from "../../i18n";
import { FoldArrow, Mark, Spinner } from "../../ui";
import { thinkingTitle, thoughtLine } from "./step-text";
import "./Thought.css";

/** More than two lines hold. */
const CLAMPED_CHARACTERS = 2_000;

/**
 * `memo` compares the item by reference, so a thought has to arrive as a new object for its line
 * to change with it.
 */
export const ThoughtRow = memo(function ThoughtRow({ thought }: { thought: ThinkingItem }) {
  const t = useT();
  return (
    <div className="thought-row">
      <Mark>
        <Lightbulb />
      </Mark>
      <span className="cut">{thoughtLine(thought, t)}</span>
    </div>
  );
});

interface ThinkingBlockProps {
  readonly thought: ThinkingItem;
  readonly live: boolean;
  readonly opened: boolean;
}

/**
 * The head button is there in either state; the paragraph below it appears only if the trimmed
 * text has something in it. While closed, the paragraph gets at most the first 2,000 characters
 * and `data-clamped`, so a long thought does not put all its text in the page. Opening hands the
 * whole text to `longText` and drops the attribute, since `undefined` removes it where `false`
 * would be written out.
 */
export const ThinkingBlock = memo(function ThinkingBlock({ thought, live, opened }: ThinkingBlockProps) {
  const t = useT();
  const [open, toggle] = useFold(thought.id, opened);
  const text = thought.text.trim();
  return (
    <>
      <button type="button" className="transcript-head" aria-expanded={open} onClick={toggle}>
        <Mark>{live ? <Spinner /> : <FoldArrow />}</Mark>
        {live ? t("transcript.thinking") : thinkingTitle(thought, t)}
      </button>
      {text && (
        <p className="thought-text" data-prose data-clamped={!open || undefined}>
          {open ? longText(text) : text.slice(0, CLAMPED_CHARACTERS)}
        </p>
      )}
    </>
  );
});
