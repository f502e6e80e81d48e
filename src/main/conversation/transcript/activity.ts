// Follows what the agent does at this moment of a run.
import type { AssistantMessageEvent } from "@tolvan-ai/ai";
import type { RunActivity } from "../../../shared/transcript";
import { callTarget } from "../transcript-steps";
import type { TranscriptEvent } from "./events";

/**
 * What the agent does, without a start time; `change` works that out and adds it.
 */
type Doing =
  | { readonly kind: "none" | "waiting" | "thinking" | "compacting" }
  | { readonly kind: "writing"; readonly tool: string; readonly target: string };

export class ActivityTracker {
  private current: RunActivity = { kind: "none" };

  constructor(private readonly cwd: string) {}

  change(next: Doing): TranscriptEvent[] {
    // A const copy, so that the check stored in `goesOn` also tells the compiler that `current`
    // has a `since`.
    const { current } = this;
    // Stream updates come in quick succession, and one that changes nothing must not send an
    // event.
    if (isSame(current, next)) return [];
    // Waiting, thinking and writing without a pause between them are one stretch to whoever watches the clock.
    const goesOn = current.kind !== "none" && current.kind !== "compacting" && next.kind !== "compacting";
    // Waiting since 1000 and thinking from 4000 on keeps 1000. After "none", or on either side of
    // compacting, the clock starts anew.
    const since = goesOn ? current.since : Date.now();
    if (next.kind === "writing") this.current = { ...next, since };
    else this.current = next.kind === "none" ? { kind: "none" } : { kind: next.kind, since };
    return [{ kind: "run_activity", activity: this.current }];
  }

  follow(update: AssistantMessageEvent): TranscriptEvent[] {
    const next = this.impliedBy(update);
    return next ? this.change(next) : [];
  }

  private impliedBy({ type, delta, partial, contentIndex }: AssistantMessageEvent): Doing | undefined {
    switch (type) {
      case "thinking_start":
      case "thinking_delta":
        return { kind: "thinking" };
      case "thinking_end":
        return { kind: "waiting" };
      case "text_delta":
        // Text that arrives ends the activity, while an empty delta says nothing and leaves it as
        // it is.
        return delta ? { kind: "none" } : undefined;
      case "toolcall_start":
      case "toolcall_delta":
      case "toolcall_end": {
        // The arguments grow with each delta, so the target is worked out again from the partial
        // message.
        const block = partial.content[contentIndex];
        if (block?.type !== "toolCall") return undefined;
        return { kind: "writing", tool: block.name, target: callTarget(block.arguments, this.cwd) };
      }
      default:
        return undefined;
    }
  }
}

function isSame(current: RunActivity, next: Doing): boolean {
  if (current.kind !== "writing" || next.kind !== "writing") return current.kind === next.kind;
  // A new target counts as a change even for the same tool, so a path shows as soon as it can be
  // read.
  return current.tool === next.tool && current.target === next.target;
}
