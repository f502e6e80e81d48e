/*
 * Feeds JSON text to `PartialJson`, whole or in pieces, and checks its previews of cut-off input,
 * its agreement with `JSON.parse` and how much it copies.
 */
import { expect, test } from "vitest";
import { PartialJson } from "./partial-json";

// A key without its value and an unfinished escape are left out; an outermost array shows as an
// empty object.
test.each([
  ['{"pa', {}],
  ['{"path":"src/a', { path: "src/a" }],
  ['{"a":"x\\', { a: "x" }],
  ['{"a":"x\\u00', { a: "x" }],
  ['{"n":12,"edits":[{"old":"a"},{"old":"b', { n: 12, edits: [{ old: "a" }, { old: "b" }] }],
  ['["not an object"', {}],
])("shows %s", (text, value) => {
  const json = new PartialJson();
  json.add(text);
  expect(json.value()).toEqual(value);
});

test.each([1, 2, 3, 7])("agrees with JSON.parse in pieces of %i, and leaves earlier values alone", (size) => {
  const text = String.raw`{ "s": "a\"b\\\n\u00e9\ud83d\ude00}", "": [1, -2.5e+3, true, null, [], {}], "__proto__": {"x": false} }`;
  const json = new PartialJson();
  const seen: [unknown, string][] = [];
  for (let at = 0; at < text.length; at += size) {
    json.add(text.slice(at, at + size));
    const value = json.value();
    // The string taken now exposes any later change to a value already given out.
    seen.push([value, JSON.stringify(value)]);
  }
  expect(JSON.stringify(json.value())).toBe(JSON.stringify(JSON.parse(text)));
  for (const [value, then] of seen) expect(JSON.stringify(value)).toBe(then);
});

test("copies no more than came", () => {
  const text = JSON.stringify({ list: Array.from({ length: 2000 }, (_, index) => index) });
  const json = new PartialJson();
  const seen = new Set<unknown>();
  for (const character of text) {
    json.add(character);
    // The set counts a repeated array once. Fresh copies at each of the 8,900 characters would add
    // up to millions of members.
    seen.add(json.value()["list"]);
  }
  const copied = [...seen].reduce<number>((sum, list) => sum + (Array.isArray(list) ? list.length : 0), 0);
  expect(copied).toBeLessThan(2 * text.length);
});
