import {
  type ComponentProps,
  type MouseEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { classes } from "./classes";
import { markedForFocus, useBorrowedFocus } from "./focus";
import { useOverlay } from "./overlays";
import { moveTo, type PopoverAnchor } from "./placement";
import { Floating } from "./top-layer";
import "./Popover.css";

export interface PopoverProps {
  readonly anchor: PopoverAnchor;
  readonly label: string;
  readonly minWidth?: number | undefined;
  readonly className?: string | undefined;
  readonly onClose: () => void;
  /** An element with `data-autofocus` takes the focus; without one the focus stays where it is. */
  readonly children: ReactNode;
}

/** A floating box that stays inside the window. It never closes itself: it asks with `onClose`. */
export function Popover({ anchor, label, minWidth, className, onClose, children }: PopoverProps) {
  const ref = useRef<HTMLDivElement>(null);
  useOverlay();
  useLayoutEffect(() => {
    const box = ref.current;
    if (!box) return;
    moveTo(box, anchor);
    const observer = new ResizeObserver(() => moveTo(box, anchor));
    observer.observe(box);
    return () => observer.disconnect();
  }, [anchor]);
  useBorrowedFocus(ref, markedForFocus);
  useDismissal(ref, onClose);
  return (
    <Floating>
      <div ref={ref} className={classes("ui-popover", className)} role="dialog" aria-label={label} style={{ minWidth }}>
        {children}
      </div>
    </Floating>
  );
}

function useDismissal(ref: RefObject<HTMLElement | null>, onClose: () => void): void {
  const close = useEffectEvent(onClose);
  // Not a moment later: Escape may be the first key that is pressed.
  useLayoutEffect(() => {
    const listening = new AbortController();
    const early = { capture: true, signal: listening.signal };
    function onPress({ target }: Event): void {
      if (target instanceof Node && !ref.current?.contains(target)) close();
    }
    function onKey(event: KeyboardEvent): void {
      if (event.key !== "Escape" || event.isComposing) return;
      // One Escape does one thing: it must not also close the dialog below, or stop a run.
      event.preventDefault();
      event.stopPropagation();
      close();
    }
    document.addEventListener("pointerdown", onPress, early);
    document.addEventListener("keydown", onKey, early);
    // In a window of another size it would stand beside what it belongs to.
    for (const event of ["blur", "resize"]) window.addEventListener(event, () => close(), { signal: listening.signal });
    return () => listening.abort();
  }, [ref]);
}

/**
 * The state of a popover that a button opens: `onClick={menu.open}`, and the popover while there is a `menu.anchor`.
 * A second click on the button closes it.
 */
export function useAnchor(side: "below" | "above" = "below", align?: "end") {
  const [shown, setShown] = useState<{ readonly button: Element; readonly anchor: PopoverAnchor } | null>(null);
  useEffect(() => {
    if (!shown) return;
    // Kept from the popover, which would close on the press and open again on the click.
    const keep = (event: Event) => event.composedPath().includes(shown.button) && event.stopPropagation();
    window.addEventListener("pointerdown", keep, true);
    return () => window.removeEventListener("pointerdown", keep, true);
  }, [shown]);
  const openAt = (button: Element) =>
    setShown({ button, anchor: { kind: side, rect: button.getBoundingClientRect(), align } });
  return {
    anchor: shown?.anchor ?? null,
    open: ({ currentTarget }: MouseEvent) => (shown?.button === currentTarget ? setShown(null) : openAt(currentTarget)),
    openAt,
    close: () => setShown(null),
  };
}

/** The field at the top of a popover that narrows its list; it takes the focus. */
export function PopoverSearch({ onValue, ...rest }: ComponentProps<"input"> & { onValue: (value: string) => void }) {
  return (
    <input
      className="ui-popover-search"
      aria-label={rest.placeholder}
      spellCheck={false}
      autoComplete="off"
      data-autofocus
      onChange={(event) => onValue(event.target.value)}
      {...rest}
    />
  );
}
