/*
 * Checks that `Results` shares work per key, forgets the key used longest ago, and keeps no
 * failure.
 */
import { expect, test } from "vitest";
import { Results } from "./recently-used";

test("work is shared until its result is the one used longest ago, or it failed", async () => {
  const results = new Results<string>(2);
  const done: string[] = [];
  const get = (key: string) =>
    results.get(key, async () => {
      done.push(key);
      if (key === "bad") throw new Error("No.");
      return key;
    });
  // With room for two, "c" pushes out "b", as "a" was just read again; the last "b" runs anew and
  // pushes out "c".
  await Promise.all(["a", "b", "a", "c", "a", "b"].map(get));
  expect(done).toEqual(["a", "b", "c", "b"]);
  expect([results.arrived("a"), results.arrived("c")]).toEqual(["a", undefined]);

  await expect(get("bad")).rejects.toThrow("No.");
  await expect(get("bad")).rejects.toThrow("No.");
  expect(done.slice(4)).toEqual(["bad", "bad"]);
});
