// The settings shared with the agent, as the settings pages read and change them.

import { Value } from "@sinclair/typebox/value";
import { isRecord, sentencesOf } from "@tolvan-ai/base";
import type { SettingsManager } from "@tolvan-ai/cli";
import type { ProjectRef } from "../../../shared/settings";
import type { SharedChange, SharedKey, SharedSettingsView, SharedValue } from "../../../shared/settings-schemas";
import { SHARED_SETTINGS } from "../../../shared/settings-schemas";
import {
  projectSettings,
  projectSettingsFile,
  SettingsQueue,
  settingsFor,
  userSettings,
  userSettingsFile,
} from "../agent-settings";
import { applyChange, FIELDS } from "./fields";

const KEYS = Object.keys(SHARED_SETTINGS) as SharedKey[];

export class CliSettings {
  private readonly user: SettingsQueue;

  constructor(private readonly agentDir: string) {
    this.user = new SettingsQueue(userSettings(agentDir));
  }

  async read(project: ProjectRef | null): Promise<SharedSettingsView> {
    const userErrors = await this.user.reload();
    const shown = project && projectSettings(project.folder, this.agentDir);
    const projectErrors = shown?.drainErrors().filter(({ scope }) => scope === "project") ?? [];
    return {
      settings: sharedValues(this.user.manager, shown?.getProjectSettings()),
      userFile: userSettingsFile(this.agentDir),
      project: project && { ...project, file: projectSettingsFile(project.folder) },
      editor: settingsFor(project, this.agentDir).getExternalEditorCommand() ?? null,
      errors: [...userErrors, ...projectErrors.flatMap(({ error }) => sentencesOf(error))],
    };
  }

  change(change: SharedChange): Promise<void> {
    return this.user.change((manager) => applyChange(manager, change));
  }

  /** It names a program to run, so a project has a say in it only when it is trusted. */
  editorSetting(project: ProjectRef | null): string {
    return settingsFor(project, this.agentDir).getSettings().externalEditor ?? "";
  }

  /** As the file was last read or changed. */
  outputPad(): 0 | 1 {
    return this.user.manager.getOutputPad();
  }

  /** As the file was last read or changed. */
  mermaid() {
    return this.user.manager.getMermaidRenderingMode();
  }
}

function sharedValues(manager: SettingsManager, projectFile: unknown): SharedSettingsView["settings"] {
  const userFile = manager.getGlobalSettings();
  const entries = KEYS.map((key): [SharedKey, SharedValue<unknown>] => {
    const user = valueAt(key, userFile);
    return [key, { user, project: valueAt(key, projectFile), value: checked(key, FIELDS[key].get?.(manager)) ?? user }];
  });
  // Every value has passed its own key's schema.
  return Object.fromEntries(entries) as SharedSettingsView["settings"];
}

function valueAt(key: SharedKey, settings: unknown): unknown {
  const steps = FIELDS[key].path.split(".");
  const found = steps.reduce((inner, step) => (isRecord(inner) ? inner[step] : undefined), settings);
  return checked(key, found);
}

function checked(key: SharedKey, value: unknown): unknown {
  return Value.Check(SHARED_SETTINGS[key], value) ? value : null;
}
