// From the app's menu items to what a window draws, and back.

import { type CommandKey, matches, printed } from "../accelerators";
import type { MenuItem, MenuRole } from "../types";
import type { Chord, MenuEntry, MenuPath } from "../world-messages";

/**
 * A role has an entry here just when it can be drawn. `accelerators` lists every chord that
 * triggers it, the first being the one that a menu prints.
 */
interface RoleFacts {
  readonly label: string;
  readonly accelerators?: readonly string[];
  /** The engine's own there. */
  readonly onMac?: string;
  /** The engine handles the keys itself. */
  readonly shownOnly?: true;
}

/** The roles that are missing here take a native program, and their items are not drawn. */
const ROLES: Partial<Record<MenuRole, RoleFacts>> = {
  quit: { label: "Quit", accelerators: ["CmdOrCtrl+Q"] },
  "close-window": { label: "Close Window", accelerators: ["CmdOrCtrl+W"] },
  undo: { label: "Undo", accelerators: ["CmdOrCtrl+Z"], shownOnly: true },
  redo: { label: "Redo", accelerators: ["CmdOrCtrl+Shift+Z"], shownOnly: true },
  cut: { label: "Cut", accelerators: ["CmdOrCtrl+X"], shownOnly: true },
  copy: { label: "Copy", accelerators: ["CmdOrCtrl+C"], shownOnly: true },
  paste: { label: "Paste", accelerators: ["CmdOrCtrl+V"], shownOnly: true },
  "select-all": { label: "Select All", accelerators: ["CmdOrCtrl+A"], shownOnly: true },
  reload: { label: "Reload", accelerators: ["CmdOrCtrl+R"] },
  "developer-tools": { label: "Developer Tools", accelerators: ["CmdOrCtrl+Shift+I", "F12"] },
  "actual-size": { label: "Actual Size", accelerators: ["CmdOrCtrl+0"] },
  "zoom-in": { label: "Zoom In", accelerators: ["CmdOrCtrl+Plus"] },
  "zoom-out": { label: "Zoom Out", accelerators: ["CmdOrCtrl+-"] },
  "full-screen": { label: "Toggle Full Screen", accelerators: ["F11"], onMac: "Ctrl+Cmd+F" },
};

/**
 * Gives undefined both for an item without a role and for a role missing from `ROLES`, so
 * `usableItems` tests `item.role` as well to tell the two apart.
 */
const factsOf = ({ role }: MenuItem) => role && ROLES[role];
function acceleratorsOf(item: MenuItem, commandKey: CommandKey): readonly string[] {
  const { accelerators = [], onMac } = factsOf(item) ?? {};
  // The item's own accelerator replaces the role's whole list: a "developer-tools" item that
  // brings its own no longer answers to F12.
  if (item.accelerator) return [item.accelerator];
  return commandKey === "meta" && onMac ? [onMac] : accelerators;
}

/**
 * The items of a menu that can be shown. Without the roles that cannot be played, and without the separators that this
 * leaves with nothing to separate.
 */
export function usableItems(items: readonly MenuItem[]): MenuItem[] {
  const kept: MenuItem[] = [];
  for (const item of items) {
    if (item.role && !factsOf(item)) continue;
    // The last kept item decides, not the last one seen. In A, separator, "hide", separator,
    // "quit", the "hide" item is already gone, so the second separator meets the first and is
    // dropped.
    if (item.separator && (kept.length === 0 || kept.at(-1)?.separator)) continue;
    // An item with a submenu is copied, so the caller's menu stays unchanged.
    kept.push(item.submenu ? { ...item, submenu: usableItems(item.submenu) } : item);
  }
  // One cut is enough, because two separators in a row never get into `kept`.
  return kept.at(-1)?.separator ? kept.slice(0, -1) : kept;
}

/**
 * Expects items that have been through `usableItems`. It keeps their number and order, since a
 * choice comes back as a path of indices that `itemAt` follows through the same list.
 */
export function toEntries(items: readonly MenuItem[], commandKey: CommandKey): MenuEntry[] {
  return items.map((item) => {
    if (item.separator) return { kind: "separator" };
    const [accelerator] = acceleratorsOf(item, commandKey);
    return {
      kind: "item",
      label: item.label ?? factsOf(item)?.label ?? "",
      keys: accelerator ? printed(accelerator, commandKey) : "",
      enabled: item.enabled ?? true,
      submenu: item.submenu ? toEntries(item.submenu, commandKey) : null,
    };
  });
}

export function itemAt(items: readonly MenuItem[], path: MenuPath): MenuItem | undefined {
  // The made-up root lets the first index work like the rest: [0, 2] is the third item of the
  // first menu. An index out of range gives undefined, which the remaining steps pass on.
  return path.reduce<MenuItem | undefined>((item, index) => item?.submenu?.[index], { submenu: items });
}

export function itemFor(items: readonly MenuItem[], chord: Chord, commandKey: CommandKey): MenuItem | undefined {
  for (const item of items) {
    // Skipping a disabled item also skips its submenu, so no key reaches what lies below it.
    if (item.enabled === false || item.shownOnly || factsOf(item)?.shownOnly) continue;
    if (acceleratorsOf(item, commandKey).some((accelerator) => matches(accelerator, chord, commandKey))) return item;
    const below = item.submenu && itemFor(item.submenu, chord, commandKey);
    if (below) return below;
  }
  return undefined;
}
