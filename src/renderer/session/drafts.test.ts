/*
 * Checks how mentions and returned messages join a draft. The tests share the key "s", so each
 * first sets or clears its text.
 */
import { expect, test } from "vitest";
import { clearDraft, draftOf, leaveDraft, mention, restoreDraft, takeBack } from "./drafts";

test.each([
  ["", "@a.ts", "@a.ts "],
  ["see", "@a.ts:3", "see @a.ts:3 "],
  ["see\n", "@", "see\n@"],
])("a mention into %j stands apart from the words before it", (text, added, expected) => {
  leaveDraft("s", text);
  mention("s", added);
  expect(draftOf("s").text).toBe(expected);
});

test("what comes back to the box never replaces what the user has typed since", () => {
  const unsent = { text: "lost", attachments: [] };
  leaveDraft("s", "newer");
  restoreDraft("s", unsent);
  takeBack("s", ["first", " ", "second"]);
  // Each return lands in front of what is there, and the blank " " leaves no gap of its own.
  expect(draftOf("s").text).toBe("first\n\nsecond\n\nlost\n\nnewer");

  clearDraft("s");
  restoreDraft("s", unsent);
  expect(draftOf("s")).toEqual(unsent);
});
