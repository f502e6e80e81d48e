// Runs the hooks of an event, side by side or in turn, and makes one outcome of theirs.
import type { Sentence } from "@tolvan-ai/base";
import type { ExtensionContext } from "../../api/extension-context";
import type { SettingsManager } from "../../settings";
import { execFailureText } from "../../tools";
import { type HookEvent, type HookRow, matches, parseHooks, patternOf } from "./config";
import { runHook } from "./kinds";
import { combine, type HookOutcome } from "./outcome";

export interface Occasion {
  event: HookEvent;
  /** What matchers are tested against; without one they do not count. */
  subject?: string;
  /** Another name that they may know the subject by. */
  alias?: string | undefined;
  /**
   * Goes into the JSON for the hook. Hooks that run in turn may see toolInput replaced by an
   * earlier one's change.
   */
  facts: Record<string, unknown>;
  /**
   * Ends the awaited hooks when the work they belong to is cancelled; async hooks run without it.
   */
  signal?: AbortSignal | undefined;
}

/** The project's hooks, which an untrusted project does not have, then the user's. */
function readHooks(settings: SettingsManager): { hooks: HookRow[]; warnings: string[] } {
  const warnings: string[] = [];
  if (settings.getSettings().disableAllHooks) return { hooks: [], warnings };
  // The order matters: among hooks that run in the same way, the last changed input wins, so the
  // user's hooks prevail over the project's.
  const rows = [
    ...parseHooks(settings.getProjectSettings()["hooks"], "project", warnings),
    ...parseHooks(settings.getGlobalSettings()["hooks"], "user", warnings),
  ];
  for (const { event, matcher } of rows) {
    // An empty matcher and "*" are no patterns to compile, so they bring no warning.
    if (matcher && matcher !== "*" && !patternOf(matcher)) {
      warnings.push(
        `The ${event} matcher "${matcher}" is not a regular expression, so it matches only that very text.`,
      );
    }
  }
  return { hooks: rows, warnings };
}

/** By session and not by runner, for a reload makes a new runner. */
const ranOnce = new WeakMap<object, Set<string>>();

function isFirstRun(hook: HookRow, { sessionManager }: ExtensionContext): boolean {
  const ran = ranOnce.get(sessionManager) ?? new Set();
  // The whole row is the key: an edited hook counts as new and may run again, while two equal rows
  // share one run.
  const key = JSON.stringify(hook);
  if (ran.has(key)) return false;
  // Marked before the hook runs, so a second event in the meantime cannot start it again, and a
  // failed run counts as well.
  ranOnce.set(sessionManager, ran.add(key));
  return true;
}

export class HookRunner {
  /**
   * Never reset: after stop() this runner cannot run a hook to its end any more.
   */
  private readonly stopped = new AbortController();
  private readonly running = new Set<Promise<unknown>>();
  private readonly warned = new Set<string>();
  private readonly statuses: string[] = [];
  /**
   * The parsed hooks, with the settings object they were read from.
   */
  private read: { from: object; hooks: HookRow[] } | undefined;

  /** Never rejects: a hook that fails is a warning. */
  async run(occasion: Occasion, ctx: ExtensionContext): Promise<HookOutcome> {
    const { event, subject, alias = subject } = occasion;
    // One matching name is enough. Without an alias, the subject is simply tested twice.
    const hooks = this.hooks(ctx).filter(
      (hook) => hook.event === event && [subject, alias].some((name) => matches(hook.matcher, name)),
    );
    if (hooks.length === 0) return {};
    // Their outcomes go nowhere, so they cannot refuse or change anything. Without the occasion's
    // signal they outlive a cancelled run, but stop() still ends them. A hook that is both async
    // and sequential runs here, not in the row.
    for (const hook of hooks) if (hook.async) void this.start(hook, { ...occasion, signal: undefined }, ctx);
    const awaited = hooks.filter((hook) => !hook.async);
    const sideBySide = awaited.filter((hook) => !hook.sequential).map((hook) => this.start(hook, occasion, ctx));
    // The row starts alongside the others, not after them, so its hooks do not see changes made by
    // those side by side.
    const inTurn = this.runInTurn(
      awaited.filter((hook) => hook.sequential),
      occasion,
      ctx,
    );
    // Promise.all keeps the order of the list, whichever hook finishes first. The row stands last,
    // so if a parallel hook sets the command to "a" and the row sets it to "b", "b" holds.
    return combine(await Promise.all([...sideBySide, inTurn]));
  }

  /** Ends the hooks that still run. */
  async stop(): Promise<void> {
    // Aborting first matters: otherwise the wait below could last as long as the hooks' timeouts.
    this.stopped.abort();
    await Promise.all(this.running);
  }

  /** Each sees the input as the one before left it; a refusal ends the row. */
  private async runInTurn(hooks: readonly HookRow[], occasion: Occasion, ctx: ExtensionContext): Promise<HookOutcome> {
    let outcome: HookOutcome = {};
    for (const hook of hooks) {
      // If the first hook changes the command to "ls -a", the second gets that as its toolInput.
      // When the second adds only context, combine keeps the first one's change.
      const facts = { ...occasion.facts, ...(outcome.updatedInput && { toolInput: outcome.updatedInput }) };
      outcome = combine([outcome, await this.start(hook, { ...occasion, facts }, ctx)]);
      // An "ask" does not end the row, for a later hook may still refuse.
      if (outcome.decision === "deny") break;
    }
    return outcome;
  }

  private hooks({ settingsManager, ui }: ExtensionContext): HookRow[] {
    const from = settingsManager.getSettings();
    // Compared by identity, so the rows are parsed again only when getSettings returns another
    // object.
    if (this.read?.from === from) return this.read.hooks;
    const { hooks, warnings } = readHooks(settingsManager);
    for (const warning of warnings) {
      // A new read of the settings may give the same warnings, which are not shown twice.
      if (!this.warned.has(warning)) ui.notify(warning, "warning");
      this.warned.add(warning);
    }
    this.read = { from, hooks };
    return hooks;
  }

  private async start(hook: HookRow, occasion: Occasion, ctx: ExtensionContext): Promise<HookOutcome> {
    // No await comes before this check, so two calls cannot both find the hook unused.
    if (hook.once && !isFirstRun(hook, ctx)) return {};
    const signal = AbortSignal.any([this.stopped.signal, ...(occasion.signal ? [occasion.signal] : [])]);
    // The catch is part of the stored promise, so a failing hook rejects neither the await below
    // nor the one in stop().
    const running = runHook({ hook, input: inputOf(occasion, ctx), signal, ctx }).catch((error): HookOutcome => {
      const values = { hook: hook.event, reason: execFailureText(error) };
      const failed: Sentence = hook.name
        ? { key: "notice.namedHookFailed", values: { ...values, name: hook.name } }
        : { key: "notice.hookFailed", values };
      // A hook that was stopped on purpose has not failed. A timeout has its own signal in
      // runHook, so it still brings a warning.
      if (!signal.aborted) ctx.ui.notify([failed], "warning");
      return {};
    });
    const hideStatus = this.showStatus(hook.statusMessage, ctx);
    this.running.add(running);
    const outcome = await running;
    this.running.delete(running);
    hideStatus();
    return outcome;
  }

  /**
   * Shows the newest message and returns a function that takes it away, to be called once. With
   * "lint" and then "test" running, "test" is shown; if it ends first, "lint" returns, and after
   * the last one the status is set to undefined.
   */
  private showStatus(message: string | null, ctx: ExtensionContext): () => void {
    if (!message) return () => {};
    const show = () => ctx.ui.setStatus("hooks", this.statuses.at(-1)?.replace(/\s+/g, " "));
    this.statuses.push(message);
    show();
    return () => {
      // Finds the message by its text. Of two equal ones the earlier entry goes, which makes no
      // difference to what is shown.
      this.statuses.splice(this.statuses.indexOf(message), 1);
      show();
    };
  }
}

function inputOf({ event, facts }: Occasion, { cwd, approvalMode, sessionManager }: ExtensionContext): string {
  const session = { sessionId: sessionManager.getSessionId(), sessionFile: sessionManager.getSessionFile() };
  // The facts come last, so one named like a general field would replace it. JSON.stringify leaves
  // out undefined values, such as the error of a StopFailure without a message.
  return JSON.stringify({ event, ...session, cwd, approvalMode, ...facts });
}
