// What the model learns about tools as they come. It goes into hidden messages at the conversation's end: a change of
// the system prompt or of the declared tools would cost the provider's cache of everything after it.
import { isRecord } from "@tolvan-ai/base";
import type { ExtensionContext } from "../../api/extension-context";
import { type CustomMessageInput, textOf } from "../../api/messages";
import { branchContext } from "../../conversation";
import { quoted } from "../quoting";

export interface Note {
  readonly key: string;
  readonly text: string;
}

/** The notes of a type that the model still reads; a compaction takes the earlier ones away. */
export function toldNotes({ sessionManager }: ExtensionContext, customType: string) {
  const branch = sessionManager.getBranch();
  const read = new Set(branchContext(branch).items.map(({ entryId }) => entryId));
  const told = branch.flatMap((entry) =>
    entry.type === "custom_message" && entry.customType === customType && read.has(entry.id) ? [entry] : [],
  );
  return {
    keys: new Set<unknown>(told.flatMap(({ details }) => (isRecord(details) ? details["keys"] : []))),
    characters: told.reduce((sum, { content }) => sum + textOf(content).length, 0),
  };
}

/** The answer to "before_agent_start" that tells these notes, in tags named by their type. */
export function noteMessage(
  customType: string,
  lead: string,
  notes: readonly Note[],
): { message: CustomMessageInput } | undefined {
  if (notes.length === 0) return undefined;
  const content = `${lead}\n${quoted(customType, notes.map(({ text }) => text).join("\n\n"))}`;
  return { message: { customType, content, display: false, details: { keys: notes.map(({ key }) => key) } } };
}

/** For "compaction_end": a run that goes on needs the notes at its next request, and no run may go on for their sake. */
export function tellAgain(told: ReturnType<typeof noteMessage>, { sessionManager, signal }: ExtensionContext): void {
  if (told && signal) sessionManager.append({ type: "custom_message", ...told.message });
}
