import type { Point, Rect } from "../types";

/** A text matches whole, with its white space collapsed; a regular expression matches any part. */
type Words = string | RegExp;

/** What is given must all hold. Of several matches the first that can be used is taken. */
interface Description<Text = Words> {
  /** Visible text; the innermost element that has it. */
  readonly text?: Text;
  /** The accessible name: `aria-label`, a label, a button's text, `title`, `placeholder`, `alt`. */
  readonly label?: Text;
  readonly selector?: string;
  /** A selector for an element around it. */
  readonly within?: string;
  /** Which of the visible matches, from 0; -1 is the last. */
  readonly nth?: number;
}

/** A CSS selector, or a description. */
export type Target = string | Description;

export type SentWords = string | { readonly source: string; readonly flags: string };
export type Query = Description<SentWords>;

/** "reachable": also still, in view and not covered. "usable": also enabled. */
export type Need = "visible" | "reachable" | "usable";

export type Sighting =
  | { readonly kind: "found"; readonly point: Point; readonly box: Rect; readonly text: string }
  | { readonly kind: "missing"; readonly reason: string };

export function toQuery(target: Target): Query {
  if (typeof target === "string") return { selector: target };
  const { text, label, ...rest } = target;
  const send = (words: Words) => (typeof words === "string" ? words : { source: words.source, flags: words.flags });
  return {
    ...rest,
    ...(text !== undefined && { text: send(text) }),
    ...(label !== undefined && { label: send(label) }),
  };
}

export function describeTarget(target: Target): string {
  if (typeof target === "string") return `"${target}"`;
  const show = (value: unknown) => (typeof value === "string" ? `"${value}"` : String(value));
  return Object.entries(target)
    .map(([name, value]) => `${name} ${show(value)}`)
    .join(", ");
}
