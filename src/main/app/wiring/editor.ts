// Which external editor is in force, from the desktop's settings and the agent's.
import { SettingsManager } from "@tolvan-ai/cli";
import { chooseEditor } from "../../editor";
import type { Frame } from "../frame";
import type { wirePlaces } from "./places";

interface EditorLinks extends Pick<ReturnType<typeof wirePlaces>, "remoteAt" | "requireLocation"> {
  readonly trusted: (folder: string) => boolean;
}

export function wireEditor({ store, agentDir }: Frame, { remoteAt, requireLocation, trusted }: EditorLinks) {
  /** The setting names a program to run, so a project has a say in it only when it is trusted. */
  function sharedEditor(folder: string | null): string | undefined {
    const project = folder !== null && !remoteAt(folder) ? folder : null;
    if (project !== null) requireLocation(project);
    const projectTrusted = project !== null && trusted(project);
    return SettingsManager.create(project ?? agentDir, agentDir, { projectTrusted }).getSettings().externalEditor;
  }

  /** `picked` stands in for the desktop's setting; empty is "automatic". */
  function editorCommand(folder: string | null, picked = store.state.settings.editor ?? ""): string {
    return chooseEditor(picked, () => sharedEditor(folder));
  }

  return { editorCommand };
}
