import { type RefObject, useMemo } from "react";

const END_DISTANCE = 8;

/** Follows a small box that grows: `keepEnd` scrolls to its end unless the reader has scrolled away from there. */
export function useAtEnd(box: RefObject<HTMLElement | null>) {
  return useMemo(() => {
    let atEnd = true;
    let lastTop = 0;
    return {
      keepEnd(): void {
        if (!atEnd || !box.current) return;
        box.current.scrollTop = box.current.scrollHeight;
        lastTop = box.current.scrollTop;
      },
      letGo(): void {
        atEnd = false;
      },
      onScroll(): void {
        // The event of our own scroll may come when the box has grown again.
        if (!box.current || box.current.scrollTop === lastTop) return;
        lastTop = box.current.scrollTop;
        atEnd = box.current.scrollHeight - lastTop - box.current.clientHeight < END_DISTANCE;
      },
    };
  }, [box]);
}
