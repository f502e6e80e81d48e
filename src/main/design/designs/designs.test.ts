/*
 * Exercises the design rules through the public functions: single edits, slide counting and
 * hashing first, then whole branches, then the store. The branch tests build session entries, turn
 * them into a branch and compare what the replay leaves with literal pages, places or turns. Entry
 * ids follow position, so "e0" is the first entry and "e3" the fourth; inserting an entry ahead of
 * those shifts the ids that the undo marks name. The store tests swap the branch under a live
 * store, and two of them use a full replay as the yardstick.
 */
import type { SessionEntry } from "@tolvan-ai/cli";
import { describe, expect, test } from "vitest";
import { artboardKey, artboardsOf } from "../../../shared/design";
import { answered, asked, branchOf, call, customEntry, returned } from "../../../testing/entries";
import {
  applyEdits,
  DESIGN_CALL_ENTRY,
  DESIGN_LAYOUT_ENTRY,
  DESIGN_SNAPSHOT_ENTRY,
  DESIGN_UNDO_ENTRY,
  type DesignReplay,
  DesignStore,
  designsState,
  replayBranch,
  slideCount,
  summarize,
  undoBlockers,
} from ".";

const home = { name: "home", title: "Home", kind: "prototype", html: "<p>one</p>" } as const;
const oneToTwo = { name: "home", edits: [{ oldText: "one", newText: "two" }] };

/**
 * The call id can be "c" every time, because the replay forgets a call once its result is read.
 */
const made = (tool: string, args: Record<string, unknown>, result = {}) => [
  answered([call("c", tool, args)]),
  returned("c", "", result),
];
const written = (other = {}, result = {}) => made("design_write", { ...home, ...other }, result);
const undo = (turnId: string) => customEntry(DESIGN_UNDO_ENTRY, { turnId });
const pages = (replay: DesignReplay) => replay.designs.map(({ html }) => html);

describe("a design's page", () => {
  // In "aaa", "aa" matches at 0 and again at 1, so overlapping matches count as ambiguous. In the
  // second case the first edit has already used up the only "a". "$&" must land literally, which a
  // plain string replace would not do.
  test.each([
    ["aaa", [["aa", "b"]], { reason: "Edit 1: oldText matches more than once; give more of the text around it." }],
    [
      "a",
      [
        ["a", "b"],
        ["a", "c"],
      ],
      { reason: "Edit 2: oldText was not found in the design." },
    ],
    [
      "a",
      [
        ["a", "b"],
        ["b", "$&"],
      ],
      { html: "$&" },
    ],
    ["a", [["a", "x".repeat(300_001)]], { reason: "The design would be longer than 300000 characters." }],
  ])("edits %#", (html, pairs, result) => {
    expect(
      applyEdits(
        html,
        pairs.map(([oldText = "", newText = ""]) => ({ oldText, newText })),
      ),
    ).toMatchObject(result);
  });

  test("only real slide sections count, and at most 100", () => {
    // None of these may count: one sits in a script whose end tag has odd case and a space, one in
    // a comment, and the last has a longer attribute name.
    const hidden = "<script>'<section data-slide>'</SCRIPT ><!-- <section data-slide> --><section xdata-slide>";

    expect(slideCount(`${hidden}<SECTION DATA-SLIDE><section class="a" data-slide="2">`)).toBe(2);
    // Needs comments and scripts stripped in one pass. Comments first would let the quoted "<!--"
    // swallow the last section, giving 1; scripts first would give 0.
    expect(slideCount("<!--<script>--><section data-slide><script>'<!--'</script><section data-slide>")).toBe(2);
    expect(slideCount("<section data-slide>".repeat(150))).toBe(100);
  });

  test("the hash follows the HTML alone", () => {
    const hash = (other: object) => summarize({ ...home, viewports: [], ...other }).hash;

    expect(hash({ title: "Other" })).toBe(hash({}));
    expect(hash({ html: "<p>" })).not.toBe(hash({}));
  });
});

describe("the replay", () => {
  test("written and imported designs get their artboards; failed and misshapen ones are skipped", () => {
    // This deck's HTML has no slide section, yet it still gets one artboard, slide-1.
    const deck = { ...home, name: "talk", kind: "deck", viewports: [] };
    const replay = replayBranch(
      branchOf(
        ...written({ viewports: ["phone", "desktop", "phone"] }),
        ...written({ name: "failed" }, { isError: true }),
        ...written({ name: "../escape" }),
        customEntry(DESIGN_SNAPSHOT_ENTRY, { designs: [deck] }),
      ),
    );

    expect(replay.designs.map(summarize).flatMap(artboardsOf).map(artboardKey)).toEqual([
      "home/desktop",
      "home/phone",
      "talk/slide-1",
    ]);
  });

  test("the agent never moves an artboard that the user placed, until the place is dropped", () => {
    const layout = (place: unknown) => customEntry(DESIGN_LAYOUT_ENTRY, { places: { "home/phone": place } });
    const moving = written({ positions: { "home/phone": { x: 9, y: 9 } } });
    // The malformed layout is skipped whole, so the user's place from the entry before it stands.
    const dragged = [layout({ x: 1, y: 2, user: true }), layout({ x: "no" }), ...moving];

    expect(replayBranch(branchOf(...dragged)).places).toEqual({ "home/phone": { x: 1, y: 2, user: true } });
    expect(replayBranch(branchOf(...dragged, layout(null), ...moving)).places).toEqual({
      "home/phone": { x: 9, y: 9, user: false },
    });
  });

  test("turns are undone from the last, and a call belongs to the message that started its run", () => {
    // Carries the id of a turn that is already known, so it opens no turn and the edit after it
    // counts under "e3".
    const steering = { type: "message", message: asked("Steer"), turnId: "e3" } as const;
    const turns = [asked("Draw"), ...written(), asked("Change"), steering, ...made("design_edit", oneToTwo)];
    const both = replayBranch(branchOf(...turns));
    const first = replayBranch(branchOf(...turns, undo("e3")));

    expect([pages(both), undoBlockers(both, "e0"), designsState(both, "").undoTurn]).toEqual([
      ["<p>two</p>"],
      ["home"],
      "e3",
    ]);
    expect([pages(first), undoBlockers(first, "e0"), designsState(first, "").undoTurn]).toEqual([
      ["<p>one</p>"],
      [],
      "e0",
    ]);
    // An undone turn still records the names its calls were aimed at, though their changes are not
    // applied.
    expect(first.turns.get("e3")).toEqual(new Set(["home"]));
    expect(pages(replayBranch(branchOf(...turns, undo("e3"), undo("e0"))))).toEqual([]);
  });

  test("a subagent's call is undone with its turn, but not with one that was undone before it", () => {
    const edited = customEntry(DESIGN_CALL_ENTRY, { name: "design_edit", args: oneToTwo });
    const turns = [asked("Draw"), ...written(), asked("Change"), edited, undo("e3")];
    // The second edit comes after the undo mark, when no turn is open, so it stands.
    const later = branchOf(...turns, edited);
    let branch = branchOf(...turns);
    const store = new DesignStore(() => branch);

    expect(pages(store.current())).toEqual(["<p>one</p>"]);
    branch = later;
    expect([store.current(), replayBranch(later)].map(pages)).toEqual([["<p>two</p>"], ["<p>two</p>"]]);
  });
});

describe("the store", () => {
  test("follows the branch entry by entry, through an undo and a move in the tree", () => {
    const whole = branchOf(asked("Draw"), ...written(), asked("Change"), ...made("design_edit", oneToTwo), undo("e3"));
    let branch: SessionEntry[] = [];
    const store = new DesignStore(() => branch);

    // Lengths 2 and 5 stop between a call and its result, 7 adds the undo mark, 3 and 0 cut the
    // branch back, and 6 regrows it from empty.
    for (const length of [1, 2, 3, 4, 5, 6, 7, 3, 0, 6]) {
      branch = whole.slice(0, length);
      expect(store.current()).toEqual(replayBranch(branch));
    }
    expect(store.current()).toBe(store.current());
  });

  test("a call shows before its result is written, counts once after it, and goes with a run that ends without", () => {
    // Applying this edit twice would give "one!!", so a call counted both as pending and from the
    // branch would show.
    const doubling = { name: "home", edits: [{ oldText: "</p>", newText: "!</p>" }] };
    const whole = branchOf(
      answered([call("w", "design_write", home), call("e", "design_edit", doubling)]),
      returned("w"),
      returned("e"),
    );
    let branch = whole.slice(0, 1);
    const store = new DesignStore(() => branch);
    store.called("w", "design_write", home);
    store.called("e", "design_edit", doubling);
    expect(store.get("home")?.html).toBe("<p>one!</p>");
    expect(store.get("home")).toBe(store.get("home"));

    branch = whole;
    // No result for this id is on the branch, so it stays on top until the run is settled.
    store.called("aborted", "design_write", { ...home, name: "other" });
    expect(pages(store.current())).toEqual(["<p>one!</p>", "<p>one</p>"]);
    store.settled();
    expect(pages(store.current())).toEqual(["<p>one!</p>"]);
  });
});
