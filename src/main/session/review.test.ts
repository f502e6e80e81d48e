/*
 * Builds one message from two diff and two design comments and compares it block by block, split
 * at the empty lines. The translator is the real English one, so a changed wording in the strings
 * fails here too.
 */
import { expect, test } from "vitest";
import type { DesignComment, DiffComment } from "../../shared/session";
import { translate } from "../../shared/strings";
import { reviewMessage } from "./review";

test("names each place once, quotes the code, and numbers images across the whole message", () => {
  const diff: DiffComment = {
    kind: "diff",
    path: "src/a.ts",
    side: "new",
    start: 3,
    end: 3,
    text: "Why?",
    code: ["x"],
  };
  const images = [{ id: "c:1", mimeType: "image/png", bytes: 1 }];
  const board = { kind: "slide", slide: 2 } as const;
  const design: DesignComment = {
    kind: "design",
    design: "pitch",
    board,
    selector: "h1",
    html: "",
    text: "Bigger",
    images,
  };
  const comments = [
    diff,
    { ...diff, side: "old" as const, end: 9, code: [] },
    design,
    { ...design, html: "<p>\n</p>" },
  ];

  // Four comments name only two places. Empty html still gives one bare quote line, while empty
  // code gives none. The second design's image is number 2.
  expect(reviewMessage(comments, (key, values) => translate("en", key, values)).split("\n\n")).toEqual([
    "4 review comments · a.ts, pitch",
    "src/a.ts:3\n> x\nWhy?",
    "src/a.ts:3-9 (removed lines)\nWhy?",
    "Design pitch (slide 2), element `h1`\n> \n[Image 1 attached]\nBigger",
    "Design pitch (slide 2), element `h1`\n> <p>\n> </p>\n[Image 2 attached]\nBigger",
  ]);
});
