// Lists, and the column that pages stand in.
import type { ComponentProps, ReactNode } from "react";
import { classes } from "./classes";
import { Mark } from "./Marks";
import "./Rows.css";

interface RowProps extends ComponentProps<"button"> {
  readonly mark?: ReactNode;
  /** What stands at the right edge. */
  readonly end?: ReactNode;
  readonly current?: boolean | undefined;
}

/** A row of a side column: a mark on the axis, a name, a figure. */
export function Row({ mark, end, current, className, children, ...rest }: RowProps) {
  return (
    <button
      type="button"
      className={classes("ui-row", className)}
      aria-current={current ? "page" : undefined}
      {...rest}
    >
      {mark && <Mark>{mark}</Mark>}
      <span className="gap cut">{children}</span>
      {end}
    </button>
  );
}

/** The small head over some rows, with its buttons at the far end. */
export function SectionTitle({
  actions,
  className,
  children,
}: {
  actions?: ReactNode;
  className?: string | undefined;
  children: ReactNode;
}) {
  return (
    <div className={classes("ui-section-title", className)}>
      <h2 className="gap cut">{children}</h2>
      {actions}
    </div>
  );
}

/** Its children are rows between hairlines, as dialogs have them; one that is `aria-selected`, `aria-pressed` or holds a checked radio is marked. */
export function Lines({ className, ...rest }: ComponentProps<"div">) {
  return <div className={classes("ui-lines", className)} {...rest} />;
}

/** The centred column in which every page's words begin at the same place. */
export function Column({ className, ...rest }: ComponentProps<"div">) {
  return <div className={classes("ui-column", className)} {...rest} />;
}

interface PageProps {
  readonly title: string;
  /** Before the title. */
  readonly mark?: ReactNode;
  /** A small line under the title. An empty one keeps its room. */
  readonly subtitle?: string;
  readonly lead?: ReactNode;
  readonly actions?: ReactNode;
  readonly children?: ReactNode;
}

/** A scrolling page of the main card. */
export function Page({ title, mark, subtitle, lead, actions, children }: PageProps) {
  return (
    <div className="ui-page scrolls">
      <Column>
        <header className="ui-page-head">
          {mark}
          <div className="ui-page-title">
            <h1>{title}</h1>
            {subtitle !== undefined && <p className="help">{subtitle}</p>}
          </div>
          {actions}
        </header>
        {lead && <p className="ui-page-lead">{lead}</p>}
        {children}
      </Column>
    </div>
  );
}
