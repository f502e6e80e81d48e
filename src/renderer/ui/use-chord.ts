import { isChord, usePageKeys } from "../keys";
import { useOverlayOpen } from "./overlays";

/** A chord as `modChord` takes it, anywhere in the window but over a dialog, or in a terminal or editor that has used it. */
export function useChord(keys: string, act: () => void): void {
  const covered = useOverlayOpen();
  usePageKeys((event) => {
    if (covered || event.defaultPrevented || !isChord(event, keys)) return;
    event.preventDefault();
    act();
  });
}
