/*
 * Builds a tree of session folders with set times and checks which working folders are offered,
 * and in what order.
 */
import { utimesSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { tempFolder } from "../../testing/folders";
import { recentFolders } from "./onboarding";

test("recent folders come newest first, each once, without those that are gone", async () => {
  const [a, b, c] = [tempFolder(), tempFolder(), tempFolder()];
  const header = (cwd: string) => `${JSON.stringify({ type: "session", cwd })}\n{"type":"message"}\n`;
  const sessions = tempFolder({
    "moved.jsonl": header(c),
    "1/2026-01.jsonl": header(c),
    "1/2026-02.jsonl": header(a),
    "1/notes.txt": "",
    "2/x.jsonl": header(join(a, "gone")),
    "3/x.jsonl": "not a session",
    "4/x.jsonl": header(`${a}/`),
    "5/x.jsonl": header(b),
  });
  // Gives "1" the latest time and the sessions folder itself the earliest, so `c` comes last
  // through "moved.jsonl": in "1" the later file, which names `a`, hides it.
  for (const [age, place] of ["1", "2", "3", "4", "5", "."].entries()) utimesSync(join(sessions, place), 0, 100 - age);
  expect(await recentFolders(sessions, 5)).toEqual([a, b, c]);
  expect(await recentFolders(sessions, 2)).toEqual([a, b]);
  expect(await recentFolders(join(sessions, "none"), 5)).toEqual([]);
});
