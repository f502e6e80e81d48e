// Runs in a prototype's page. Its artboard is as tall as the page, so what is "one screen" tall would make both grow
// without end and push the rest out of every picture: such lengths are fixed at the height an artboard starts with.
import { VIEWPORT_HEIGHT } from "../../../shared/design";

/** A text, an address or a name, which stays as it is, or the number of such a length. */
const SCREEN_LENGTH = /"[^"]*"|url\([^)]*\)|--[\w-]+|(?<![\w.])(\d*\.?\d+)[dsl]?vh\b/gi;

export function holdScreenHeight(): void {
  // On a resize too, for what scripts have added since.
  for (const type of ["DOMContentLoaded", "load", "resize"]) addEventListener(type, fixLengths);
}

function fixLengths(): void {
  for (const { style } of document.querySelectorAll<HTMLElement>('[style*="vh" i]')) fixIn(style);
  // The rules of a linked sheet are closed to a page without an origin.
  for (const sheet of document.styleSheets) if (!sheet.href) fixRules(sheet.cssRules);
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
    const fixed = value.replace(SCREEN_LENGTH, (whole, share?: string) =>
      share ? `${(Number(share) * VIEWPORT_HEIGHT) / 100}px` : whole,
    );
    if (fixed !== value) style.setProperty(name, fixed, style.getPropertyPriority(name));
  }
}
