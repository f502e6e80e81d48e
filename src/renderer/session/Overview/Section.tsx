// The sections and rows that the overview is made of.
import { ChevronUp, Ellipsis, type LucideIcon, Plus } from "lucide-react";
import { type ReactNode, useState } from "react";
import { useT } from "../../i18n";
import { classes, IconButton, Mark, SectionTitle } from "../../ui";
import "./Section.css";

/**
 * Four entries are all shown with no toggle; with five, the first four are followed by a toggle
 * row.
 */
const SHOWN_ROWS = 4;

interface SectionProps {
  readonly title: string;
  readonly side?: ReactNode;
  readonly add?: { readonly label: string; readonly run: () => void } | null;
  readonly className?: string;
  readonly children: ReactNode;
}

export function Section({ title, side, add, className, children }: SectionProps) {
  // An add button takes the place of side, so side appears only when add is null or left out.
  const actions = add ? <IconButton small label={add.label} icon={<Plus />} onClick={add.run} /> : side;
  return (
    <section className={classes("section", className)} aria-label={title}>
      <SectionTitle actions={actions}>{title}</SectionTitle>
      {children}
    </section>
  );
}

interface RowProps {
  readonly icon: LucideIcon;
  /** One of the shared tone classes. */
  readonly tone?: string | undefined;
  /** What the icon says to a screen reader. */
  readonly mark?: string;
  readonly label: string;
  readonly tip?: string;
  readonly detail?: ReactNode;
  readonly className?: string;
  /**
   * With an action the row's main part is a button, and name becomes its description; with null or
   * nothing it is a plain div that can't be focused.
   */
  readonly action?: { readonly name?: string; readonly run: () => void } | null;
  /** The row's own buttons. */
  readonly children?: ReactNode;
}

export function SectionRow({
  icon: Icon,
  tone = "dim",
  mark,
  label,
  tip,
  detail,
  className,
  action,
  children,
}: RowProps) {
  // The tip falls back to the label, which the styles may cut short. The bdi element isolates the
  // label's text direction, so a right-to-left name doesn't reorder what stands next to it.
  const main = (
    <>
      <Mark className={tone}>{mark ? <Icon role="img" aria-label={mark} /> : <Icon />}</Mark>
      <span className={classes("gap cut", className)} data-tip={tip ?? label}>
        <bdi>{label}</bdi>
      </span>
      {detail && <span className="fig">{detail}</span>}
    </>
  );
  // The children stay outside the main button, because HTML doesn't allow one button inside
  // another.
  return (
    <div className="section-row">
      {action ? (
        <button type="button" className="section-main" aria-description={action.name} onClick={action.run}>
          {main}
        </button>
      ) : (
        <div className="section-main">{main}</div>
      )}
      {children}
    </div>
  );
}

interface FoldedRowsProps<Entry> {
  readonly entries: readonly Entry[];
  readonly empty?: string;
  /**
   * The index counts from the start of entries whether the list is folded or not, so a key made
   * from it stays with its row when the list unfolds.
   */
  readonly children: (entry: Entry, index: number) => ReactNode;
}

export function FoldedRows<Entry>({ entries, empty, children }: FoldedRowsProps<Entry>) {
  const t = useT();
  // Kept while entries come and go, so an unfolded list stays unfolded as new entries arrive.
  const [all, setAll] = useState(false);
  // Comes after the hooks, which have to run on every render. Without an empty text, an empty list
  // draws nothing.
  if (entries.length === 0) return empty && <Said>{empty}</Said>;
  return (
    <>
      {(all ? entries : entries.slice(0, SHOWN_ROWS)).map(children)}
      {entries.length > SHOWN_ROWS && (
        <SectionRow
          icon={all ? ChevronUp : Ellipsis}
          label={t(all ? "overview.showLess" : "overview.seeAll")}
          className="faint"
          action={{ run: () => setAll(!all) }}
        />
      )}
    </>
  );
}

/** A faint line where the rows' words begin. */
export function Said({ children }: { children: ReactNode }) {
  return <p className="section-said help">{children}</p>;
}

export function SectionLink({ onClick, children }: { onClick: () => void; children: ReactNode }) {
  return (
    <button type="button" className="section-link link" onClick={onClick}>
      {children}
    </button>
  );
}
