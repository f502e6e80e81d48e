import { holdsMod, usePageKeys } from "../../keys";
import { useOverlayOpen } from "../../ui";

/** A letter with Command or Ctrl, anywhere in the window but in a dialog, or in a terminal that has used it. */
export function useChord(letter: string, act: () => void): void {
  const covered = useOverlayOpen();
  usePageKeys((event) => {
    if (covered || event.defaultPrevented || event.altKey || !holdsMod(event) || event.key.toLowerCase() !== letter)
      return;
    event.preventDefault();
    act();
  });
}
