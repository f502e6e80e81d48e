import { ChevronRight } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { classes } from "./classes";
import "./Fold.css";

/** Longer than `--fold`, so that what closes is there until it is out of sight. */
const CLOSING_MS = 200;

/** Opens downward. What it holds is drawn only while it can be seen. */
export function Fold({
  open,
  className,
  children,
}: {
  open: boolean;
  className?: string | undefined;
  children: ReactNode;
}) {
  const [drawn, setDrawn] = useState(open);
  if (open && !drawn) setDrawn(true);
  useEffect(() => {
    if (open || !drawn) return;
    const timer = setTimeout(() => setDrawn(false), CLOSING_MS);
    return () => clearTimeout(timer);
  }, [open, drawn]);
  return (
    <div className={classes("ui-fold", className)} data-open={open || undefined} inert={!open}>
      <div>{drawn && children}</div>
    </div>
  );
}

/** Points down while the button around it says `aria-expanded`. */
export function FoldArrow({ size = 15 }: { size?: number }) {
  return <ChevronRight className="ui-fold-arrow" size={size} />;
}
