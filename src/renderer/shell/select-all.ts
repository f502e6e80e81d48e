// Select All outside a field would paint the whole interface.
import { useEffect } from "react";

const SCOPES = "dialog, .panel-body, .transcript";

/** Keeps it to the dialog or pane that the user is in, else to the conversation. */
export function useScopedSelectAll(): void {
  useEffect(() => {
    function narrow(event: Event): void {
      // Only that command starts a selection at the body: the pointer meets what covers it.
      if (event.target !== document.body) return;
      event.preventDefault();
      const scope = document.activeElement?.closest(SCOPES) ?? document.querySelector(".transcript");
      if (scope) getSelection()?.selectAllChildren(scope);
    }
    document.addEventListener("selectstart", narrow);
    return () => document.removeEventListener("selectstart", narrow);
  }, []);
}

/** Leaves the caret of a field alone. */
export function dropSelection(): void {
  if (getSelection()?.isCollapsed === false) getSelection()?.removeAllRanges();
}
