// The frame of a settings page, its sections and its rows.
import type { ComponentProps, ReactNode } from "react";
import type { StringKey } from "../../../shared/strings";
import { useT } from "../../i18n";
import { Note, Page as TitledPage } from "../../ui";
import "./Settings.css";

export function Page({ error, children, ...head }: ComponentProps<typeof TitledPage> & { error: string | null }) {
  return (
    <TitledPage {...head}>
      {error && (
        <Note kind="err" className="settings-error">
          {error}
        </Note>
      )}
      <div className="settings-content">{children}</div>
    </TitledPage>
  );
}

interface SettingsSectionProps {
  /** For a search field that leads to the whole section. */
  readonly id?: string | undefined;
  readonly title: ReactNode;
  /** At the heading's far end. */
  readonly actions?: ReactNode;
  readonly children?: ReactNode;
}

export function SettingsSection({ id, title, actions, children }: SettingsSectionProps) {
  return (
    <section className="settings-section">
      <header id={id && `setting-${id}`}>
        <h2 className="gap">{title}</h2>
        {actions}
      </header>
      {children}
    </section>
  );
}

interface SettingRowProps {
  readonly id: string;
  readonly label: ReactNode;
  readonly help?: ReactNode;
  /** Dims the controls: the setting cannot be changed here. */
  readonly readOnly?: boolean | undefined;
  /** For tall controls. */
  readonly top?: boolean | undefined;
  readonly children?: ReactNode;
}

export function SettingRow({ id, label, help, readOnly, top, children }: SettingRowProps) {
  return (
    <div
      id={`setting-${id}`}
      className="settings-row"
      data-read-only={readOnly || undefined}
      data-top={top || undefined}
    >
      <div className="settings-row-words">
        <b>{label}</b>
        {help && <p className="help">{help}</p>}
      </div>
      <div className="settings-row-controls">{children}</div>
    </div>
  );
}

interface SettingsTableProps {
  readonly label: string;
  /** The headings but the last: that column holds the rows' buttons, at the right edge. */
  readonly columns: readonly string[];
  /** The last column's heading for assistive technology. Null for rows without buttons: `columns` then names every column. */
  readonly actions?: StringKey | null;
  readonly children: ReactNode;
}

export function SettingsTable({ label, columns, actions = "trust.actions", children }: SettingsTableProps) {
  const t = useT();
  return (
    <table className="settings-table" aria-label={label} data-actions={actions !== null || undefined}>
      <thead>
        <tr>
          {columns.map((column) => (
            <th key={column}>{column}</th>
          ))}
          {actions && (
            <th>
              <span className="spoken">{t(actions)}</span>
            </th>
          )}
        </tr>
      </thead>
      <tbody>{children}</tbody>
    </table>
  );
}

export function FootNote({ children }: { children: ReactNode }) {
  return <p className="help settings-foot-note">{children}</p>;
}

/** Small fields side by side; `stacked` gives each a line, for when a note stands beside it. */
export function Figures({ stacked, children }: { stacked?: boolean; children: ReactNode }) {
  return (
    <div className="settings-figures" data-stacked={stacked || undefined}>
      {children}
    </div>
  );
}

/** A bare number tells nothing. The field itself carries the same words as its name. */
export function Figure({ caption, children }: { caption: string; children: ReactNode }) {
  return (
    <div className="settings-figure">
      <span className="fig" aria-hidden>
        {caption}
      </span>
      {children}
    </div>
  );
}

/** A setting's folders, one to a line. */
export function PathList({ paths }: { paths: readonly string[] }) {
  const t = useT();
  if (paths.length === 0) return <span className="small dim">{t("permissions.none")}</span>;
  return <span className="settings-paths mono small">{paths.join("\n")}</span>;
}

/** A file's or a program's text as it is written. A long one scrolls, also by keyboard. */
export function TextBlock(props: ComponentProps<"pre">) {
  // biome-ignore lint/a11y/noNoninteractiveTabindex: only with the focus can the keyboard scroll it
  return <pre className="settings-text" tabIndex={0} {...props} />;
}
