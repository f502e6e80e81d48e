// What the reference links and footnote marks of a text refer to.
import type { FootnoteDefinition, RootContent } from "mdast";
import { descendants } from "./parse";

export interface Defined {
  readonly addresses: ReadonlyMap<string, string>;
  /** In the order of their first marks; one without a mark is left out. */
  readonly footnotes: readonly FootnoteDefinition[];
}

/** Of two definitions with one label the first holds. */
export function definitionsIn(blocks: readonly RootContent[]): Defined {
  const addresses = new Map<string, string>();
  const written = new Map<string, FootnoteDefinition>();
  for (const node of descendants(blocks)) {
    if (node.type === "definition" && !addresses.has(node.identifier)) addresses.set(node.identifier, node.url);
    if (node.type === "footnoteDefinition" && !written.has(node.identifier)) written.set(node.identifier, node);
  }
  const marked = new Set<FootnoteDefinition>();
  function visit(node: RootContent): void {
    const footnote = node.type === "footnoteReference" && written.get(node.identifier);
    if (footnote) marked.add(footnote);
    if ("children" in node && node.type !== "footnoteDefinition") node.children.forEach(visit);
  }
  blocks.forEach(visit);
  // A footnote may mark another, which then joins the end of this walk.
  for (const footnote of marked) footnote.children.forEach(visit);
  return { addresses, footnotes: [...marked] };
}
