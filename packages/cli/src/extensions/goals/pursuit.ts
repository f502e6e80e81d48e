// Keeps the agent at its goal: a run after each settled one, until the checker agrees or a budget is spent.
import { setImmediate, setTimeout as sleep } from "node:timers/promises";
import { inEnglish, sentencesOf, UserError } from "@tolvan-ai/base";
import type { ExtensionAPI, ExtensionEvents } from "../../api/extension-api";
import type { ExtensionContext } from "../../api/extension-context";
import { textOf } from "../../api/messages";
import { usageOf } from "../../conversation";
import { controlsOf } from "../../session";
import { type SessionEntry, saidIn, works } from "../../session-manager";
import { GOAL_ENTRY, GOAL_STATUS, type GoalFacts } from "../../shared/goal-command";
import { backgroundSubagentsEnded } from "../agents";
import { cancelWakeup, wakeupTime } from "../cron";
import { checkGoal } from "./checker";
import { type Goal, newGoal, resumed, spentBudgets, statusLine, storedGoal } from "./goal";
import { NewCalls } from "./new-calls";

const HOW_TO_END =
  'When all of it is done and checked, call update_goal with "complete" and the evidence. If only the user can take it further, call update_goal with "blocked".';
const HOW_TO_WAIT =
  "When all you can do is wait, for a background command or for something outside, call loop_wakeup and end your reply: you are not sent on before.";
const REFUSED = "The checker did not accept your last claim:";
const STOPPED = "The goal has stopped, and only the user can resume it. Until then do no more for it than they ask.";
const NOTHING_DONE =
  "Since you were last sent on, nothing new was done for it: make the next call now. The third such run pauses the goal.";
/** An agent that only talks about its goal, or looks at the same again and again, would spend the whole budget. */
const MOST_IDLE_RUNS = 3;
const MOST_REFUSALS = 5;
/** A wake-up starts a run by itself, a moment after its time. */
const WAKEUP_GRACE_MS = 5_000;

function withUse(goal: Goal, { tokens, turns, minutes }: Goal["used"]): Goal {
  const { used } = goal;
  return {
    ...goal,
    used: { tokens: used.tokens + tokens, turns: used.turns + turns, minutes: used.minutes + minutes },
  };
}

/** What was used after the goal was last written down: a quit or a kill may have cut a run off. */
function sinceGoal(entries: readonly SessionEntry[]): Goal["used"] {
  const run = entries.slice(entries.findLastIndex((each) => each.type === "custom" && each.customType === GOAL_ENTRY));
  const [begun = 0, ended = 0] = [run[0], run.at(-1)].map((entry) => Date.parse(entry?.timestamp ?? ""));
  const tokens = run.reduce((sum, entry) => sum + (usageOf(entry)?.totalTokens ?? 0), 0);
  return { tokens, turns: 0, minutes: (ended - begun) / 60_000 };
}

export class Pursuit {
  private readonly stopMetering: () => void;
  private currentGoal: Goal | undefined;
  /** Files that came with the objective, until the agent has been told of it. */
  private attached: readonly string[] = [];
  private metGoal: Goal | undefined;
  private check: AbortController | undefined;
  private meteredAt = Date.now();
  /** How often the goal has started a run since the agent last made a call that was new. */
  private idleRuns = 0;
  private readonly newCalls = new NewCalls();
  /** How many claims of success the checker has refused since the user last set the agent going. */
  private refusals = 0;
  /** The agent has named the time to come back while it worked at the goal. */
  private ownsWakeup = false;
  private stoppedInRun = false;
  /** The agent has not heard yet that its goal is no longer at work. */
  private stopIsNews = false;
  private lastWords = "";
  private waiting = false;
  /** The wake-up that was waited for last. It may be due still, when something else has woken the agent. */
  private wakeup: number | undefined;
  private rest: AbortController | undefined;
  private ended = false;

  /** A goal that was at work when its session was closed waits for the user; a reload does not interrupt it. */
  constructor(
    private readonly api: ExtensionAPI,
    private readonly ctx: ExtensionContext,
    afterReload: boolean,
  ) {
    const entries = ctx.sessionManager.getEntries();
    const stored = storedGoal(entries);
    const goesOn = afterReload && ctx.settingsManager.isProjectTrusted();
    this.currentGoal = works(stored)
      ? { ...withUse(stored, sinceGoal(entries)), status: goesOn ? "active" : "paused" }
      : stored;
    this.stopIsNews = works(stored) && !goesOn;
    // Else the next reload would find it active in the file.
    if (works(stored) && !goesOn) api.appendEntry(GOAL_ENTRY, this.currentGoal);
    this.stopMetering = ctx.sessionManager.onAppend((entry) => this.meter(entry));
    void this.goOnWhenIdle();
  }

  get goal(): Goal | undefined {
    return this.currentGoal;
  }

  /** For an interface, which goes on showing a goal that was met. */
  facts(): GoalFacts | undefined {
    const goal = this.currentGoal ?? this.metGoal;
    if (!goal) return undefined;
    const { objective, used, limits } = goal;
    return { status: this.currentGoal?.status ?? "complete", objective, used, limits };
  }

  show(): void {
    if (this.currentGoal) this.ctx.ui.setStatus(GOAL_STATUS, statusLine(this.currentGoal));
  }

  /** `words` is what the user typed of the objective, where that is not all. */
  set(objective: string, words: string | undefined, attached: readonly string[]): void {
    this.attached = attached;
    const goal = newGoal(objective, this.ctx.settingsManager.getSettings());
    this.change({ ...goal, words });
    this.announce("goal.set");
  }

  edit(objective: string, words: string | undefined, attached: readonly string[]): void {
    this.attached = attached;
    const { imported: _, ...current } = this.require();
    const goal = { ...current, objective, words, evidence: null, objection: null };
    const waits = goal.status === "paused" || goal.status === "usage-limited";
    this.change(waits ? goal : { ...goal, status: "active" });
    if (!waits) this.announce("goal.changed");
  }

  pause(): void {
    const goal = this.require();
    if (works(goal)) this.change({ ...goal, status: "paused" });
  }

  resume(): void {
    const goal = this.require();
    if (works(goal)) return;
    this.idleRuns = 0;
    this.refusals = 0;
    this.change(resumed(goal, this.ctx.settingsManager.getSettings()));
    void this.goOnWhenIdle();
  }

  clear(): void {
    // A line that is removed while it says "checking" tells the user that the goal was met.
    if (this.require().status === "checking") this.pause();
    this.remove("cleared");
  }

  claimComplete(evidence: string): void {
    this.change({ ...this.requireAtWork(), status: "active", evidence });
  }

  claimBlocked(reason: string): void {
    this.change({ ...this.requireAtWork(), status: "blocked", evidence: null });
    this.ctx.ui.notify([{ key: "notice.goalBlocked" }, reason], "warning");
  }

  /** What the agent must know before a run: it reads an objective, and perhaps a claim that seems to have been accepted. */
  tellStop() {
    const goal = this.currentGoal;
    const isNews = this.stopIsNews && goal && !works(goal);
    this.stopIsNews = false;
    if (!isNews) return undefined;
    const refusal = goal.objection === null ? "" : ` ${REFUSED} ${goal.objection}`;
    return { message: { customType: "goal", content: STOPPED + refusal, display: false } };
  }

  runSettled({ outcome, lastReply }: ExtensionEvents["agent_settled"]["event"]): void {
    const words = textOf(lastReply?.content ?? "").trim();
    this.lastWords = words.slice(words.lastIndexOf("\n") + 1);
    if (!works(this.currentGoal)) {
      this.stoppedInRun = false;
      this.dropWakeup();
      return;
    }
    // After a stop, a failure or a step that needs the user, going on by itself would be wrong.
    const status = outcome === "completed" ? "active" : "paused";
    this.change({ ...this.metered(this.currentGoal, { tokens: 0, turns: 1 }), status });
    void this.goOnWhenIdle();
  }

  end(forReload: boolean): void {
    this.ended = true;
    this.stopMetering();
    this.check?.abort();
    this.rest?.abort();
    // The reload removes the line if this extension does not come back, and that must not read as success.
    if (forReload && this.currentGoal?.status === "checking") this.change({ ...this.currentGoal, status: "active" });
  }

  private require(): Goal {
    if (!this.currentGoal) throw new UserError({ key: "failure.noGoal" });
    return this.currentGoal;
  }

  private requireAtWork(): Goal {
    const goal = this.require();
    if (!works(goal)) throw new Error(`The goal is ${goal.status}; only the user can resume it.`);
    return goal;
  }

  /** Subagents and summaries count too. A run that is under way when a budget runs out is told to come to an end. */
  private meter(entry: SessionEntry): void {
    const tokens = usageOf(entry)?.totalTokens ?? 0;
    const tool = entry.type === "message" && entry.message.role === "toolResult" && entry.message.toolName;
    if (this.newCalls.areIn(entry)) this.idleRuns = 0;
    if (tool === "loop_wakeup") this.ownsWakeup ||= works(this.currentGoal) || this.stoppedInRun;
    if (!works(this.currentGoal) || (tokens === 0 && !tool)) return;
    const goal = this.metered(this.currentGoal, { tokens, turns: 0 });
    this.currentGoal = goal;
    this.show();
    if (!tool || goal.evidence !== null || !this.stopWhenSpent(goal)) return;
    const content = "The goal's budget is used up. Start nothing new: say briefly where the work stands, and stop.";
    this.api.sendMessage({ customType: "goal", content, display: false });
  }

  private metered(goal: Goal, { tokens, turns }: { tokens: number; turns: number }): Goal {
    const minutes = (Date.now() - this.meteredAt) / 60_000;
    this.meteredAt = Date.now();
    return withUse(goal, { tokens, turns, minutes });
  }

  /** Any change makes a check that goes on worthless. The end of a run is one, too. */
  private change(goal: Goal): void {
    this.check?.abort();
    this.rest?.abort();
    if (!works(this.currentGoal)) this.meteredAt = Date.now();
    else if (!works(goal)) this.stopWork();
    this.currentGoal = goal;
    this.show();
    this.api.appendEntry(GOAL_ENTRY, goal);
  }

  private remove(ended: "cleared" | "complete"): void {
    this.check?.abort();
    this.stopWork();
    this.metGoal = ended === "complete" ? this.currentGoal : undefined;
    this.currentGoal = undefined;
    this.ctx.ui.setStatus(GOAL_STATUS, undefined);
    this.api.appendEntry(GOAL_ENTRY, { ended });
  }

  private stopWork(): void {
    this.stoppedInRun = !this.ctx.isIdle();
    this.stopIsNews = true;
    this.dropWakeup();
  }

  /** Else the agent would come back, and go on without a budget. */
  private dropWakeup(): void {
    if (this.ownsWakeup) cancelWakeup(this.ctx.sessionManager);
    this.ownsWakeup = false;
  }

  private announce(key: "goal.set" | "goal.changed"): void {
    this.idleRuns = 1;
    this.refusals = 0;
    const goal = this.require();
    const sentences = [{ key, values: { objective: goal.objective } }];
    const details = { label: this.ctx.ui.inWords(sentences), userWords: saidIn(goal) };
    const content = this.withAttached(inEnglish(sentences));
    this.api.sendMessage({ customType: "goal", content, details, display: true }, { triggerTurn: true });
  }

  private stopWhenSpent(goal: Goal): boolean {
    const spent = spentBudgets(goal);
    if (spent.length === 0) return false;
    this.change({ ...goal, status: "usage-limited" });
    this.ctx.ui.notify(
      spent.map((meter) => ({ key: `notice.goalSpent.${meter}` as const })),
      "warning",
    );
    return true;
  }

  private pauseWhenIdle(): boolean {
    if (this.idleRuns < MOST_IDLE_RUNS) return false;
    this.pause();
    this.ctx.ui.notify([{ key: "notice.goalIdle" }, this.lastWords], "warning");
    return true;
  }

  private async goOnWhenIdle(): Promise<void> {
    if (this.waiting || this.currentGoal?.status !== "active") return;
    this.waiting = true;
    do {
      await controlsOf(this.ctx).waitForIdle();
      // They wake the agent. Sent on before, it would only say that it waits, and be sent on again at once.
      await backgroundSubagentsEnded(this.ctx);
      await this.restUntilWakeup();
      // Whoever else waits for an idle session, a reload for one, goes first; else it would wait for the goal's end.
      await setImmediate();
    } while (!this.ctx.isIdle() || this.wakeup !== wakeupTime(this.ctx.sessionManager));
    this.waiting = false;
    const goal = this.currentGoal;
    if (this.ended || goal?.status !== "active") return;
    try {
      if (goal.evidence !== null) await this.judge(goal);
      else if (!this.stopWhenSpent(goal) && !this.pauseWhenIdle()) this.startRun(goal);
    } catch (error) {
      this.ctx.ui.notify([{ key: "notice.goalStuck" }, ...sentencesOf(error)], "error");
    }
  }

  private async restUntilWakeup(): Promise<void> {
    const time = wakeupTime(this.ctx.sessionManager);
    const isNew = time !== this.wakeup;
    this.wakeup = time;
    const goal = this.currentGoal;
    const canRest = goal?.status === "active" && goal.evidence === null && this.ctx.isIdle();
    if (!isNew || time === undefined || !canRest) return;
    this.rest = new AbortController();
    const { signal } = this.rest;
    await sleep(time - Date.now() + WAKEUP_GRACE_MS, undefined, { signal, ref: false }).catch(() => {});
  }

  private startRun(goal: Goal): void {
    const { objective, objection } = goal;
    const reminder = this.idleRuns > 0 ? `\n\n${NOTHING_DONE}` : "";
    this.idleRuns += 1;
    const refusal = objection === null ? "" : `\n\n${REFUSED} ${objection}`;
    const howToWait = this.api.getActiveTools().includes("loop_wakeup") ? ` ${HOW_TO_WAIT}` : "";
    const task = `Go on working toward the goal: ${objective}${refusal}${reminder}\n\n${HOW_TO_END}${howToWait}`;
    const content = this.withAttached(task);
    const details = goal.imported ? undefined : { userWords: saidIn(goal) };
    this.api.sendMessage({ customType: "goal", content, details, display: false }, { triggerTurn: true });
  }

  private withAttached(content: string): string {
    const whole = [content, ...this.attached].join("\n\n");
    this.attached = [];
    return whole;
  }

  private async judge(goal: Goal): Promise<void> {
    const { ui } = this.ctx;
    this.change({ ...goal, status: "checking" });
    this.check = new AbortController();
    const { signal } = this.check;
    const verdict = await checkGoal(goal, this.ctx, signal).catch((error) => ({ failure: sentencesOf(error) }));
    if (signal.aborted) return;
    if ("failure" in verdict) {
      this.pause();
      ui.notify([{ key: "notice.goalUnchecked" }, ...verdict.failure], "warning");
    } else if (verdict.met) {
      this.remove("complete");
      ui.notify([{ key: "notice.goalMet" }, verdict.reason], "success");
    } else {
      this.refusals += 1;
      const isLast = this.refusals >= MOST_REFUSALS;
      const status = isLast ? "paused" : "active";
      this.change({ ...this.require(), status, evidence: null, objection: verdict.reason });
      if (isLast) ui.notify([{ key: "notice.goalRefused" }, verdict.reason], "warning");
      else ui.notify([{ key: "notice.goalNotMet" }, verdict.reason]);
      await this.goOnWhenIdle();
    }
  }
}
