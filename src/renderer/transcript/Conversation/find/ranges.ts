// Finds text in what the page shows, across the elements that only style it.

export const MATCH_LIMIT = 1000;

/**
 * Only in here are neighbouring text nodes joined; elsewhere each is searched by itself.
 */
const PROSE = "[data-prose], pre";
const SKIPPED = '[aria-hidden="true"], [inert], .spoken, .katex-mathml, style';
/**
 * Upper case, as `tagName` gives it for HTML elements. A tag not listed ends the line.
 */
const INLINE = new Set("SPAN CODE STRONG EM A B I DEL S MARK SUB SUP KBD U BUTTON".split(" "));

/** Text nodes that are read as one text, each with the offset at which it starts. */
interface Line {
  readonly owner: Node;
  readonly pieces: { readonly node: Node; readonly start: number }[];
  text: string;
}

/** The query taken literally, in any case. */
export function patternOf(query: string): RegExp {
  // With the `u` flag a needless escape is a syntax error, so only syntax characters get a
  // backslash: "a.b" becomes "a\.b".
  return new RegExp(query.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&"), "giu");
}

export function findRanges(root: Element, query: string): Range[] {
  const ranges: Range[] = [];
  if (!query) return ranges;
  const pattern = patternOf(query);
  for (const line of linesOf(root)) {
    for (const match of line.text.matchAll(pattern)) {
      const range = rangeOf(line, match.index, match.index + match[0].length);
      // `push` returns the new length, so the search ends at the limit. Clamped matches are not
      // counted.
      if (range && !hiddenByClamp(range) && ranges.push(range) === MATCH_LIMIT) return ranges;
    }
  }
  return ranges;
}

/**
 * Rejecting drops an element with all it holds, skipping still visits its children. Text joins
 * only the line just before it, so what follows a nested block starts a new one.
 */
function linesOf(root: Element): Line[] {
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT, (node) => {
    if (!(node instanceof Element)) return NodeFilter.FILTER_ACCEPT;
    return node.matches(SKIPPED) ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_SKIP;
  });
  const lines: Line[] = [];
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    if (!node.nodeValue) continue;
    const owner = ownerOf(node);
    const last = lines.at(-1);
    const line = last?.owner === owner ? last : { owner, pieces: [], text: "" };
    if (line !== last) lines.push(line);
    line.pieces.push({ node, start: line.text.length });
    line.text += node.nodeValue;
  }
  return lines;
}

function ownerOf(node: Node): Node {
  let owner = node.parentElement;
  if (!owner?.closest(PROSE)) return node;
  while (owner && INLINE.has(owner.tagName)) owner = owner.parentElement;
  return owner ?? node;
}

/**
 * With "A " at 0, "bold" at 2 and " and" at 6, the match from 2 to 6 starts and ends in "bold".
 * The strict comparison for the end keeps it from reaching into " and" at offset 0.
 */
function rangeOf({ pieces }: Line, start: number, end: number): Range | undefined {
  const first = pieces.findLast((piece) => piece.start <= start);
  const last = pieces.findLast((piece) => piece.start < end);
  if (!first || !last) return undefined;
  const range = new Range();
  range.setStart(first.node, start - first.start);
  range.setEnd(last.node, end - last.start);
  return range;
}

/**
 * The extra pixel allows for fractional layout, so a match on the last visible line still counts.
 */
function hiddenByClamp(range: Range): boolean {
  const clamp = range.startContainer.parentElement?.closest("[data-clamped]");
  return Boolean(clamp && range.getBoundingClientRect().bottom > clamp.getBoundingClientRect().bottom + 1);
}
