// Runs in the pages of designs and visuals. Lengths that are shares of the screen are fixed at the size of one screen: an
// artboard or a card is as tall as its page, so what is "one screen" tall would make both grow without end and push the
// rest out of every picture; and a slide is shown in a window of any size.

import { alter, noteAdded } from "./as-written";

const UNIT = "vh|vw|vmin|vmax";
/** A text, an address or a name, which stays as it is, or the number and unit of such a length. */
const SCREEN_LENGTH = new RegExp(
  String.raw`"[^"]*"|url\([^)]*\)|--[\w-]+|(?<![\w.])(\d*\.?\d+)[dsl]?(${UNIT})\b`,
  "gi",
);

const STYLED = UNIT.split("|")
  .map((unit) => `[style*="${unit}" i]`)
  .join();

interface ScreenSize {
  readonly height: number;
  /** Without it, the screen is as wide as the page. */
  readonly width?: number;
  /** What a page that is "at least one screen tall" gets, when that should be less. */
  readonly leastHeight?: number;
}

export function holdScreen({ height, width, leastHeight = height }: ScreenSize): void {
  let sides: Readonly<Record<string, number | undefined>> = {};
  const replaced = new Set<CSSRule>();
  /** For each link in an import's place: the sheets that import one another up to there. */
  const chains = new Map<Node | null, readonly string[]>();

  function fixLengths(): void {
    const across = width ?? innerWidth;
    sides = { vh: height, vw: width };
    // A page that loads out of sight, or before its frame has a size, is told its width only later.
    if (across > 0) sides = { ...sides, vmin: Math.min(across, height), vmax: Math.max(across, height) };
    for (const element of document.querySelectorAll<HTMLElement>(STYLED))
      alter(element, "style", () => fixIn(element.style));
    for (const sheet of [...document.styleSheets]) {
      const rules = readable(sheet);
      if (rules) fixRules(rules);
      else reopen(sheet.ownerNode);
      for (const rule of rules ?? []) if (rule instanceof CSSImportRule) replaceImport(rule, sheet);
    }
  }

  /**
   * A sheet that another one imports is closed likewise, and no import can ask for it. A link in front of the importing
   * sheet can, and counts as much. It has no layers and one condition, so an import that needs more stays.
   */
  function replaceImport(rule: CSSImportRule, sheet: CSSStyleSheet): void {
    const { styleSheet, layerName } = rule;
    if (!styleSheet?.href || layerName !== null || readable(styleSheet) || replaced.has(rule)) return;
    // Where they do so in a circle, the engine ends that within one sheet, but not from link to link.
    const chain = chains.get(sheet.ownerNode) ?? [];
    if (chain.includes(styleSheet.href)) return;
    const [condition = "", another] = [sheet, rule].map(({ media }) => media.mediaText).filter(Boolean);
    if (another) return;
    replaced.add(rule);
    const link = document.createElement("link");
    noteAdded(link);
    chains.set(link, [...chain, styleSheet.href]);
    Object.assign(link, { rel: "stylesheet", crossOrigin: "anonymous", media: condition, href: styleSheet.href });
    link.addEventListener("load", () => {
      sheet.deleteRule([...sheet.cssRules].indexOf(rule));
      fixLengths();
    });
    const owner = sheet.ownerNode;
    // In the body it is one child more, and `:nth-child` means other elements. The head's end is the same place.
    if (owner === document.querySelector("body link, body style")) document.head.append(link);
    else if (owner instanceof Element) owner.before(link);
  }

  /** The rules of a linked sheet are closed to a page without an origin, unless it is asked for like this. */
  function reopen(link: Element | ProcessingInstruction | null): void {
    if (!(link instanceof HTMLLinkElement) || link.crossOrigin !== null) return;
    link.addEventListener("load", fixLengths);
    alter(link, "crossorigin", () => {
      link.crossOrigin = "anonymous";
    });
    // Only another address has it fetched again.
    alter(link, "href", () => {
      link.href += "#open";
    });
  }

  function fixRules(rules: CSSRuleList): void {
    for (const rule of rules) {
      if ("style" in rule && rule.style instanceof CSSStyleDeclaration) fixIn(rule.style);
      if ("cssRules" in rule && rule.cssRules instanceof CSSRuleList) fixRules(rule.cssRules);
    }
  }

  function fixIn(style: CSSStyleDeclaration): void {
    for (const name of [...style]) {
      const value = style.getPropertyValue(name);
      const fixed = value.replace(SCREEN_LENGTH, (whole, share?: string, unit = "") => {
        const side = name.startsWith("min-") && /vh/i.test(unit) ? leastHeight : sides[unit.toLowerCase()];
        return share && side !== undefined ? `${(Number(share) * side) / 100}px` : whole;
      });
      if (fixed !== value) style.setProperty(name, fixed, style.getPropertyPriority(name));
    }
  }

  // On a resize too, for what scripts have added since.
  for (const type of ["DOMContentLoaded", "load", "resize"]) addEventListener(type, fixLengths);
}

function readable(sheet: CSSStyleSheet): CSSRuleList | null {
  try {
    return sheet.cssRules;
  } catch {
    return null;
  }
}
