import { type ReactNode, useState } from "react";
import { Fold, FoldArrow, Mark } from "../../ui";
import "./Disclosure.css";

/** An entry that opens under its heading. Its arrow stands on the axis, left of the page's words. */
export function Disclosure({
  title,
  startsOpen,
  children,
}: {
  title: string;
  startsOpen: boolean;
  children: ReactNode;
}) {
  const [open, setOpen] = useState(startsOpen);
  return (
    <div className="disclosure">
      <button type="button" aria-expanded={open} onClick={() => setOpen(!open)}>
        <Mark>
          <FoldArrow />
        </Mark>
        {title}
      </button>
      <Fold open={open}>{children}</Fold>
    </div>
  );
}
