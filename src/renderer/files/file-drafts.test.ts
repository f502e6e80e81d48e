/*
 * Checks what `saveDraft` leaves behind when the text changes while the write is still running.
 * Each case uses its title as the path, because the drafts live in one map for the whole module.
 */
import { EditorState, Text } from "@codemirror/state";
import { expect, test } from "vitest";
import { draftOf, keepDraft, saveDraft } from "./file-drafts";

function type(path: string, doc: string): void {
  const draft = draftOf("s", path) ?? { saved: Text.of(["disk"]), base: "old", lineBreak: "\n" as const };
  keepDraft("s", path, { ...draft, state: EditorState.create({ doc }) });
}

// In "the edit is undone", "disk" equals the old saved text but not "sent", which the disk now
// holds, so it stays a draft with base "new".
test.each([
  ["nothing is typed", "sent", "new", undefined],
  ["more is typed", "sent and more", "new", ["sent and more", "new"]],
  ["the edit is undone", "disk", "new", ["disk", "new"]],
  ["the save is refused", "sent", null, ["sent", "old"]],
  ["the edit is undone and the save refused", "disk", null, undefined],
])("what stays unsaved when, during a save, %s", async (path, meanwhile, hash, expected) => {
  type(path, "sent");
  await saveDraft("s", path, async (text, base) => {
    expect([text, base]).toEqual(["sent", "old"]);
    type(path, meanwhile);
    // The inner call must return before it writes, since the key is still being saved.
    await saveDraft("s", path, () => expect.unreachable("a second save at the same time"));
    return hash;
  });
  const draft = draftOf("s", path);
  expect(draft && [draft.state.doc.toString(), draft.base]).toEqual(expected);
});
