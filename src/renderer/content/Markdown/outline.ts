// The levels that a text's headings have for assistive technology. Writers begin at any depth and leave depths out.

/** The first heading has the level `top`, and each other is one below the nearest larger heading before it. */
export function outline(depths: readonly number[], top: number): number[] {
  let above: number[] = [];
  return depths.map((depth) => {
    above = [...above.filter((other) => other < depth), depth];
    return top + above.length - 1;
  });
}
