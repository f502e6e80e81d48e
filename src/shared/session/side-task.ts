// The conversation of a side task, as both processes keep it.
import { applyItemEvent, type ItemEvent, type ItemList } from "./item-list";

export interface SideTaskSnapshot {
  readonly items: ItemList;
  readonly running: boolean;
  /** The id of the model that answers. */
  readonly model: string | null;
}

export type SideTaskEvent =
  | ItemEvent
  | { readonly kind: "run"; readonly running: boolean }
  | { readonly kind: "reset"; readonly snapshot: SideTaskSnapshot };

export function applySideTaskEvent(snapshot: SideTaskSnapshot, event: SideTaskEvent): SideTaskSnapshot {
  if (event.kind === "reset") return event.snapshot;
  if (event.kind === "run") return { ...snapshot, running: event.running };
  return { ...snapshot, items: applyItemEvent(snapshot.items, event) };
}
