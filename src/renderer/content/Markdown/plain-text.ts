// The words that a Markdown text is drawn as, without drawing it.
import type { RootContent } from "mdast";
import { definitionsIn } from "./definitions";
import { shownWords } from "./parse";
import { parseInPieces } from "./pieces";

/**
 * Children of these are joined with nothing between, so a paragraph of `a ` and a strong `b` gives
 * `a b`. The children of other parents, such as rows or list items, get a line each.
 */
const INLINE = new Set(["paragraph", "heading", "tableCell", "emphasis", "strong", "delete", "link", "linkReference"]);

/** Each paragraph, cell and line of code is a line. */
export function plainText(markdown: string): string {
  const blocks = parseInPieces(markdown);
  const { addresses, footnotes } = definitionsIn(blocks);
  function textOf(node: RootContent): string {
    switch (node.type) {
      case "text":
        return shownWords(node);
      case "break":
        return "\n";
      case "code":
        return `${node.lang ?? ""}\n${node.value}`;
      case "image":
        return node.alt || node.url;
      case "imageReference":
        return node.alt || (addresses.get(node.identifier) ?? "");
      case "footnoteReference":
        // `footnotes` is in the order of the marks, so the note at index 0 is drawn as 1.
        return String(footnotes.findIndex(({ identifier }) => identifier === node.identifier) + 1);
      case "footnoteDefinition":
        // Its words come at the end instead, by way of `footnotes`, so a note without a mark adds
        // none.
        return "";
      default:
        if ("children" in node) return node.children.map(textOf).join(INLINE.has(node.type) ? "" : "\n");
        return "value" in node ? node.value : "";
    }
  }
  return [...blocks, ...footnotes.flatMap(({ children }) => children)].map(textOf).join("\n");
}
