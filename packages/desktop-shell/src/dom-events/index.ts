// Reading the events of a page, for the shell's worlds in windows and in tabs alike.
export { afterThePage } from "./after-the-page";
export { chordOf, isBrowsers, isComposing, isSystems, modifiersOf, strokeOf } from "./strokes";

export function linkOf(event: Event): Element | undefined {
  return event.composedPath().find((stop): stop is Element => stop instanceof Element && stop.matches(":any-link"));
}
