// The choice of a workspace for a session that has no folder to run in.
import { useState } from "react";
import type { WorkspaceView } from "../../shared/workspaces";
import { useT } from "../i18n";
import { Field, Note, Select } from "../ui";

interface Choice {
  readonly offered: readonly WorkspaceView[];
  readonly chosen: WorkspaceView | undefined;
  readonly choose: (workspaceId: string) => void;
}

/** Offers those whose folder exists; until the user chooses, the `preferred` one or else the first. */
export function useWorkspaceChoice(
  workspaces: readonly WorkspaceView[],
  preferred: (workspace: WorkspaceView) => boolean,
): Choice {
  const [picked, choose] = useState<string | null>(null);
  const offered = workspaces.filter(({ missing }) => !missing);
  return { offered, chosen: offered.find(({ id }) => id === picked) ?? offered.find(preferred) ?? offered[0], choose };
}

export function WorkspaceChoice({
  offered,
  chosen,
  choose,
  label,
  help,
}: Choice & { label: string; help?: string | null }) {
  const t = useT();
  if (!chosen) return <Note kind="warn">{t("missing.noWorkspace")}</Note>;
  const options = offered.map(({ id, name, folder, remote }) => ({
    value: id,
    label: `${name} · ${remote?.path ?? folder}`,
  }));
  return (
    <Field label={label} help={help}>
      <Select value={chosen.id} options={options} onValue={choose} />
    </Field>
  );
}
