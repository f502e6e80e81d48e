// The questions that one session waits on. Each closes exactly once: the first ending wins.
import { MAX_TIMER_MS } from "@tolvan-ai/base";
import type { DialogOptions } from "@tolvan-ai/cli";
import type { Decision, DecisionAnswer, DecisionRequest, SessionEvent } from "../../shared/session";
import { Stream, type StreamTarget } from "../base/streams";

type DecisionEnd =
  | { readonly kind: "answered"; readonly answer: DecisionAnswer }
  | { readonly kind: "timed-out"; readonly seconds: number }
  | { readonly kind: "dropped" };

export interface DecisionSpec<Value> {
  readonly request: DecisionRequest;
  /** What the asker gets when the decision closes without an answer that fits. */
  readonly dismissed: Value;
  /** Throws when the answer does not fit; the decision then stays open. */
  settle(answer: DecisionAnswer): Value;
  explain?(language: string, signal: AbortSignal): Promise<string>;
  ended?(end: DecisionEnd): void;
}

export type DecisionEvent = Extract<SessionEvent, { kind: "decision_open" | "decision_closed" }>;

interface OpenDecision {
  readonly decision: Decision;
  /** Until the user asks for time. */
  hurried: boolean;
  /** Followed by the pages in which the user has begun an answer. */
  readonly answering: Stream<null>;
  answer(answer: DecisionAnswer): void;
  drop(): void;
  explain(language: string): Promise<string> | undefined;
}

export class DecisionQueue {
  private readonly open = new Map<string, OpenDecision>();
  private counter = 0;
  private closed = false;

  constructor(private readonly onChange: (event: DecisionEvent) => void) {}

  /** Oldest first. */
  list(): Decision[] {
    return [...this.open.values()].map(({ decision }) => decision);
  }

  ask<Value>(spec: DecisionSpec<Value>, { signal, timeout }: DialogOptions = {}): Promise<Value> {
    if (this.closed || signal?.aborted) return Promise.resolve(spec.dismissed);
    this.counter += 1;
    const id = `d${this.counter}`;
    const decision: Decision = { ...spec.request, id, closesAt: timeout ? Date.now() + timeout : null };
    const closing = new AbortController();

    return new Promise((resolve) => {
      const close = (value: Value, end: DecisionEnd) => {
        if (!this.open.delete(id)) return;
        closing.abort();
        // The asker goes on only after this function, and does so even when the rest of it fails.
        resolve(value);
        this.onChange({ kind: "decision_closed", id });
        spec.ended?.(end);
      };
      const drop = () => close(spec.dismissed, { kind: "dropped" });
      signal?.addEventListener("abort", drop, { signal: closing.signal });
      if (timeout) {
        const timedOut = () => close(spec.dismissed, { kind: "timed-out", seconds: Math.round(timeout / 1000) });
        const timer = setTimeout(timedOut, Math.min(timeout, MAX_TIMER_MS));
        closing.signal.addEventListener("abort", () => clearTimeout(timer));
      }
      this.open.set(id, {
        decision,
        hurried: true,
        answering: new Stream("session", id, () => null),
        drop,
        answer: (answer) =>
          close(answer.kind === "dismiss" ? spec.dismissed : spec.settle(answer), { kind: "answered", answer }),
        explain: (language) => spec.explain?.(language, closing.signal),
      });
      this.onChange({ kind: "decision_open", decision });
    });
  }

  answer(id: string, answer: DecisionAnswer): void {
    const open = this.require(id);
    // The clock of another window runs on.
    if (answer.kind === "recommended" && !this.isHurried(id)) throw new Error("The user answers these questions.");
    open.answer(answer);
  }

  takeTime(id: string): void {
    const open = this.open.get(id);
    if (open) open.hurried = false;
  }

  /** An answer that is begun keeps others from answering, until it is erased or goes with its page. */
  setBegun(id: string, page: StreamTarget, begun: boolean): void {
    const answering = this.open.get(id)?.answering;
    if (!begun) answering?.unsubscribe(page.id);
    else if (!answering?.follows(page.id)) answering?.subscribe(page);
  }

  /** Whether it may be answered without the user. */
  isHurried(id: string): boolean {
    const open = this.open.get(id);
    return open?.hurried === true && !open.answering.hasSubscribers();
  }

  async explain(id: string, language: string): Promise<string> {
    const explanation = this.require(id).explain(language);
    if (!explanation) throw new Error("Only tool-call approvals can be explained.");
    return explanation;
  }

  dismissAll(): void {
    for (const { drop } of [...this.open.values()]) drop();
  }

  /** No window shows the session any more, so what its extensions ask while they shut down is dismissed too. */
  close(): void {
    this.closed = true;
    this.dismissAll();
  }

  private require(id: string): OpenDecision {
    const open = this.open.get(id);
    if (!open) throw new Error("This decision is no longer open.");
    return open;
  }
}
