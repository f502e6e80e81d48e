import { type KeyboardEvent, useEffect, useId, useState } from "react";
import { stepIndex } from "./focus";

/**
 * A list under a field: the keys never leave the field. Spread `field` on the input, `list` on the list and
 * `option(index)` on each row. The row at `first` is active again whenever `query` (what the list answers to) changes.
 */
export function useActiveOption<Option>(
  options: readonly Option[],
  query: unknown,
  onChoose: (option: Option) => void,
  ends: "wrap" | "stop" = "wrap",
  first = 0,
) {
  const id = useId();
  const [moved, setMoved] = useState({ query, index: first });
  if (moved.query !== query) setMoved({ query, index: first });
  const index = Math.min(moved.index, options.length - 1);
  const activeId = index < 0 ? undefined : `${id}-${index}`;
  const setIndex = (next: number) => setMoved({ query, index: next });

  useEffect(() => {
    if (activeId) document.getElementById(activeId)?.scrollIntoView({ block: "nearest" });
  }, [activeId]);

  function choose(at: number): void {
    const option = options[at];
    if (option !== undefined) onChoose(option);
  }

  function move(step: 1 | -1): void {
    if (ends === "wrap" || index + step in options) setIndex(stepIndex(index, step, options.length));
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (event.nativeEvent.isComposing || index < 0) return;
    if (event.key === "Enter") choose(index);
    else if (event.key === "ArrowDown") move(1);
    else if (event.key === "ArrowUp") move(-1);
    else return;
    event.preventDefault();
  }

  return {
    index,
    field: {
      role: "combobox",
      "aria-expanded": true,
      "aria-controls": id,
      "aria-activedescendant": activeId,
      onKeyDown,
    },
    list: { id, role: "listbox" },
    option: (at: number) => ({
      id: `${id}-${at}`,
      role: "option",
      tabIndex: -1,
      "aria-selected": at === index,
      // Not on entering: a list that scrolls under a resting pointer must not take the row from the keys.
      onPointerMove: () => at !== index && setIndex(at),
      onClick: () => choose(at),
    }),
  };
}
