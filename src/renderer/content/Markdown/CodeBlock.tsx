import type { Code } from "mdast";
import { createContext, Fragment, memo, startTransition, use, useEffect, useState } from "react";
import { useT } from "../../i18n";
import { useDesktopSettings } from "../../streams";
import { Button } from "../../ui";
import { CodeFrame } from "../CodeFrame";
import { DiagramBlock } from "../Diagram";
import { useFold } from "../folds";
import { type HighlightedLines, highlight, knownHighlight, tokenStyle } from "../highlight";
import { startOf } from "./parse";
import { characterRuns } from "./runs";

const SETTLE_MS = 150;
const FOLD_LINES = 30;
/** A longer line has no colours to lose. */
const LONG_LINE = 2000;
/** Where letters run to the left and to the right in turns, the engine takes the square of what stands in one box. */
const LONGEST_RUN = 20_000;

/** Whether the text around the caller still streams in. */
export const Growing = createContext(false);

export function CodeBlock({ node }: { node: Code }) {
  const growing = use(Growing);
  const listing = { text: node.value, language: node.lang ?? "", name: String(startOf(node)), growing };
  if (node.lang !== "mermaid") return <Listing {...listing} />;
  return <MermaidBlock {...listing} unfinished={growing && node.data?.unclosed === true} />;
}

/** The user chooses when it is drawn: never, once its code is whole, or line by line as that arrives. */
function MermaidBlock({ unfinished, ...listing }: ListingProps & { readonly unfinished: boolean }) {
  const mode = useDesktopSettings()?.mermaid ?? "final";
  if (mode === "off" || (mode === "final" && unfinished)) return <Listing {...listing} />;
  return <DiagramBlock text={listing.text} name={listing.name} unfinished={unfinished} />;
}

interface ListingProps {
  readonly text: string;
  readonly language: string;
  readonly name: string;
  readonly growing: boolean;
}

function Listing({ text, language, name, growing }: ListingProps) {
  const t = useT();
  const [open, toggle] = useFold(`code:${name}`, growing);
  const colours = useColours(text, language.toLowerCase());
  const lines = text.split(/\r?\n/);
  // In runs of lines, so that only the last run of a growing block is laid out again.
  const runs = Array.from({ length: open ? Math.ceil(lines.length / FOLD_LINES) : 1 }, (_, run) => run * FOLD_LINES);
  return (
    <CodeFrame language={language} text={text} copyLabel={t("code.copy")}>
      <pre>
        {runs.map((first) => (
          <Run key={first} first={first} text={lines.slice(first, first + FOLD_LINES).join("\n")} colours={colours} />
        ))}
      </pre>
      {lines.length > FOLD_LINES && !growing && (
        <Button variant="quiet" aria-expanded={open} onClick={toggle}>
          {open ? t("code.showLess") : t("code.showAll", { count: lines.length })}
        </Button>
      )}
    </CodeFrame>
  );
}

const Run = memo(function Run({
  first,
  text,
  colours,
}: {
  first: number;
  text: string;
  colours: HighlightedLines | null;
}) {
  const lines = text.split("\n");
  if (!colours && !lines.some(isLong)) return <code className="markdown-lines">{`${text}\n`}</code>;
  return (
    <code className="markdown-lines">
      {lines.map((line, index) => (
        <Fragment key={index}>
          {isLong(line) ? <LongLine line={line} /> : coloured(line, colours?.[first + index] ?? [])}
        </Fragment>
      ))}
    </code>
  );
});

function isLong(line: string): boolean {
  return line.length > LONG_LINE;
}

/** A run may end inside a word, so a line has several only while it grows, or where one would hold the window. */
function LongLine({ line }: { line: string }) {
  if (!use(Growing) && line.length <= LONGEST_RUN) return `${line}\n`;
  const runs = characterRuns(line).map((run, index) => (
    <span key={index} className="markdown-characters">
      {run}
    </span>
  ));
  return [...runs, "\n"];
}

/** The tokens may be those of an earlier, shorter line: what came since stays plain. */
function coloured(line: string, tokens: HighlightedLines[number]) {
  let end = 0;
  const spans = tokens.map((token) => {
    const start = end;
    end += token.content.length;
    return (
      <span key={start} style={tokenStyle(token)}>
        {line.slice(start, end)}
      </span>
    );
  });
  return [...spans, `${line.slice(end)}\n`];
}

/** Colours come once the text rests, and stay on the lines they were made for while it grows on. */
function useColours(text: string, language: string): HighlightedLines | null {
  const [made, setMade] = useState(() => ({ text, language, lines: knownHighlight(text, language) }));
  const current = made.lines !== null && made.text === text && made.language === language;
  useEffect(() => {
    if (current || language === "") return;
    let wanted = true;
    const timer = setTimeout(() => {
      highlight(text, language).then(
        // A long block is thousands of elements: key presses go first.
        (lines) => wanted && startTransition(() => setMade({ text, language, lines })),
        (failure: unknown) => console.error("Highlighting failed", failure),
      );
    }, SETTLE_MS);
    return () => {
      wanted = false;
      clearTimeout(timer);
    };
  }, [text, language, current]);
  return made.language === language && text.startsWith(made.text) ? made.lines : null;
}
