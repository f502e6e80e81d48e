// Which external editor is in force, from the desktop's settings and the agent's.
import type { ProjectRef } from "../../../shared/settings";
import { chooseEditor } from "../../files/editor";
import type { CliSettings } from "../../settings/cli-settings";
import type { Frame } from "../frame";

interface EditorLinks {
  readonly cliSettings: CliSettings;
  projectOf(folder: string | null): ProjectRef | null;
}

export function wireEditor({ store }: Frame, { cliSettings, projectOf }: EditorLinks) {
  /** `picked` stands in for the desktop's setting; empty is "automatic". */
  function editorCommand(folder: string | null, picked = store.state.settings.editor ?? ""): string {
    return chooseEditor(picked, () => cliSettings.editorSetting(projectOf(folder)));
  }

  return { editorCommand };
}
