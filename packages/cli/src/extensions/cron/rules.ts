// What settings and environment allow loops, and how loops are named to the user and the agent.
import { type InWords, inEnglish, type Sentence } from "@tolvan-ai/base";
import type { ExtensionContext } from "../../api/extension-context";
import { loopMaxAgeDays } from "../../shared/loops";
import type { Schedule } from "./schedule";
import type { Loop, Pace } from "./scheduler";

const DAY_MS = 86_400_000;
const MAX_SHOWN_PROMPT = 80;

/**
 * Only an explicit `false` in the settings counts, while any non-empty value of the variable turns
 * loops off, "0" included.
 */
export function loopsAreOff({ settingsManager }: Pick<ExtensionContext, "settingsManager">): boolean {
  return settingsManager.getSettings().experimental?.cron === false || Boolean(process.env["TOLVAN_DISABLE_CRON"]);
}

/** After how many days a loop ends by itself; 0 is never. */
export function loopDays({ settingsManager }: Pick<ExtensionContext, "settingsManager">): number {
  const setting = settingsManager.getSettings().experimental?.cronRecurringMaxAgeDays;
  return loopMaxAgeDays(process.env["TOLVAN_CRON_MAX_AGE_DAYS"], setting);
}

export function recurring(schedule: Schedule, ctx: ExtensionContext): Pace {
  const days = loopDays(ctx);
  // A limit of 0 days becomes Infinity, since adding nothing to the present time would make the
  // loop expire at once.
  return { kind: "recurring", schedule, expiresAt: days === 0 ? Number.POSITIVE_INFINITY : Date.now() + days * DAY_MS };
}

export function selfPaced(): Pace {
  return { kind: "self-paced", endsAt: Date.now() + DAY_MS };
}

export function loopLabel({ pace, prompt }: Loop, inWords: InWords): string {
  // Keeps a label on one line: "follow\nloop.md" shows as "follow loop.md".
  const line = prompt.replace(/\s+/g, " ");
  // Spreading cuts between code points, so no half of a surrogate pair is left at the end.
  const shown = line.length > MAX_SHOWN_PROMPT ? `${[...line].slice(0, MAX_SHOWN_PROMPT).join("")}…` : line;
  // An empty prompt, as after a bare `/loop`, gets a name of its own.
  const task = shown || inWords([{ key: "loops.autonomous" }]);
  const schedule = pace.kind === "recurring" ? pace.schedule.describe(inWords) : null;
  return inWords([{ key: `loops.${pace.kind}`, values: { task, schedule } }]);
}

export function describeLoops(loops: readonly Loop[], inWords: InWords = inEnglish): string {
  if (loops.length === 0) return inWords([{ key: "notice.noLoops" }]);
  // A pause is told before any due time. Otherwise an infinite `dueAt` means that no next start is
  // set, as for a self-paced loop just typed, and the date made from it goes unused.
  const next = ({ dueAt, isPaused }: Loop): Sentence => {
    if (isPaused) return { key: "loops.paused" };
    const time = new Date(dueAt).toLocaleString();
    return Number.isFinite(dueAt) ? { key: "loops.next", values: { time } } : { key: "loops.running" };
  };
  return loops.map((loop) => `${loop.id} · ${loopLabel(loop, inWords)} · ${inWords([next(loop)])}`).join("\n");
}
