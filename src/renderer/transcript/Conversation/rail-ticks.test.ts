/*
 * Checks ticksFor with few messages, with more than the rail has room for, and on a rail too low
 * for two ticks.
 */
import { expect, test } from "vitest";
import { ticksFor } from "./rail-ticks";

test.each([
  { count: 2, height: 600, slots: 2, from: 294, to: 306 },
  { count: 200, height: 600, slots: 113, from: 20, to: 580 },
  { count: 2, height: 30, slots: 1, from: 15, to: 15 },
])("$count messages on $height px: each belongs to one of $slots ticks", ({ count, height, slots, from, to }) => {
  const { ticks } = ticksFor(count, height);
  expect([ticks.length, ticks[0]?.top, ticks.at(-1)?.top]).toEqual([slots, from, to]);
  // Set off by one place, the lists agree only if each tick begins right after the one before and
  // the last ends at the last message.
  expect([...ticks.map(({ first }) => first), count]).toEqual([0, ...ticks.map(({ last }) => last + 1)]);
});
