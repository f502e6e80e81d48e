/*
 * Drives the list, status, widget and source helpers with plain data and checks both the values
 * and which objects stay the same. The list tests build a list with `itemList`, run events through
 * `applyItemEvent` and compare the result with a list built afresh from a plain array, or with a
 * second copy that took the same events. The last two tests check order and limits in the small
 * helpers of the reducer.
 */
import { describe, expect, test } from "vitest";
import type { TranscriptItem } from "../transcript";
import {
  allItems,
  applyItemEvent,
  type ItemEvent,
  itemById,
  itemCount,
  itemList,
  missingEnd,
  olderItems,
  withOlder,
  withoutOlder,
} from "./item-list";
import { addSource, withStatus, withWidget } from "./reducer";
import type { ReadSource } from "./snapshot";

const text = (id: number, words = ""): TranscriptItem => ({ kind: "text", id: `a${id}`, text: words });
const many = (length: number) => Array.from({ length }, (_, index) => text(index));

describe("the item list", () => {
  test("holds what a plain list would, in the same blocks as a list read at once, at every length", () => {
    const plain: TranscriptItem[] = [];
    let list = itemList([]);
    for (let index = 0; index < 400; index++) {
      // Stays within 0 to `index`, so the item exists by the time it is changed: at index 10 it is
      // 370 % 11 = 7.
      const earlier = (index * 37) % (index + 1);
      // Text taken before the events shows afterwards that none of them altered the list they were
      // given.
      const given = JSON.stringify(list);
      const events: ItemEvent[] = [
        { kind: "item_added", item: text(index) },
        { kind: "item_changed", item: text(earlier, `${index}`) },
        { kind: "text_delta", id: `a${earlier}`, delta: "!" },
      ];
      const next = events.reduce(applyItemEvent, list);
      expect(JSON.stringify(list)).toBe(given);
      list = next;
      plain.push(text(index));
      plain[earlier] = text(earlier, `${index}!`);
      expect(list).toEqual(itemList(plain));
    }
    expect(allItems(list)).toEqual(plain);
    expect([itemCount(list), itemById(list, "a3"), itemById(list, "none")]).toEqual([400, plain[3], undefined]);
  });

  test("leaves every block that an event does not touch as the same object", () => {
    const list = itemList(many(1000));
    // 1000 items make 14 older blocks and 104 recent items from a896 on, so a999 is recent and
    // `older` must be the same array.
    expect(applyItemEvent(list, { kind: "text_delta", id: "a999", delta: "x" }).older).toBe(list.older);
    const changed = applyItemEvent(list, { kind: "item_changed", item: text(70, "x") });
    expect(changed.recent).toBe(list.recent);
    // Collects the indexes of the replaced blocks; item 70 lies in block 1, which holds 64 to 127.
    expect(changed.older.flatMap((block, index) => (block === list.older[index] ? [] : [index]))).toEqual([1]);
  });

  test("reaches a page a few blocks at a time, whatever changes in between", () => {
    let held = itemList(many(1000));
    let page = withoutOlder(held);
    // Emptied blocks still count as 64 items each, so the count is full while only the recent
    // items can be read.
    expect([itemCount(page), allItems(page)]).toEqual([1000, held.recent]);
    // `missingEnd` goes 14, 10, 6, 2 and then 0. Item 3 is in block 0, which comes last: until
    // then the page ignores its changes and later gets them within the block. Item 800 is in block
    // 12, which comes in the first round.
    for (let at = 0; missingEnd(page) > 0; at++) {
      page = withOlder(page, olderItems(held, missingEnd(page)));
      const events: ItemEvent[] = [
        { kind: "item_changed", item: text(3, `${at}`) },
        { kind: "item_changed", item: text(800, `${at}`) },
        ...many(40).map((item) => ({ kind: "item_added", item: { ...item, id: `${at}-${item.id}` } }) as const),
      ];
      held = events.reduce(applyItemEvent, held);
      page = events.reduce(applyItemEvent, page);
    }
    expect(page).toEqual(held);
  });

  test.each<ItemEvent>([
    { kind: "item_changed", item: text(5) },
    { kind: "text_delta", id: "a5", delta: "x" },
    { kind: "text_delta", id: "n1", delta: "x" },
  ])("ignores $kind for an unknown item or one that does not stream", (event) => {
    const list = itemList([{ kind: "notice", id: "n1", level: "info", text: "Saved" }]);
    // Equal, not identical: the list record is new even when no item changes.
    expect(applyItemEvent(list, event)).toEqual(list);
  });
});

test("keeps statuses sorted by key and widgets in the order they were first set", () => {
  const statuses = withStatus(withStatus(withStatus([], "b", "1"), "a", "2"), "b", "3");
  expect(statuses).toEqual([
    { key: "a", text: "2" },
    { key: "b", text: "3" },
  ]);
  expect(withStatus(statuses, "a", null)).toEqual([{ key: "b", text: "3" }]);

  const widgets = withWidget(withWidget(withWidget([], "b", ["1"]), "a", []), "b", ["2"]);
  expect(widgets).toEqual([
    { key: "b", lines: ["2"] },
    { key: "a", lines: [] },
  ]);
  // A widget that was removed and set again goes to the end. Empty lines keep a widget; null
  // removes it.
  expect(withWidget(withWidget(widgets, "b", null), "b", []).map(({ key }) => key)).toEqual(["a", "b"]);
});

test("moves a source read again to the front and keeps the newest 200", () => {
  const file = (index: number): ReadSource => ({ kind: "file", path: `${index}` });
  const full = Array.from({ length: 200 }, (_, index) => file(index));
  expect(addSource(full, file(2))).toEqual([file(2), file(0), file(1), ...full.slice(3)]);
  // The 201st source pushes out the last one, 199.
  expect(addSource(full, file(200))).toEqual([file(200), ...full.slice(0, 199)]);
});
