import { memo, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { Growing } from "./CodeBlock";
import { copyAsText } from "./copying";
import { definitionsIn } from "./definitions";
import { Blocks, Definitions, Footnotes } from "./Nodes";
import { outline } from "./outline";
import { createReader } from "./reader";
import "./Markdown.css";

interface MarkdownProps {
  readonly text: string;
  /** Its run goes on: long code stays open. */
  readonly growing?: boolean;
  /** More of this very text is to come, so its end is half written. */
  readonly streaming?: boolean;
  /** The level of its largest headings: one below the heading that it stands under. */
  readonly level?: number;
}

/** Text that a model wrote: nothing in it becomes markup or is fetched. */
export const Markdown = memo(function Markdown({ text, growing = false, streaming = false, level = 2 }: MarkdownProps) {
  const [read] = useState(createReader);
  const blocks = useMemo(() => read(text, streaming), [read, text, streaming]);
  const definitions = useMemo(() => (streaming ? null : definitionsIn(blocks)), [blocks, streaming]);
  const element = useRef<HTMLDivElement>(null);
  const outlined = streaming ? blocks.length : blocks;
  // Set on the page, for a level depends on the headings before it, and a finished block is not drawn again.
  useLayoutEffect(() => {
    const headings = [...(element.current?.querySelectorAll("h3, h4, h5, h6") ?? [])];
    const levels = outline(
      headings.map(({ tagName }) => Number(tagName.charAt(1))),
      level,
    ).map(String);
    for (const [index, heading] of headings.entries()) {
      if (heading.ariaLevel !== levels[index]) heading.ariaLevel = levels[index] ?? null;
    }
  }, [outlined, level]);
  // Of the document, since a selection can reach over several texts. The same listener counts once.
  useEffect(() => document.addEventListener("copy", copyAsText), []);
  return (
    <div ref={element} className="markdown" data-prose data-streaming={streaming || undefined}>
      <Growing value={growing}>
        <Definitions value={definitions}>
          <Blocks nodes={blocks} />
          <Footnotes />
        </Definitions>
      </Growing>
    </div>
  );
});
