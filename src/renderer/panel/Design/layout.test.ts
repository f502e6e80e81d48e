/*
 * Checks the canvas geometry with plain numbers and no rendering. Made-up design summaries go
 * through the layout step, and the placed boards then feed the functions that fit, zoom and pick
 * what is live. The expected values follow from gaps, margins and zoom limits that the layout
 * module keeps private, so changing one of those constants means working the numbers out again
 * here.
 */
import { expect, test } from "vitest";
import { type DesignSummary, VIEWPORTS } from "../../../shared/design";
import { afterWheel, firstView, fitAll, type Heights, inSight, layout, liveBoards, withHeight } from "./layout";

const PAGE: DesignSummary = { name: "p", title: "", kind: "prototype", viewports: VIEWPORTS, slides: 0, hash: "" };
const deckOf = (slides: number): DesignSummary => ({ ...PAGE, name: "d", kind: "deck", viewports: [], slides });

// The height 0 is raised to 1 and 12000 is cut to 10000, while a slide ignores the 5 and keeps
// 1080. The phone still starts at 2434, as if the tablet stood in its slot, and the deck's row at
// 10000 + 160.
test("a row is as tall as its tallest page, and a moved artboard keeps its slot", () => {
  const places = { "p/tablet": { x: -5, y: 7, user: true } };
  const heights = { "p/desktop": { height: 0 }, "p/tablet": { height: 12_000 }, "d/slide-1": { height: 5 } };
  const boards = layout({ designs: [PAGE, deckOf(1)], places }, heights);
  expect(boards.map(({ x, y, height }) => [x, y, height])).toEqual([
    [0, 0, 1],
    [-5, 7, 10_000],
    [1440 + 80 + 834 + 80, 0, 900],
    [0, 10_160, 1080],
  ]);
});

test("a picture tells the height of a version whose page has not told its own", () => {
  const steps = [
    ["snapshot", 900, "one"],
    ["page", 5000, "one"],
    ["snapshot", 4000, "one"],
    ["snapshot", 1200, "two"],
  ] as const;
  let heights: Heights = {};
  // The phone is the third board of the row. The 4000 is dropped because the page has told 5000
  // for the same hash; 1200 counts because its hash is new.
  const shown = steps.map(([source, height, hash]) => {
    heights = withHeight(heights, "p/phone", { height, source, hash });
    return layout({ designs: [PAGE], places: {} }, heights)[2]?.height;
  });
  expect(shown).toEqual([900, 5000, 5000, 1200]);
});

test("all of a long deck fits, also below the least zoom, but its beginning shows first", () => {
  const boards = layout({ designs: [deckOf(100), deckOf(1)], places: {} }, {});
  // The long row is 100 * 1920 + 99 * 80 = 199920 wide, so the zoom is 804 / 199920, about 0.004.
  const view = fitAll(boards, { width: 900, height: 600 });
  expect(boards.filter((board) => inSight(board, view, { width: 900, height: 600 }))).toHaveLength(101);
  expect(firstView(boards, { width: 900, height: 600 })).toMatchObject({ x: expect.closeTo(48), zoom: 0.05 });
  const middle = { x: 450, y: 300, deltaX: 0, zooms: true };
  // Under 0.05 the present zoom is itself the lower limit, so turning outwards changes nothing.
  expect(afterWheel(view, { ...middle, deltaY: 100 })).toEqual(view);
  expect(afterWheel(view, { ...middle, deltaY: -100 }).zoom).toBeCloseTo(view.zoom * 1.162, 4);
});

test("fitting centres and never enlarges; zooming keeps the point under the pointer, also at its limit", () => {
  const phone = [{ x: 100, y: 0, width: 390, height: 900 }];
  // x is (1390 - 390) / 2 - 100 = 400, at a zoom capped at 1.
  expect(fitAll(phone, { width: 1390, height: 2900 })).toEqual({ x: 400, y: 1000, zoom: 1 });
  expect(fitAll(phone, { width: 90, height: 900 }).zoom).toBe(0.05);
  const turn = { x: 300, y: 100, deltaX: 0, deltaY: -5000, zooms: true };
  // The zoom stops at 2, and x becomes 300 - (300 - 100) * 2 = -100.
  expect(afterWheel({ x: 100, y: 0, zoom: 1 }, turn)).toEqual({ x: -100, y: -100, zoom: 2 });
});

test("the twelve artboards in sight nearest the middle are live, and none when nothing can be read", () => {
  const boards = layout({ designs: [deckOf(20)], places: {} }, {});
  // The first slide only touches the left edge; the next thirteen show.
  const [view, size] = [
    { x: -1920 / 4, y: 0, zoom: 0.25 },
    { width: 6490, height: 300 },
  ];
  // The screen's middle is at 3245. Slide 2 has its centre at 260, 2985 away, and slide 14 at
  // 6260, 3015 away, so slide 14 is the one left out.
  const live = [...liveBoards(boards, view, size)].map((key) => Number(key.slice("d/slide-".length)));
  expect(live.toSorted((a, b) => a - b)).toEqual([2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13]);
  expect([...liveBoards(boards, view, { width: 100, height: 300 })]).toEqual(["d/slide-2"]);
  expect(liveBoards(boards, { ...view, zoom: 0.24 }, size).size).toBe(0);
});
