// The list of a `<select>`, which the engine would open where nobody sees it.
import { afterThePage } from "../../dom-events";
import { CHOOSE, type ListEntry } from "../messages";
import { spotOf, tell } from "./main-process";

const MOST_ENTRIES = 5000;

function dropDownOf(event: Event): HTMLSelectElement | undefined {
  const list = event.composedPath().find((stop) => stop instanceof HTMLSelectElement);
  if (!event.isTrusted || !list || list.multiple || list.size > 1 || list.matches(":disabled")) return undefined;
  return getComputedStyle(list).appearance === "base-select" ? undefined : list; // that one is drawn in the page
}

function toEntry(row: HTMLOptionElement | HTMLOptGroupElement): ListEntry {
  if (row instanceof HTMLOptGroupElement) return { kind: "group", label: row.label };
  return { kind: "option", label: row.label, enabled: !row.matches(":disabled"), chosen: row.selected };
}

function opensList({ key, altKey, ctrlKey, metaKey }: KeyboardEvent): boolean {
  if (ctrlKey || metaKey) return false;
  return altKey ? key === "ArrowDown" || key === "ArrowUp" : key === " " || key === "Enter" || key === "F4";
}

export function serveLists(): void {
  let choose = (_index: number) => {};
  function open(event: Event): void {
    const list = dropDownOf(event);
    if (!list) return;
    event.preventDefault();
    list.focus();
    const rows = [...list.querySelectorAll<HTMLOptionElement | HTMLOptGroupElement>("option, optgroup")]
      .filter((row) => getComputedStyle(row).display !== "none")
      .slice(0, MOST_ENTRIES);
    choose = (index) => {
      const row = rows[index];
      if (!(row instanceof HTMLOptionElement) || row.selected) return;
      row.selected = true;
      list.dispatchEvent(new Event("input", { bubbles: true, composed: true }));
      list.dispatchEvent(new Event("change", { bubbles: true }));
    };
    const { left, bottom, width } = list.getBoundingClientRect();
    tell({ kind: "list", at: spotOf(left, bottom), width, entries: rows.map(toEntry) });
  }
  afterThePage("mousedown", (event) => event.button === 0 && open(event));
  afterThePage("keydown", (event) => opensList(event) && open(event));
  Object.assign(globalThis, { [CHOOSE]: (index: number) => choose(index) });
}
