// Where the keyboard goes when what it is on leaves the list of projects and sessions.

const ENTRIES = ".sidebar-project-main, .sidebar-session";

/** The `ref` of an entry: the next one takes its focus, else the one before, unless the view that shows now has. */
export function leaveFocus(entry: HTMLElement | null): () => void {
  return () => {
    if (!entry?.contains(document.activeElement)) return;
    const entries = [...document.querySelectorAll<HTMLElement>(ENTRIES)];
    const at = entries.findIndex((one) => entry.contains(one));
    const heirs = [...entries.slice(at + 1), ...entries.slice(0, at).reverse()];
    queueMicrotask(() => {
      // Others may go in the same moment, as a project's sessions do.
      if (document.activeElement === document.body) heirs.find((heir) => heir.isConnected)?.focus();
    });
  };
}
