/*
 * Checks that `readView` falls back to the defaults for missing or malformed stored text, and
 * field by field for text that is only partly usable.
 */
import { expect, test } from "vitest";
import { readView } from "./view-state";

const INITIAL = { projectSort: "added", defaultSort: "updated", collapsed: [] };
/**
 * `readView` takes a function that returns the storage, so a stub with `getItem` is enough.
 */
const read = (text: string | null) => readView(() => ({ getItem: () => text }));

test.each([null, "{", "[1]", "7", '{"collapsed":"a"}'])("the stored text %s gives the defaults", (text) => {
  expect(read(text)).toEqual(INITIAL);
});

test("a bad field costs only itself", () => {
  // "size" is not a known project sort and becomes "added", while 1 and null are dropped from the
  // folded ids.
  expect(read('{"projectSort":"size","defaultSort":"name","collapsed":["a",1,null]}')).toEqual({
    ...INITIAL,
    defaultSort: "name",
    collapsed: ["a"],
  });
});
