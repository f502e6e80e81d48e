// What the main process can ask of the agent in a page, and what it answers.
import type { FieldFacts } from "./secret-field";

/** The attribute by which the page's own world finds the file input that the agent chose. */
export const UPLOAD_MARKER = "data-tolvan-upload";

/** The attribute of a password field that the page has turned into one for plain text. */
export const REVEALED_MARKER = "data-tolvan-password";

export interface ElementTarget {
  readonly role: string;
  readonly name: string;
}

export function elementText({ role, name }: ElementTarget): string {
  return name ? `${role} “${name}”` : role;
}

/** An element as the user is told of it, with the reference by which the agent names it. */
export function referenceText(target: ElementTarget, ref: string): string {
  return `${elementText(target)} (${ref})`;
}

/** Seconds that are counted, a clock, or a time in milliseconds, as addresses hold it. */
const TIMES = /(?<!\d)\d+(?::\d\d)+|\d{1,3}(?=\s?(?:s|secs?|seconds?|秒)(?![\p{L}\p{N}]))|(?<!\d)\d{13}(?!\d)/giu;
/** Of the numbers that could be a time in milliseconds, those are. */
const PRESENT_MS = 3_600_000;

/** A button's count, and what the page's agent puts in place of one that goes down by the second. */
const COUNT = /(?<=[(（])\d+(?=[)）]”)/;
const COUNTDOWN = /[(（]…[)）]”/;

/** Whether a name or an address is still the one that was shown. "Resend (59s)" ticks on while the user reads it. */
export function readsAs(shown: string | null, now: string | null): boolean {
  const still = (text: string | null | undefined) =>
    text?.replace(TIMES, (time) =>
      time.length === 13 && Math.abs(Number(time) - Date.now()) > PRESENT_MS ? time : "…",
    );
  const before = now && COUNTDOWN.test(now) ? shown?.replace(COUNT, "…") : shown;
  return still(before) === still(now);
}

/** The reference alone. The read shows it in brackets, and many models copy those too. */
export function bareReference(ref: string): string {
  return /^.* \((e\d+)\)$/s.exec(ref)?.[1] ?? ref.replace(/^\[|]$/g, "");
}

export interface PageRead {
  readonly title: string;
  readonly text: string;
  /** How many lines did not fit. */
  readonly more: number;
  readonly fields: readonly FieldFacts[];
}

export type PageCondition =
  | { readonly kind: "selector"; readonly selector: string }
  | { readonly kind: "text" | "text-gone"; readonly text: string };

type About<Kind extends string, More = unknown> = { readonly kind: Kind; readonly target: ElementTarget } & More;

export type Refusal =
  | { readonly kind: "missing"; readonly ref: string }
  | About<"disabled" | "secret" | "not-editable" | "hidden" | "not-focusable" | "lost-focus" | "frame">
  | About<"not-select" | "one-option" | "not-file" | "one-file">
  | About<"exchanged", { readonly ref: string }>
  | About<"covered", { readonly by: ElementTarget }>
  | About<"other-form", { readonly example: string }>
  | About<"no-option", { readonly value: string; readonly options: readonly string[] }>;

/**
 * `mark` is the label that shows the user where the agent acted. A `ref` may be a whole `referenceText`, which then holds
 * for that element alone: the page may have put another name on it since the user read it.
 */
export interface PageAgent {
  /** Numbers the elements anew: the references of an earlier read are forgotten. */
  read(limit: number): PageRead;
  fields(): FieldFacts[];
  target(ref: string): About<"found", { readonly ref: string }> | Refusal;
  /** What keys would reach; null for the page as a whole. */
  focus(): ElementTarget | null;
  /** Whether code in the page could get at a secret field that shows, or at a hidden one that is filled in. */
  reachesSecret(): boolean;
  /** Draws what stands in this document's secret fields as dots, until it is called with false. */
  maskSecrets(on: boolean): void;
  /** Settles once those dots have been drawn; never in a frame that is out of sight. */
  masksDrawn(): Promise<void>;
  /** "awaits-press": until `pressDone`, nothing else hears that the pointer's button goes down. */
  click(
    ref: string,
    mark: string,
  ): About<"clicked"> | About<"awaits-press", { readonly x: number; readonly y: number }> | Refusal;
  /** What the press met in place of the element, and where to let go. Null in a page that knows of none. */
  pressDone(): { readonly met: ElementTarget | null; readonly x: number; readonly y: number } | null;
  /** "awaits-keys": until `keysDone`, the element alone gets what is typed. */
  type(ref: string, text: string, mark: string): About<"typed"> | About<"awaits-keys"> | Refusal;
  /** Tells the page that the text is whole. `changed`: what the field holds, where that is something else. */
  endTyping(ref: string, text: string): About<"ended", { readonly changed: string | null }> | Refusal;
  /** Before the Enter key, which then reaches the element alone. `sends`: it is to send the field's form. */
  submit(ref: string): About<"awaits-keys", { readonly sends: boolean }> | Refusal;
  /** Why the last Enter did not send its form. */
  unsent(): string | null;
  /** Where in the viewport the pointer reaches the element. */
  point(ref: string, mark: string): About<"point", { readonly x: number; readonly y: number }> | Refusal;
  /** Until `keysDone`, no key reaches a secret field. */
  keys(ref: string | null, mark: string): { readonly kind: "ready"; readonly target: ElementTarget | null } | Refusal;
  keysDone(): { readonly blocked: boolean };
  /** Without a mark it only tells which options the values stand for. */
  select(
    ref: string,
    values: readonly string[],
    mark: string | null,
  ): About<"selected", { readonly chosen: readonly string[] }> | Refusal;
  fileInput(ref: string, files: number, nonce: string, mark: string): About<"marked"> | Refusal;
  check(
    condition: PageCondition,
  ): { readonly kind: "met" | "unmet" } | { readonly kind: "bad-selector"; error: string };
}
