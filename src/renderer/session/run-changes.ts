// What the agent has changed since the user's last message.
import type { ItemList } from "../../shared/session";
import type { EditChange, TranscriptItem } from "../../shared/transcript";

export interface RunChanges {
  readonly files: number;
  /** Those of the changes that told them; null when none did. */
  readonly lines: { readonly added: number; readonly removed: number } | null;
}

/**
 * Only finished writes and edits count. Null means that no file was touched, so a caller never
 * gets a count of zero.
 */
export function runChanges(items: ItemList): RunChanges | null {
  const paths = new Set<string>();
  const changes: EditChange[] = [];
  for (const item of sinceLastMessage(items)) {
    if (item.kind !== "tool" || item.status !== "done") continue;
    const { step } = item;
    if (step.kind !== "write" && step.kind !== "edit") continue;
    // A set, so a file edited twice counts once.
    paths.add(step.path);
    if (step.kind === "edit" && step.change) changes.push(step.change);
  }
  if (paths.size === 0) return null;
  const sum = (side: "added" | "removed") => changes.reduce((total, change) => total + change[side], 0);
  return { files: paths.size, lines: changes.length > 0 ? { added: sum("added"), removed: sum("removed") } : null };
}

/**
 * Walks the blocks from newest to oldest and stops at the one holding the last user message. The
 * first index lies one past the end of older, which is how recent gets its turn.
 */
function* sinceLastMessage({ older, recent }: ItemList): Generator<TranscriptItem> {
  for (let index = older.length; index >= 0; index--) {
    const block = older[index] ?? recent;
    const message = block.findLastIndex((item) => item.kind === "user");
    // Without a message in the block the index is -1, so the slice starts at 0 and yields the
    // whole block.
    yield* block.slice(message + 1);
    if (message >= 0) return;
  }
}
