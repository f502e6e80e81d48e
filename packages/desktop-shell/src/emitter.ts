/*
 * Keeps a list of listeners for each event name and calls them synchronously, in the order they
 * were added.
 */
import { logAs } from "./failures";

/** Typed events. A listener that throws is logged and does not stop the others. */
export class Emitter<Events> {
  private listeners: { [K in keyof Events]?: readonly ((value: Events[K]) => void)[] } = Object.create(null);

  on<K extends keyof Events>(event: K, listener: (value: Events[K]) => void): () => void {
    // A fresh wrapper each time, so a function added twice is removed one registration at a time.
    const own = (value: Events[K]) => listener(value);
    // Copied, not pushed to: an emit under way finishes the list it began with.
    this.listeners[event] = [...(this.listeners[event] ?? []), own];
    return () => {
      this.listeners[event] = (this.listeners[event] ?? []).filter((other) => other !== own);
    };
  }

  emit<K extends keyof Events>(event: K, value: Events[K]): void {
    for (const listener of this.listeners[event] ?? []) {
      try {
        listener(value);
      } catch (error) {
        logAs(`A listener of "${String(event)}" failed`)(error);
      }
    }
  }
}
