import { memo, useMemo, useState } from "react";
import { Growing } from "./CodeBlock";
import { definitionsIn } from "./definitions";
import { Definitions, Footnotes, Nodes } from "./Nodes";
import { createReader } from "./reader";
import "./Markdown.css";

interface MarkdownProps {
  readonly text: string;
  /** Its run goes on: long code stays open. */
  readonly growing?: boolean;
  /** More of this very text is to come, so its end is half written. */
  readonly streaming?: boolean;
}

/** Text that a model wrote: nothing in it becomes markup or is fetched. */
export const Markdown = memo(function Markdown({ text, growing = false, streaming = false }: MarkdownProps) {
  const [read] = useState(createReader);
  const blocks = useMemo(() => read(text, streaming), [read, text, streaming]);
  const definitions = useMemo(() => (streaming ? null : definitionsIn(blocks)), [blocks, streaming]);
  return (
    <div className="markdown" data-prose>
      <Growing value={growing}>
        <Definitions value={definitions}>
          <Nodes nodes={blocks} />
          <Footnotes />
        </Definitions>
      </Growing>
    </div>
  );
});
