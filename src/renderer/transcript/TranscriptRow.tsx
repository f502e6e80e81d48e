import type { ReactNode } from "react";
import type { TranscriptItem } from "../../shared/transcript";
import "./Transcript.css";

interface TranscriptRowProps {
  readonly kind: TranscriptItem["kind"] | "group" | "activity";
  /** The row's place in a transcript that draws only some of its rows. */
  readonly index?: number | undefined;
  /** The kind of the row above, which decides the space between the two; null for the first row. */
  readonly after?: TranscriptRowProps["kind"] | null | undefined;
  readonly children: ReactNode;
}

/** One entry of a `.transcript`, with the space above it and its piece of the line. */
export function TranscriptRow({ kind, index, after, children }: TranscriptRowProps) {
  return (
    <div className="transcript-row" data-kind={kind} data-index={index} data-after={after === null ? "nothing" : after}>
      {children}
    </div>
  );
}
