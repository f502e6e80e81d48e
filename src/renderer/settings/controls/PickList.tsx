// A list of things of which one is shown beside it.
import type { ReactNode } from "react";
import { Mark } from "../../ui";
import "./PickList.css";

/**
 * Gives only the named landmark; which row is current is up to the rows passed in.
 */
export function PickList({ label, children }: { label: string; children: ReactNode }) {
  return <nav aria-label={label}>{children}</nav>;
}

interface PickRowProps {
  readonly mark?: ReactNode;
  readonly name: ReactNode;
  readonly detail: ReactNode;
  readonly end?: ReactNode;
  readonly current: boolean;
  readonly onPick: () => void;
}

/**
 * `aria-current` is left out of the other rows, not set to false. The element for the mark is
 * drawn even without a mark, so each row has the same parts before its name.
 */
export function PickRow({ mark, name, detail, end, current, onPick }: PickRowProps) {
  return (
    <button type="button" className="pick-list-row" aria-current={current || undefined} onClick={onPick}>
      <Mark>{mark}</Mark>
      <span className="gap">
        <b className="cut">{name}</b>
        <span className="help">{detail}</span>
      </span>
      {end}
    </button>
  );
}
