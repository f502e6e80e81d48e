// The list of a `<select>` and the suggestions of a `<datalist>`, which the engine would open where nobody sees them.
import { afterThePage } from "../../dom-events";
import { CHOOSE, type ListEntry } from "../messages";
import { spotOf, tell } from "./main-process";

/**
 * Rows beyond this are neither shown nor choosable.
 */
const MOST_ENTRIES = 5000;
/** About as wide as the arrow of a field with suggestions, which shows under the pointer. */
const ARROW_WIDTH = 20;
const WITH_SUGGESTIONS = ["text", "search", "url", "tel", "email", "number"];

/**
 * Gives only a list that would drop down: one with several visible rows or multiple choice is
 * already open in the page.
 */
function dropDownOf(event: Event): HTMLSelectElement | undefined {
  const list = event.composedPath().find((stop) => stop instanceof HTMLSelectElement);
  if (!event.isTrusted || !list || list.multiple || list.size > 1 || list.matches(":disabled")) return undefined;
  return getComputedStyle(list).appearance === "base-select" ? undefined : list; // that one is drawn in the page
}

/**
 * An option in a disabled group matches ":disabled" too, so it is not offered as enabled.
 */
function toEntry(row: HTMLOptionElement | HTMLOptGroupElement): ListEntry {
  if (row instanceof HTMLOptGroupElement) return { kind: "group", label: row.label };
  return { kind: "option", label: row.label, enabled: !row.matches(":disabled"), chosen: row.selected };
}

/**
 * Plain arrow keys are left to the engine and open nothing; with Alt only the arrows count, so
 * Alt+F4 does not open a list.
 */
function opensList({ key, altKey, ctrlKey, metaKey }: KeyboardEvent): boolean {
  if (ctrlKey || metaKey) return false;
  return altKey ? key === "ArrowDown" || key === "ArrowUp" : key === " " || key === "Enter" || key === "F4";
}

function fieldWithSuggestions(event: Event): HTMLInputElement | undefined {
  const [field] = event.composedPath();
  const hasThem = field instanceof HTMLInputElement && field.list && WITH_SUGGESTIONS.includes(field.type);
  return event.isTrusted && hasThem && field.matches(":read-write") ? field : undefined;
}

/**
 * In a left-to-right field ending at 300, a click at 285 is 15 from the end and counts.
 * Right-to-left fields are measured from their left edge.
 */
function isOnArrow({ button, clientX }: MouseEvent, field: HTMLInputElement): boolean {
  const { left, right } = field.getBoundingClientRect();
  const fromEnd = getComputedStyle(field).direction === "rtl" ? clientX - left : right - clientX;
  return button === 0 && fromEnd <= ARROW_WIDTH;
}

/**
 * A value set by script fires no events, so the site would not notice the choice without these.
 */
function tellChange(field: HTMLElement): void {
  field.dispatchEvent(new Event("input", { bubbles: true, composed: true }));
  field.dispatchEvent(new Event("change", { bubbles: true }));
}

function show(field: HTMLElement, entries: readonly ListEntry[]): void {
  const { left, bottom, width } = field.getBoundingClientRect();
  tell({ kind: "list", at: spotOf(left, bottom), width, entries });
}

/** Gives the function that shows a list which the site has opened. */
export function serveLists(): (list: HTMLSelectElement) => void {
  // Shared by both kinds of list: each one shown replaces it, so an index applies to the latest
  // list only.
  let choose = (_index: number) => {};
  function open(event: Event): void {
    const list = dropDownOf(event);
    if (!list) return;
    event.preventDefault();
    // Cancelling the mousedown also cancels the focus it would have given.
    list.focus();
    offer(list);
  }
  function offer(list: HTMLSelectElement): void {
    // Groups and options stay together in document order, so that an index sent back finds the
    // same row here.
    const rows = [...list.querySelectorAll<HTMLOptionElement | HTMLOptGroupElement>("option, optgroup")]
      .filter((row) => getComputedStyle(row).display !== "none")
      .slice(0, MOST_ENTRIES);
    choose = (index) => {
      const row = rows[index];
      // A group, an index out of range or the option already selected changes nothing and fires no
      // events.
      if (!(row instanceof HTMLOptionElement) || row.selected) return;
      row.selected = true;
      tellChange(list);
    };
    show(list, rows.map(toEntry));
  }
  function suggest(event: Event, field: HTMLInputElement): void {
    const typed = field.value.toLowerCase();
    // Looks in value and label alike; the line break keeps typed text from matching across the
    // two.
    const rows = [...(field.list?.options ?? [])]
      .filter((row) => !row.disabled && `${row.value}\n${row.label}`.toLowerCase().includes(typed))
      .slice(0, MOST_ENTRIES);
    // Leaves before the event is cancelled, so without a match the key or click keeps its usual
    // effect.
    if (rows.length === 0) return;
    event.preventDefault();
    field.focus();
    choose = (index) => {
      field.value = rows[index]?.value ?? field.value;
      tellChange(field);
    };
    // Value "de" with label "German" reads "de (German)"; a missing or equal label leaves just the
    // value.
    const labelOf = ({ value, label }: HTMLOptionElement) =>
      label === value || !label ? value : `${value} (${label})`;
    show(
      field,
      rows.map((row) => ({ kind: "option", label: labelOf(row), enabled: true, chosen: false })),
    );
  }
  afterThePage("mousedown", (event) => {
    const field = fieldWithSuggestions(event);
    if (field && isOnArrow(event, field)) suggest(event, field);
    else if (event.button === 0) open(event);
  });
  afterThePage("keydown", (event) => {
    const field = fieldWithSuggestions(event);
    if (field && event.key === "ArrowDown") suggest(event, field);
    else if (opensList(event)) open(event);
  });
  // The wrapper looks up choose at each call; exposing the function itself would fix it to the
  // empty one from the start.
  Object.assign(globalThis, { [CHOOSE]: (index: number) => choose(index) });
  return offer;
}
