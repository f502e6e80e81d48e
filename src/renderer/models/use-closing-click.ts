import { useEffect, useEffectEvent } from "react";
import type { PopoverAnchor } from "../ui";

/** A second click on the opening button closes a popover; left alone, its press would close it and its click reopen it. */
export function useClosingClick(anchor: PopoverAnchor | null, onClose: () => void): void {
  const close = useEffectEvent(onClose);
  useEffect(() => {
    if (!anchor || anchor.kind === "point") return;
    const { left, right, top, bottom } = anchor.rect;
    function intercept(event: MouseEvent): void {
      const { clientX: x, clientY: y, target } = event;
      if (x < left || x > right || y < top || y > bottom) return;
      if (target instanceof Element && target.closest("[role=dialog], .ui-modal")) return;
      event.stopPropagation();
      if (event.type === "click") close();
    }
    const listening = new AbortController();
    const early = { capture: true, signal: listening.signal };
    window.addEventListener("pointerdown", intercept, early);
    window.addEventListener("click", intercept, early);
    return () => listening.abort();
  }, [anchor]);
}
