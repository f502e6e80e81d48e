/*
 * Runs the draft store through its exported functions and reads the outcome with `draftOf`. The
 * store lives in the module, so drafts outlast a test; a test that reuses a key must first
 * overwrite or clear it.
 */
import { expect, test } from "vitest";
import {
  clearDraft,
  draftOf,
  leaveDraft,
  mention,
  moveDraft,
  restoreDraft,
  takeBack,
  takeRefused,
  updateDraft,
} from "./drafts";

test.each([
  ["", "@a.ts", "@a.ts "],
  ["see", "@a.ts:3", "see @a.ts:3 "],
  ["see\n", "@", "see\n@"],
])("a mention into %j stands apart from the words before it", (text, added, expected) => {
  updateDraft("s", () => ({ text, attachments: [] }));
  mention("s", added);
  expect(draftOf("s").text).toBe(expected);
});

// "newer" enters an empty box, so "forked" is dropped. Each later return goes in front of what is
// there: "lost" first, then the queued messages, whose blank one is left out.
test("what comes back to the box never replaces what the user has typed since", () => {
  const unsent = { text: "lost", attachments: [] };
  clearDraft("s");
  leaveDraft("s", { text: "newer", attachments: [] });
  leaveDraft("s", { text: "forked", attachments: [] });
  restoreDraft("s", unsent);
  takeBack(
    "s",
    ["first", " ", "second"].map((text) => ({ text, attachments: [] })),
  );
  expect(draftOf("s").text).toBe("first\n\nsecond\n\nlost\n\nnewer");

  clearDraft("s");
  restoreDraft("s", unsent);
  expect(draftOf("s")).toEqual(unsent);
});

test("a draft that moves to a session joins a refused message there, with the attachments of both", () => {
  const paste = (id: number) => ({ kind: "paste", id, text: "log", lines: 11 }) as const;
  updateDraft("new", () => ({ text: "refused", attachments: [paste(1)] }));
  updateDraft(null, () => ({ text: "typed meanwhile", attachments: [paste(2)] }));
  // The target's own draft is put back in front of the moved one, hence paste 1 before paste 2.
  moveDraft(null, "new");
  expect(draftOf("new")).toEqual({ text: "refused\n\ntyped meanwhile", attachments: [paste(1), paste(2)] });
  expect(draftOf(null)).toEqual({ text: "", attachments: [] });
});

test("an earlier message that was refused has its files as attachments again, and names no image that it lost", () => {
  // No draft was sent here, so the message itself is taken apart. A block without content, like
  // b.png, yields no attachment.
  takeRefused("q", 'Look\n\n<file name="a.qrc">\n<file>x</file>\n</file>\n\n<file name="b.png"></file>');
  expect(draftOf("q")).toMatchObject({ text: "Look", attachments: [{ name: "a.qrc", text: "<file>x</file>" }] });
});
