import { Check } from "lucide-react";
import { type ComponentProps, type ReactNode, type RefObject, useRef } from "react";
import { usePageKeys } from "../keys";
import { classes } from "./classes";
import { focusNamed, stepByArrows } from "./focus";
import { Popover } from "./Popover";
import type { PopoverAnchor } from "./placement";
import "./Menu.css";

interface ItemLook {
  readonly icon?: ReactNode;
  /** A count, a time, a short id; a selected item shows its tick instead. */
  readonly detail?: ReactNode;
  /** A second line under the words. */
  readonly description?: ReactNode;
  /** A key chord. */
  readonly hint?: string | undefined;
  /** Makes it a check box item. */
  readonly checked?: boolean | undefined;
  /** Makes it one choice of a set. */
  readonly selected?: boolean | undefined;
  readonly danger?: boolean | undefined;
  readonly disabled?: boolean | undefined;
}

export interface MenuItemEntry extends ItemLook {
  readonly kind: "item";
  readonly label: string;
  readonly onSelect: () => void;
}

export type MenuEntry = MenuItemEntry | { readonly kind: "separator" };

interface MenuProps {
  readonly anchor: PopoverAnchor;
  readonly label: string;
  readonly entries: readonly MenuEntry[];
  readonly onClose: () => void;
}

const EDGES: Readonly<Record<string, number>> = { Home: 0, PageUp: 0, End: -1, PageDown: -1 };
/** Letters that follow each other sooner are one word. */
const NEXT_LETTER_MS = 700;

/**
 * Arrows, Home, End and the first letters of a name move through the buttons of a floating list.
 * Heard on the whole page: also while none has the focus.
 */
export function useMenuKeys(list: RefObject<HTMLElement | null>): void {
  const typed = useRef({ letters: "", at: 0 });
  usePageKeys((event) => {
    if (!list.current || event.ctrlKey || event.metaKey || event.altKey) return;
    stepByArrows(event, "button:enabled", list.current);
    const items = [...list.current.querySelectorAll<HTMLElement>("button:enabled")];
    const { letters, at } = typed.current;
    const goesOn = letters !== "" && event.timeStamp - at < NEXT_LETTER_MS;
    const isLetter = [...event.key].length === 1 && (event.key !== " " || goesOn);
    typed.current = { letters: isLetter ? (goesOn ? letters : "") + event.key : "", at: event.timeStamp };
    if (isLetter) focusNamed(items, typed.current.letters);
    else if (event.key in EDGES) items.at(EDGES[event.key] ?? 0)?.focus();
    else return;
    event.preventDefault();
  });
}

export function Menu({ anchor, label, entries, onClose }: MenuProps) {
  const list = useRef<HTMLDivElement>(null);
  useMenuKeys(list);
  const rows = entries.map((entry, place) => ({ entry, place }));
  return (
    <Popover anchor={anchor} label={label} minWidth={220} onClose={onClose}>
      <div ref={list} role="menu" aria-label={label}>
        {rows.map(({ entry, place }) =>
          entry.kind === "separator" ? <hr key={place} /> : <Entry key={place} entry={entry} onClose={onClose} />,
        )}
      </div>
    </Popover>
  );
}

function Entry({ entry, onClose }: { entry: MenuItemEntry; onClose: () => void }) {
  const { kind: _kind, label, onSelect, ...look } = entry;
  function choose(): void {
    onClose();
    onSelect();
  }
  return (
    <Item role={roleOf(look)} aria-checked={look.checked ?? look.selected} data-autofocus onClick={choose} {...look}>
      {label}
    </Item>
  );
}

function roleOf({ checked, selected }: ItemLook): string {
  if (checked !== undefined) return "menuitemcheckbox";
  return selected === undefined ? "menuitem" : "menuitemradio";
}

interface ItemProps extends ItemLook, Omit<ComponentProps<"button">, "disabled"> {
  /** Badges or figures after the words. */
  readonly end?: ReactNode;
}

/** A row of a menu, for lists that `Menu` cannot draw. It is grey while `selected` or `aria-selected`. */
export function Item({
  icon,
  detail,
  hint,
  checked,
  selected,
  danger,
  description,
  end,
  className,
  children,
  ...rest
}: ItemProps) {
  return (
    <button
      type="button"
      className={classes("ui-item", className)}
      data-selected={selected || undefined}
      data-danger={danger || undefined}
      {...rest}
    >
      {checked !== undefined && <span className="ui-item-icon">{checked && <Check size={15} />}</span>}
      {icon && (
        <span className="ui-item-icon" aria-hidden>
          {icon}
        </span>
      )}
      <span className="gap cut">
        {children}
        {description && <small>{description}</small>}
      </span>
      {end}
      {selected ? (
        <Check className="ui-item-tick" size={15} />
      ) : (
        detail && <span className="ui-item-detail cut">{detail}</span>
      )}
      {hint && <kbd>{hint}</kbd>}
    </button>
  );
}

/** The small head over some items. */
export function ItemGroupTitle({ children }: { children: ReactNode }) {
  return <div className="ui-item-group">{children}</div>;
}
