import { memo, useMemo, useState } from "react";
import { Growing } from "./CodeBlock";
import { Definitions, definitionsIn, Footnotes, Nodes } from "./Nodes";
import { createReader } from "./reader";
import "./Markdown.css";

/** Text that a model wrote: nothing in it becomes markup or is fetched. `growing` while it still streams in. */
export const Markdown = memo(function Markdown({ text, growing = false }: { text: string; growing?: boolean }) {
  const [read] = useState(createReader);
  const blocks = useMemo(() => read(text, growing), [read, text, growing]);
  const definitions = useMemo(() => (growing ? null : definitionsIn(blocks)), [blocks, growing]);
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
