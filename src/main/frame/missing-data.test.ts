/*
 * Scripts the answers to the question, where 0 tries again, 1 goes on without the data and 2
 * quits, and checks which place comes out.
 */
import { expect, test, vi } from "vitest";
import type { DataPlace } from "./data-location";
import { reachData } from "./missing-data";

const there: DataPlace = { folder: "/drive/desktop", defaultFolder: "/default" };
const away: DataPlace = { ...there, folder: "/default", problem: { kind: "away", folder: "/drive" } };

test.each([
  ["tries again until the data is there", [0, 0], there],
  ["goes on without it", [0, 1], away],
  ["quits", [2], null],
])("a start that cannot reach the data asks, and %s", async (_, answers, place) => {
  const askFirst = vi.fn(async () => answers[askFirst.mock.calls.length - 1] ?? -1);
  // The second look finds the data, so [0, 0] ends there; in [0, 1] the first look is still away,
  // and the 1 accepts that.
  const look = vi.fn(async () => (look.mock.calls.length === 2 ? there : away));
  const shell = { askFirst, facts: { display: true }, languages: () => ["zh"] };
  expect(await reachData(shell, away, look)).toEqual(place);
  expect(askFirst).toHaveBeenCalledTimes(answers.length);
  expect(askFirst).toHaveBeenCalledWith(expect.objectContaining({ detail: expect.stringMatching(/^\/drive 不存在/) }));
});
