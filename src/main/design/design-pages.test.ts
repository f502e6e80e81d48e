/*
 * Checks how addresses are read back into targets, for designs and for visuals. Those made by the
 * app's own builders must survive the round trip; those written by hand settle what is decoded,
 * ignored or refused.
 */
import { expect, test } from "vitest";
import { designUrl } from "../../shared/design";
import { visualUrl } from "../../shared/visual";
import { designTarget, presentUrl, printUrl } from "./design-pages";
import { visualTarget } from "./visuals";

const DESIGN = "tolvan-visual://design/t/";
/**
 * `view` is spread last, so a case can replace the default design `a`.
 */
const page = (view: object, theme = "light") => ({ kind: "page", token: "t", view: { design: "a", ...view }, theme });

// The fourth address shows that a viewport wins over a slide, that `Dark` is not `dark` and so
// gives light, and that a query after the `#` does not count.
test.each([
  [
    designUrl("t", { kind: "slide", design: "a", slide: 100 }, "dark", "0f"),
    page({ kind: "slide", slide: 100 }, "dark"),
  ],
  [presentUrl("t", "a", 3, "light"), page({ kind: "present", slide: 3 })],
  [`${printUrl("t", "a", "light")}&viewport=phone`, page({ kind: "print" })],
  [`${DESIGN}a?slide=2&viewport=phone&theme=Dark#x?print=1`, page({ kind: "viewport", viewport: "phone" })],
  [`${DESIGN}files?slide=1`, page({ kind: "slide", design: "files", slide: 1 })],
  [`${DESIGN}files/my%20css%2Fa.css?v=2`, { kind: "file", token: "t", path: "my css/a.css" }],
])("%s is read", (address, target) => {
  expect(designTarget(address)).toEqual(target);
});

test("an address that is incomplete or broken names no design and no visual", () => {
  const rests = ["a", "a?slide=0", "a?slide=101", "a?slide=2.5", "A?slide=1", "a/b?slide=1", "files/", "files/%E0%A4"];
  const designs = [...rests.map((rest) => DESIGN + rest), "tolvan-visual://design//a?slide=1"];
  // The filter keeps addresses that did give a target, so a failure lists exactly those.
  expect(designs.filter(designTarget)).toEqual([]);
  const visuals = ["s", "s/i/more", "/i", "s/", "s/%"].map((rest) => `tolvan-visual://visual/${rest}`);
  expect([...visuals, "tolvan-visual://other/s/i"].filter(visualTarget)).toEqual([]);
  expect(visualTarget(`${visualUrl("s", "call/1|x")}?a#b`)).toEqual({ sessionId: "s", itemId: "call/1|x" });
});
