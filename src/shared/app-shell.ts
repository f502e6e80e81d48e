// What the open sessions are doing, as the tray and the question before quitting tell it.
import { goalWorks } from "./goal";
import { isMidRun, type OpenSessionActivity } from "./session";
import type { Translate } from "./strings";
import { unreachable } from "./unreachable";

export type TrayEntry =
  | { readonly kind: "waiting-header" }
  | {
      readonly kind: "waiting";
      readonly sessionId: string;
      readonly title: string | null;
      readonly what: "question" | "approval";
    }
  | { readonly kind: "running"; readonly count: number }
  | { readonly kind: "new-session" }
  | { readonly kind: "open" }
  | { readonly kind: "pause-goals"; readonly goals: number }
  | { readonly kind: "loops-note" }
  | { readonly kind: "quit"; readonly stops: number };

/**
 * Null stands for a session without a title and keeps its place, so the length is still the number
 * of sessions.
 */
type Titles = readonly (string | null)[];

/** What quitting would stop, by session title. */
export interface QuitQuestion {
  readonly running: Titles;
  readonly goals: Titles;
  readonly loops: Titles;
  readonly editors: Titles;
}

/**
 * Both states hold for the user; `trayEntries` tells them apart as a question or an approval.
 */
function waits({ state }: OpenSessionActivity): boolean {
  return state === "waiting" || state === "question";
}

function runs({ state }: OpenSessionActivity): boolean {
  return isMidRun(state);
}

/**
 * The order of the pushes is the order of the entries, and `hasLineAbove` relies on the waiting
 * sessions standing together. With no activity the result is new-session, open, pause-goals with 0
 * goals, and quit with 0 stops.
 */
export function trayEntries(activity: readonly OpenSessionActivity[]): TrayEntry[] {
  const entries: TrayEntry[] = [];
  const waiting = activity.filter(waits);
  const running = activity.filter(runs).length;
  if (waiting.length > 0) entries.push({ kind: "waiting-header" });
  for (const { id, title, state } of waiting) {
    entries.push({ kind: "waiting", sessionId: id, title, what: state === "question" ? "question" : "approval" });
  }
  if (running > 0) entries.push({ kind: "running", count: running });
  entries.push({ kind: "new-session" }, { kind: "open" });
  // Present even when no goal is at work; the entry then carries 0.
  entries.push({ kind: "pause-goals", goals: activity.filter(({ goal }) => goalWorks(goal)).length });
  if (activity.some(({ loops }) => loops)) entries.push({ kind: "loops-note" });
  return [...entries, { kind: "quit", stops: running }];
}

/** Whether a tray entry has a separator above it: one closes the group of waiting sessions, one stands before Quit. */
export function hasLineAbove(entry: TrayEntry, before: TrayEntry | undefined): boolean {
  // For a header, two waiting sessions and a running entry, the line stands above the running one:
  // its predecessor is waiting and it is not. The first entry has no predecessor and gets none
  // unless it is quit.
  return entry.kind === "quit" || (before?.kind === "waiting" && entry.kind !== "waiting");
}

export function trayLabel(entry: TrayEntry, t: Translate): string {
  switch (entry.kind) {
    case "waiting-header":
      return t("tray.waiting");
    case "waiting":
      // The key comes from the entry's `what`, so it is either `tray.question` or `tray.approval`,
      // and both must exist among the strings.
      return t(`tray.${entry.what}`, { title: entry.title ?? t("session.untitled") });
    case "running":
      return t(entry.count === 1 ? "tray.runningOne" : "tray.runningMany", { count: String(entry.count) });
    case "new-session":
      return t("tray.newSession");
    case "open":
      return t("tray.open");
    case "pause-goals":
      return t("tray.pauseGoals");
    case "loops-note":
      return t("tray.loopsNote");
    case "quit":
      if (entry.stops === 0) return t("tray.quit");
      // One and many have keys of their own, and zero has taken the plain label above.
      return t(entry.stops === 1 ? "tray.quitStopsOne" : "tray.quitStopsMany", { count: String(entry.stops) });
    default:
      // The cases cover each kind, so `entry` has the type never here; a kind added to the union
      // without a case would lose that.
      return unreachable(entry);
  }
}

/** The work that a quit would stop; null when nothing goes on. */
export function quitQuestion(activity: readonly OpenSessionActivity[]): QuitQuestion | null {
  // One session can stand in several lists, for example with a running turn and an open editor.
  // Sessions with subagents count as running here, while the tray's `stops` goes by the state
  // alone.
  const titles = (test: (session: OpenSessionActivity) => boolean) => activity.filter(test).map(({ title }) => title);
  const question = {
    running: titles((session) => runs(session) || session.subagents),
    goals: titles(({ goal }) => goalWorks(goal)),
    loops: titles(({ loops }) => loops),
    editors: titles(({ editor }) => editor),
  };
  // Tests the lengths and not the titles, so a single untitled session is enough to ask.
  return Object.values(question).some((list) => list.length > 0) ? question : null;
}
