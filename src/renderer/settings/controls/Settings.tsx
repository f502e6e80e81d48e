// The frame of a settings page, its sections and its rows.
import type { ComponentProps, ReactNode } from "react";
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
  readonly children: ReactNode;
}

export function SettingsTable({ label, columns, children }: SettingsTableProps) {
  const t = useT();
  return (
    <table className="settings-table" aria-label={label}>
      <thead>
        <tr>
          {columns.map((column) => (
            <th key={column}>{column}</th>
          ))}
          <th>
            <span className="spoken">{t("trust.actions")}</span>
          </th>
        </tr>
      </thead>
      <tbody>{children}</tbody>
    </table>
  );
}

export function FootNote({ children }: { children: ReactNode }) {
  return <p className="help settings-foot-note">{children}</p>;
}
