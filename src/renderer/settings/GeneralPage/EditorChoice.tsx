/*
 * Lets the user take an editor from those found, leave the choice to the app, or type a command.
 * The candidates and the command now in force are loaded for `current`, and a choice goes out
 * through `onChange`.
 */
import { useCallback, useState } from "react";
import { useT } from "../../i18n";
import { request } from "../../request";
import { ErrorLine, Select } from "../../ui";
import { TextField, usePageData } from "../controls";

/** A number, so that no command line can be taken for it. */
const CUSTOM = 0;

export function EditorChoice({ current, onChange }: { current: string; onChange: (command: string) => void }) {
  const t = useT();
  // The callback changes only with `current`, so the list is asked for again after a new choice
  // but not on each render.
  const { data, error } = usePageData(useCallback(() => request("settings.editors", { chosen: current }), [current]));
  const [typing, setTyping] = useState(false);
  if (error) return <ErrorLine text={error} />;
  if (!data) return <span className="help">{t("settings.loading")}</span>;

  const listed = [
    { value: "", label: t("general.editorAuto", { name: data.candidates[0]?.name ?? t("general.editorNone") }) },
    ...data.candidates.map(({ command, name, terminal }) => ({
      value: command,
      label: terminal ? t("general.editorInTerminal", { name }) : name,
    })),
  ];
  // A saved command that is not in the list opens the field by itself, so it stays visible and
  // editable.
  const custom = typing || !listed.some(({ value }) => value === current);

  // Picking the custom entry only opens the field; nothing is saved until the field reports a
  // command.
  function choose(value: string | typeof CUSTOM): void {
    setTyping(value === CUSTOM);
    if (value !== CUSTOM) onChange(value);
  }

  return (
    <div className="general-page-stack" data-fields>
      <Select
        aria-label={t("general.editor")}
        value={custom ? CUSTOM : current}
        options={[...listed, { value: CUSTOM, label: t("general.editorCustom") }]}
        onValue={choose}
      />
      {custom && (
        <TextField
          label={t("general.editorCommand")}
          value={current}
          placeholder="code --wait"
          onSave={onChange}
          mono
        />
      )}
      <span className="help cut" data-tip={data.resolved}>
        {t("general.editorNow", { command: data.resolved })}
      </span>
    </div>
  );
}
