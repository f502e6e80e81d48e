/*
 * Shows a tip for one element at a time, found by listeners on the whole document instead of
 * handlers on each control. Pointer and Tab events pass through a filter that finds the element
 * owning a tip, and after a delay that element becomes state; the component then measures it and
 * places the box beneath. The state wraps the element in a new object each time, so setting the
 * same element again still renders, and that is how a changed text reaches the screen.
 */
import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { moveTo } from "./placement";
import { Floating } from "./top-layer";
import "./Tooltips.css";

const DELAY_MS = 500;

/** The page's one tooltip: it shows the `data-tip` (and `data-tip-keys`) of what the pointer rests on or Tab reaches. */
export function Tooltips() {
  const target = useTipTarget();
  return target && <Tip target={target} />;
}

function Tip({ target }: { target: HTMLElement }) {
  const ref = useRef<HTMLDivElement>(null);
  const { tip = target.textContent, tipKeys } = target.dataset;
  // Without a dependency list this runs after each render, so a text that changes width is centred
  // again before it is painted.
  useLayoutEffect(() => {
    const box = ref.current;
    if (!box) return;
    const { left, right, top, bottom } = target.getBoundingClientRect();
    moveTo(box, { kind: "below", rect: { left: (left + right - box.offsetWidth) / 2, right, top, bottom } });
  });
  // It would cover the menu that its owner has opened.
  if (!tip || target.matches('[aria-haspopup][aria-expanded="true"]')) return null;
  return (
    <Floating>
      <div ref={ref} className="ui-tip" role="tooltip">
        {tip}
        {tipKeys && <kbd>{tipKeys}</kbd>}
      </div>
    </Floating>
  );
}

/** A text that is cut short is its own tip. */
function tipHolder(element: Element): HTMLElement | null {
  const cut = element.closest<HTMLElement>(".cut");
  // An explicit tip on the element or an ancestor wins; cut text counts only while it really
  // overflows.
  return element.closest<HTMLElement>("[data-tip]") ?? (cut && cut.scrollWidth > cut.clientWidth ? cut : null);
}

function useTipTarget(): HTMLElement | null {
  const [shown, setShown] = useState<{ readonly target: HTMLElement } | null>(null);

  useEffect(() => {
    const listening = new AbortController();
    const early = { capture: true, passive: true, signal: listening.signal };
    let aimed: HTMLElement | null = null;
    let timer: number | undefined;

    function hide(): void {
      clearTimeout(timer);
      setShown(null);
    }

    function aim(element: EventTarget | null): void {
      const target = element instanceof Element ? tipHolder(element) : null;
      // Moving between children of one owner neither restarts the delay nor hides the tip. After a
      // key or press has hidden it, it stays away until the aim changes.
      if (target === aimed) return;
      aimed = target;
      hide();
      if (target) timer = window.setTimeout(() => target.isConnected && setShown({ target }), DELAY_MS);
    }

    document.addEventListener("pointerover", (event) => aim(event.target), early);
    document.addEventListener("pointerout", (event) => aim(event.relatedTarget), early);
    // On keyup the focus has already moved, so the event's target is the element that Tab reached;
    // the keydown before it hid the old tip.
    document.addEventListener("keyup", (event) => event.key === "Tab" && aim(event.target), early);
    for (const type of ["pointerdown", "keydown", "wheel", "blur"]) window.addEventListener(type, hide, early);
    return () => {
      listening.abort();
      clearTimeout(timer);
    };
  }, []);

  // The text may change while it shows ("Copy", "Copied"), and its owner may go away under a resting pointer.
  const target = shown?.target ?? null;
  useEffect(() => {
    if (!target) return;
    const texts = new MutationObserver(() => setShown({ target }));
    // Removal from the page takes the element's size to zero, which the observer reports.
    const presence = new ResizeObserver(() => target.isConnected || setShown(null));
    texts.observe(target, { attributeFilter: ["data-tip", "aria-expanded"] });
    presence.observe(target);
    return () => {
      texts.disconnect();
      presence.disconnect();
    };
  }, [target]);

  return target;
}
