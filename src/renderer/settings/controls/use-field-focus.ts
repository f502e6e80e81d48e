import { useEffect } from "react";

const FOUND_MS = 2000;

/** Brings the row that a search result named into view and marks it, once the page shows its rows. */
export function useFieldFocus(field: string | undefined, ready: boolean): void {
  useEffect(() => {
    const row = field !== undefined && ready ? document.getElementById(`setting-${field}`) : null;
    if (!row) return;
    row.scrollIntoView({ block: "center" });
    row.setAttribute("data-found", "");
    const unmark = () => row.removeAttribute("data-found");
    const timer = setTimeout(unmark, FOUND_MS);
    return () => {
      clearTimeout(timer);
      unmark();
    };
  }, [field, ready]);
}
