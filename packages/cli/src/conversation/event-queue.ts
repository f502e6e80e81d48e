// Delivers events synchronously and one at a time: what a listener raises waits until all have seen the present one.
import type { AgentSessionEvent } from "../api/events";

type Listener = (event: AgentSessionEvent) => void;

export class EventQueue {
  private listeners: readonly Listener[] = [];
  private readonly waiting: AgentSessionEvent[] = [];
  private delivering = false;

  subscribe(listener: Listener): () => void {
    // A new array, never a change in place: a delivery under way keeps walking the old one, so
    // unsubscribing midway skips nobody.
    this.listeners = [...this.listeners, listener];
    return () => {
      // A function subscribed twice loses both entries here.
      this.listeners = this.listeners.filter((other) => other !== listener);
    };
  }

  readonly emit = (event: AgentSessionEvent): void => {
    this.waiting.push(event);
    // A nested call returns before its event is delivered; the outer loop picks it up.
    if (this.delivering) return;
    this.delivering = true;
    for (let next = this.waiting.shift(); next; next = this.waiting.shift()) this.deliver(next);
    this.delivering = false;
  };

  private deliver(event: AgentSessionEvent): void {
    for (const listener of this.listeners) {
      try {
        listener(event);
      } catch (error) {
        // A throw that escaped would leave `delivering` true, and no later event would go out.
        console.error(`A listener failed on the session event "${event.type}"`, error);
      }
    }
  }
}
