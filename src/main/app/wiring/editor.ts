// Which external editor is in force, from the desktop's settings and the agent's.
import { chooseEditor } from "../../files/editor";
import type { CliSettings } from "../../settings/cli-settings";
import type { Frame } from "../frame";
import type { Places } from "./places";

interface EditorLinks {
  readonly cliSettings: CliSettings;
  readonly places: Places;
}

export function wireEditor({ store }: Frame, { cliSettings, places }: EditorLinks) {
  /** The command line that opens a file of this folder. `picked` stands in for the desktop's setting; empty is "automatic". */
  function command(folder: string | null, picked = store.settings.editor): string {
    return chooseEditor(picked, () => cliSettings.editorSetting(places.projectOf(folder)));
  }

  return { command };
}
