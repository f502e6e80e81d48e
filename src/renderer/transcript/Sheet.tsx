// The form of the transcript's cards. No box: a mark on the line, a head, rows between hairlines.
import type { ComponentProps, ReactNode } from "react";
import { classes, Mark } from "../ui";
import "./Sheet.css";

interface SheetProps {
  readonly label: string;
  readonly mark: ReactNode;
  readonly title: ReactNode;
  /** The line under the title. */
  readonly detail?: ReactNode;
  /** Badges and buttons. */
  readonly end: ReactNode;
  readonly children?: ReactNode;
}

export function Sheet({ label, mark, title, detail, end, children }: SheetProps) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: no landmark, since every turn has a card of the same name
    <section className="sheet" role="group" aria-label={label}>
      <header>
        <Mark className="dim">{mark}</Mark>
        <div className="sheet-title">
          <h2 className="cut">{title}</h2>
          {detail && <p className="small dim cut">{detail}</p>}
        </div>
        <div className="sheet-end">{end}</div>
      </header>
      {children}
    </section>
  );
}

export function SheetRow({ className, ...rest }: ComponentProps<"div">) {
  return <div className={classes("sheet-row", className)} {...rest} />;
}

/** Added and removed lines, in two columns at a row's right edge. Those of a picture or a huge file are not counted. */
export function LineCounts({ added, removed }: { added: number; removed: number }) {
  if (added === 0 && removed === 0) return null;
  return (
    <span className="sheet-counts num">
      <span className={added > 0 ? "ok" : "faint"}>+{added}</span>{" "}
      <span className={removed > 0 ? "err" : "faint"}>−{removed}</span>
    </span>
  );
}
