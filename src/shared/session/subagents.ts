// What a subagent was asked, did and answered, as both processes keep it.
import type { ToolItem } from "../transcript";
import { unreachable } from "../unreachable";
import { replaceOrAppend } from "./reducer";

export interface SubagentLog {
  readonly task: string;
  readonly calls: readonly ToolItem[];
  /** Null while it works. */
  readonly answer: string | null;
  /** Its answer goes back as a notification, not as the result of its call. */
  readonly background?: true;
}

export type SubagentEvent =
  | { readonly kind: "call"; readonly item: ToolItem }
  | { readonly kind: "answer"; readonly text: string }
  | { readonly kind: "reset"; readonly log: SubagentLog };

export function applySubagentEvent(log: SubagentLog, event: SubagentEvent): SubagentLog {
  switch (event.kind) {
    case "call":
      return { ...log, calls: replaceOrAppend(log.calls, event.item, ({ id }) => id === event.item.id) };
    case "answer":
      return { ...log, answer: event.text };
    case "reset":
      return event.log;
    default:
      return unreachable(event);
  }
}
