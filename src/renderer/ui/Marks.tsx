// Small signs of state, and measures.
import { LoaderCircle } from "lucide-react";
import type { ComponentProps, ReactNode } from "react";
import { classes } from "./classes";
import "./Marks.css";

/** A mark with a label is an image to a screen reader and has a tooltip; without one it is decoration. */
function named(label: string | undefined) {
  return label === undefined ? { "aria-hidden": true } : { role: "img", "aria-label": label, "data-tip": label };
}

/** The 15 px place on a list's axis. Words that follow after a gap of 8 px begin at `--words`. */
export function Mark({ className, children }: { className?: string | undefined; children?: ReactNode }) {
  return <span className={classes("ui-mark", className)}>{children}</span>;
}

export function Spinner({ label }: { label?: string | undefined }) {
  // The box turns, not the drawing: only then does the compositor animate it without repainting.
  return (
    <span className="ui-spinner" {...named(label)}>
      <LoaderCircle size={15} />
    </span>
  );
}

export type DotTone = "plain" | "hollow" | "yours" | "info" | "err" | "ok" | "accent";

export function Dot({ tone = "plain", label }: { tone?: DotTone | undefined; label?: string | undefined }) {
  return <span className="ui-dot" data-tone={tone} {...named(label)} />;
}

export type Tone = "ok" | "warn" | "err" | "info" | "accent";

export function Badge({ tone, className, ...rest }: ComponentProps<"span"> & { tone?: Tone | undefined }) {
  return <span className={classes("ui-badge", tone, className)} {...rest} />;
}

function percent(part: number): number {
  return Math.round(Math.min(1, Math.max(0, part)) * 100);
}

/** A part of a whole (0 to 1) as a ring; the figure stands beside it in words. */
export function Ring({ value }: { value: number }) {
  return (
    <i className="ui-ring" style={{ background: `conic-gradient(currentColor ${percent(value)}%, var(--line-2) 0)` }} />
  );
}
