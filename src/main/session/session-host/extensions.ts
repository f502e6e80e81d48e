// A session's binding to its extensions: the interface they get, what they offer, what went wrong, and reloading them.

import { isDeepStrictEqual } from "node:util";
import type {
  AgentSessionRuntime,
  CommandContextActions,
  ExtensionError,
  ResourceDiagnostic,
  WaitingWords,
} from "@tolvan-ai/cli";
import { GOAL_STATUS } from "../../../shared/goal";
import type { DecisionRecord, ExtensionIssue, SlashCommand } from "../../../shared/session";
import { inWords } from "../../../shared/strings";
import type { NoticeLevel } from "../../../shared/transcript";
import { DECISION_ENTRY } from "../../conversation/decision-records";
import type { DecisionQueue } from "../decisions";
import { statusText, widgetLines } from "../monitor";
import { resourceCommands, slashCommand } from "../slash-commands";
import { createDesktopUIContext, type DesktopUITarget } from "../ui-bridge";
import type { SessionGoals } from "./goals";
import type { SessionHub } from "./options";

/**
 * Both limits are applied with slice(-limit) after appending, so the newest entries stay: a 21st
 * problem pushes out the first.
 */
const PROBLEM_LIMIT = 20;
const TOLD_LIMIT = 200;

interface Binding {
  readonly runtime: AgentSessionRuntime;
  readonly decisions: DecisionQueue;
  readonly goals: SessionGoals;
  readonly navigateTree: CommandContextActions["navigateTree"];
  readonly wordsOnTheWay: () => WaitingWords;
}

export class SessionExtensions {
  private problems: ExtensionIssue[] = [];
  private reloadWanted = false;
  private reloading: Promise<void> | undefined;
  /** The latest warnings and errors in the transcript. */
  private told: string[] = [];
  /** From a reload that a page caused until the next message. Each switch there would tell the same problems again. */
  private onlyNews = false;

  constructor(
    private readonly session: SessionHub,
    private readonly binding: Binding,
  ) {}

  /**
   * The lists are emptied before the await, so what the handlers below report while extensions are
   * being bound is kept. Diagnostics are told last, once binding has succeeded; if it throws, they
   * are not told here.
   */
  async bind(): Promise<void> {
    const { runtime, navigateTree, wordsOnTheWay } = this.binding;
    this.problems = [];
    this.told = [];
    await runtime.session.bindExtensions({
      uiContext: createDesktopUIContext(this.uiTarget()),
      mode: "desktop",
      commandContextActions: {
        waitForIdle: () => runtime.session.waitForIdle(),
        newSession: (options) => runtime.newSession(options),
        fork: (entryId, options) => runtime.fork(entryId, options),
        switchSession: (path, options) => runtime.switchSession(path, options),
        navigateTree,
        // An extension that asks for a reload gets it directly, without the wait for idle and the
        // merging of requests that requestReload adds.
        reload: () => this.reload(),
      },
      wordsOnTheWay,
      onError: (error) => this.failed(error),
    });
    this.reportDiagnostics();
  }

  busy(): boolean {
    return this.session.agent.isStreaming || this.session.agent.isCompacting;
  }

  /** One reload at a time and only when idle. Any number of requests during a reload give one more after it. */
  requestReload(): Promise<void> {
    // The flag must be set before the loop is started. reloadWhileWanted runs synchronously up to
    // its first await, so with the flag unset it would end at once, its finally would run before
    // the assignment, and the finished promise would stay in `reloading` and block later reloads.
    this.reloadWanted = true;
    this.reloading ??= this.reloadWhileWanted();
    return this.reloading;
  }

  /** A message was sent: what extensions say from now on may answer it, also when they have said it before. */
  expectAnswers(): void {
    this.onlyNews = false;
  }

  /**
   * Takes back only a reload that has not started. A loop that is waiting for idle wakes, finds
   * the flag down and ends, so the promise from requestReload then resolves without a reload.
   */
  cancelReload(): void {
    this.reloadWanted = false;
  }

  commands(): SlashCommand[] {
    const { extensionRunner, resourceLoader, settingsManager } = this.session.agent;
    return [
      ...extensionRunner.getCommands().map((own) => slashCommand("extension", own.invocationName, own.description)),
      ...resourceCommands(resourceLoader, settingsManager),
    ];
  }

  /** `indirect`: whether the model can reach tools that are not declared to it. */
  mcpState() {
    const { agent } = this.session;
    // flatMap filters and narrows in one step: tools without a namespace, or with one that does
    // not start with "mcp__", give an empty array and vanish.
    const tools = agent
      .getAllTools()
      .flatMap(({ namespace, exposure }) => (namespace?.startsWith("mcp__") ? [{ namespace, exposure }] : []));
    return {
      tools,
      indirect: agent.getActiveToolNames().some((name) => name === "codemode" || name === "tool_search"),
    };
  }

  /**
   * Load errors, warnings and resource diagnostics are read afresh from the loader at each call,
   * so they need no clearing here. Only `problems`, which arise at run time, are stored, and they
   * come last.
   */
  issues(): ExtensionIssue[] {
    const { resourceLoader } = this.session.agent;
    const { errors, warnings } = resourceLoader.getExtensions();
    return [
      ...errors.map(({ path, error }): ExtensionIssue => ({ kind: "load-error", path, error })),
      ...warnings.map(({ path, text }) => warning(path, text)),
      ...[...resourceLoader.getSkills().diagnostics, ...resourceLoader.getPrompts().diagnostics].map(issueOf),
      ...this.problems,
    ];
  }

  /** Such as a settings file that has broken since it was last read. Each is told once. */
  reportNewProblems(): void {
    // These go straight to notice and not through tell, so `onlyNews` does not hold them back and
    // they take no place in `told`.
    for (const { type, sentences } of this.binding.runtime.takeUnreportedDiagnostics())
      this.session.notice(type, inWords(sentences, this.session.options.t));
  }

  private async reloadWhileWanted(): Promise<void> {
    try {
      while (this.reloadWanted) {
        if (this.busy()) {
          // After the wait the loop starts over instead of going on, because the request may have
          // been cancelled or another run may have begun in the meantime.
          await this.session.agent.waitForIdle();
          continue;
        }
        // Lowered before the reload, not after it: a request that arrives while reload is awaited
        // raises it again and gets another pass, where clearing it afterwards would lose that
        // request.
        this.reloadWanted = false;
        this.onlyNews = true;
        await this.reload();
      }
    } finally {
      this.reloading = undefined;
    }
  }

  private async reload(): Promise<void> {
    // `told` is left alone here, unlike in bind, since tell compares against it to keep quiet
    // about problems that were there before the reload.
    this.problems = [];
    await this.session.agent.reload();
    // A reload can add or remove the "loop" command and change the settings, and loopsState reads
    // both.
    this.binding.goals.followLoops();
    this.reportDiagnostics();
  }

  private reportDiagnostics(): void {
    const { session } = this;
    const { resourceLoader } = session.agent;
    this.reportNewProblems();
    // Collisions stay out of the transcript, but issues() still lists them as conflicts.
    const skills = resourceLoader.getSkills().diagnostics.filter(({ type }) => type !== "collision");
    for (const { path, message } of skills) {
      const problem = path ? `${path}: ${message}` : message;
      this.tell("warning", inWords([problem, { key: "notice.fileAdvice" }], session.options.t));
    }
  }

  private tell(level: NoticeLevel, text: string): void {
    if (this.onlyNews && this.told.includes(text)) return;
    // Other levels are not remembered, so their texts are told again even while `onlyNews` is set.
    if (level === "warning" || level === "error") this.told = [...this.told, text].slice(-TOLD_LIMIT);
    this.session.notice(level, text);
  }

  private uiTarget(): DesktopUITarget {
    const { session, binding } = this;
    return {
      ask: (spec, options) => binding.decisions.ask(spec, options),
      notify: (message, level) => {
        this.tell(level, message);
        // A loop that cannot be scheduled or has reached its age limit says so, and no run follows.
        binding.goals.followLoops();
      },
      t: session.options.t,
      trusted: () => session.trusted(),
      status(key, given) {
        const text = statusText(given);
        session.publish({ kind: "status", key, text });
        // The goal itself is not in the status text. The changed key is only the signal for goals
        // to read it from the session manager.
        if (key === GOAL_STATUS) binding.goals.follow();
      },
      widget: (key, lines) => session.publish({ kind: "widget", key, lines: widgetLines(lines) }),
      // Goes to the list of issues only; nothing is written to the transcript.
      unsupported: (what, key) => this.addProblem({ kind: "desktop", what, key }),
      decided: (record) => this.decided(record),
    };
  }

  private decided(record: DecisionRecord): void {
    const { session } = this;
    // A record that cannot be saved is logged and not thrown, so the decision is still published
    // below.
    try {
      session.agent.sessionManager.appendCustomEntry(DECISION_ENTRY, record);
    } catch (error) {
      console.error(`Session ${session.id} could not record a decision`, error);
    }
    session.publish(...session.mapper.decided(record));
  }

  /**
   * The issue keeps the stack for the list, while the transcript gets a sentence without it. The
   * two repeat by different rules: addProblem drops an equal issue, tell drops an equal text only
   * while `onlyNews` is set.
   */
  private failed({ extensionPath: path, event, error, stack }: ExtensionError): void {
    this.addProblem({ kind: "runtime-error", path, event, error, stack: stack ?? null });
    this.tell("error", this.session.options.t("notice.extensionError", { path, event, error }));
  }

  private addProblem(problem: ExtensionIssue): void {
    // Compared by content, since each report builds a new object. An extension that fails the same
    // way again and again therefore takes one place and cannot push out the others.
    if (this.problems.some((known) => isDeepStrictEqual(known, problem))) return;
    this.problems = [...this.problems, problem].slice(-PROBLEM_LIMIT);
  }
}

function issueOf({ type, message, path }: ResourceDiagnostic): ExtensionIssue {
  return type === "collision" ? { kind: "conflict", text: message } : warning(path, message);
}

function warning(path: string | undefined, text: string): ExtensionIssue {
  return { kind: "warning", text: path ? `${path}: ${text}` : text };
}
