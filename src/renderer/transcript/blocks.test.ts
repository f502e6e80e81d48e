/*
 * Checks how items turn into blocks. Most tests flatten a `BlockList` through `blockAt` and look
 * at ids or replies, so they do not depend on where the list is divided. The two longer ones guard
 * that division: the result has to equal an undivided list, and a change at the end must not
 * rebuild the older part.
 */
import { expect, test } from "vitest";
import { applyItemEvent, itemList } from "../../shared/session";
import type { TranscriptDetail } from "../../shared/settings";
import type { TranscriptItem } from "../../shared/transcript";
import { actionsItem, readItem, textItem, thinkingItem, userItem } from "../../testing/items";
import { type BlockList, blockAt, sameBlock, toBlocks, turnAt, turnCount } from "./blocks";

/**
 * An index without a block adds nothing, so a gap shows up as a shorter list.
 */
const all = (list: BlockList) => Array.from({ length: list.length }, (_, index) => blockAt(list, index) ?? []).flat();

const run = [thinkingItem("t1"), readItem("call"), thinkingItem("t2"), textItem("reply")];

// At `normal`, thinking joins the calls around it, and thinking without a call is not drawn.
test.each<[TranscriptDetail, TranscriptItem[], string[]]>([
  ["normal", run, ["t1+call+t2", "reply"]],
  ["thinking", run, ["t1", "call", "t2", "reply"]],
  ["normal", [thinkingItem("t1"), textItem("reply")], ["reply"]],
  ["normal", [userItem("ask"), thinkingItem("t1")], ["ask"]],
])("at the level %s, case %#, thinking shows where it belongs", (detail, items, expected) => {
  const names = all(toBlocks(itemList(items), detail)).map((block) =>
    block.kind === "group" ? block.steps.map(({ id }) => id).join("+") : block.id,
  );
  expect(names).toEqual(expected);
});

test("groups, replies and messages come out the same wherever the list of items is divided", () => {
  // Every third turn has 150 calls, enough for a division to fall inside a group that is still
  // open.
  const items = Array.from({ length: 40 }, (_, turn) => [
    userItem(`u${turn}`),
    textItem(`first${turn}`),
    ...Array.from({ length: turn % 3 === 0 ? 150 : turn }, (_, step) => readItem(`c${turn}.${step}`)),
    textItem(`last${turn}`),
    actionsItem(`r${turn}`),
  ]).flat();
  for (let count = 100; count <= items.length; count += 37) {
    const some = items.slice(0, count);
    // `whole` has everything in `recent`, so nothing is carried over.
    const [divided, whole] = [toBlocks(itemList(some), "normal"), toBlocks({ older: [], recent: some }, "normal")];
    expect(all(divided)).toEqual(all(whole));
    expect([divided.content, divided.runStart]).toEqual([whole.content, whole.runStart]);
    expect(Array.from({ length: turnCount(divided) }, (_, index) => turnAt(divided, index))).toEqual(
      whole.recent.turns,
    );
  }
  const list = toBlocks(itemList(items), "normal");
  expect(all(list).at(-1)).toMatchObject({ reply: "first39\n\nlast39" });
  // Each of the 40 turns gives five blocks: message, text, group, text and actions. That makes
  // 200, or 160 without the actions, and the next run would begin at 200.
  expect(list).toMatchObject({ length: 200, content: 160, runStart: 200 });
});

test("a run that began without a message of the user has only its own reply", () => {
  const items = [userItem("ask"), textItem("one"), actionsItem("r1"), textItem("two"), actionsItem("r2")];
  const replies = all(toBlocks(itemList(items), "normal")).flatMap((block) =>
    block.kind === "actions" ? block.reply : [],
  );
  expect(replies).toEqual(["one", "two"]);
});

test("a delta leaves the older blocks alone and changes one block", () => {
  // Every fifth item is a text, so `a499` is the last one.
  const items = itemList(Array.from({ length: 500 }, (_, n) => (n % 5 === 4 ? textItem(`a${n}`) : readItem(`c${n}`))));
  const before = toBlocks(items, "normal");
  const after = toBlocks(applyItemEvent(items, { kind: "text_delta", id: "a499", delta: "!" }), "normal");
  // `toBe` asks for the same object, which shows that the stretch was kept and not built again.
  expect(after.older).toBe(before.older);
  const changed = all(after).filter((block, index) => !sameBlock(block, blockAt(before, index) ?? block));
  expect(changed.map(({ id }) => id)).toEqual(["a499"]);
});
