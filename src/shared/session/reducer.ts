// The one function by which the main process and every window keep the same snapshot of a session.
import { unreachable } from "../unreachable";
import { applyItemEvent, withOlder } from "./item-list";
import type { ExtensionStatus, ExtensionWidget, ReadSource, SessionEvent, SessionSnapshot } from "./snapshot";

/**
 * `addSource` cuts the list to this length, dropping the sources read longest ago.
 */
export const SOURCE_LIMIT = 200;

/**
 * A session's snapshot after one event: always a new record, in which every field that the event does not concern keeps
 * its identity.
 */
export function applySessionEvent(snapshot: SessionSnapshot, event: SessionEvent): SessionSnapshot {
  // The change is spread last so that its fields win over the old ones.
  return { ...snapshot, ...changeOf(snapshot, event) };
}

/**
 * Returns just the fields that the event replaces. The list helpers it calls build new arrays, so
 * the given snapshot stays as it was.
 */
function changeOf(snapshot: SessionSnapshot, event: SessionEvent): Partial<SessionSnapshot> {
  switch (event.kind) {
    case "item_added":
    case "item_changed":
    case "text_delta":
      return { items: applyItemEvent(snapshot.items, event) };
    case "older_items":
      return { items: withOlder(snapshot.items, event) };
    case "run":
      return { running: event.running };
    case "activity":
      return { activity: event.activity };
    case "run_activity":
      return { runActivity: event.activity };
    case "queue":
      return { queue: event.queue };
    case "model":
      return { model: event.model, thinking: event.thinking };
    case "decision_open":
      return { decisions: [...snapshot.decisions, event.decision] };
    case "decision_closed":
      // An id that is not open leaves the same decisions, in a new array.
      return { decisions: snapshot.decisions.filter((decision) => decision.id !== event.id) };
    case "approval":
      return { approval: event.approval };
    case "reset":
      // A whole snapshot serves as the change, and as none of its fields is optional, nothing of
      // the old one remains.
      return event.snapshot;
    case "moved":
      return { movedTo: event.sessionId };
    case "panel":
      return { panel: event.panel };
    case "status":
      return { statuses: withStatus(snapshot.statuses, event.key, event.text) };
    case "widget":
      return { widgets: withWidget(snapshot.widgets, event.key, event.lines) };
    case "command":
      // A known command is replaced where it stands, so its place in the list does not move when
      // its status changes.
      return { commands: replaceOrAppend(snapshot.commands, event.command, ({ id }) => id === event.command.id) };
    case "usage":
      return { usage: event.usage };
    case "comments":
      return { comments: event.comments };
    case "terminals":
      return { terminals: event.terminals };
    case "browser":
      return { browser: event.browser };
    case "files":
      return { files: event.files };
    case "goal":
      return { goal: event.goal };
    case "loops":
      return { loops: event.loops };
    case "designs":
      return { designs: event.designs };
    case "source":
      return { sources: addSource(snapshot.sources, event.source) };
    default:
      return unreachable(event);
  }
}

/**
 * Takes out any status with this key, adds the new one unless the text is null, and sorts. The
 * sort works in place, but on an array made here, so the snapshot's own is not reordered.
 */
export function withStatus(statuses: readonly ExtensionStatus[], key: string, text: string | null): ExtensionStatus[] {
  const others = statuses.filter((status) => status.key !== key);
  // The two processes may run under different locales and must still agree on the order.
  return (text === null ? others : [...others, { key, text }]).sort((a, b) => a.key.localeCompare(b.key, "en"));
}

export function withWidget(
  widgets: readonly ExtensionWidget[],
  key: string,
  lines: readonly string[] | null,
): ExtensionWidget[] {
  if (lines === null) return widgets.filter((widget) => widget.key !== key);
  return replaceOrAppend(widgets, { key, lines }, (widget) => widget.key === key);
}

/**
 * Sources are the same when their JSON is, which covers every kind without a case for each. The
 * fields must therefore be written in the same order each time.
 */
export function addSource(sources: readonly ReadSource[], source: ReadSource): ReadSource[] {
  const text = JSON.stringify(source);
  // The cut comes after the filter: with 200 known, reading one of them again loses none, while a
  // new one makes 201 and the oldest goes.
  return [source, ...sources.filter((known) => JSON.stringify(known) !== text)].slice(0, SOURCE_LIMIT);
}

export function replaceOrAppend<Value>(
  list: readonly Value[],
  value: Value,
  isSame: (known: Value) => boolean,
): Value[] {
  // The check for a negative index is needed, as `with(-1, value)` would overwrite the last
  // element.
  const index = list.findLastIndex(isSame);
  return index < 0 ? [...list, value] : list.with(index, value);
}
