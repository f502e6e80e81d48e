// The agent's settings files, through the runtime's settings manager.
import { join } from "node:path";
import { type Sentence, sentencesOf, TaskQueue, UserError } from "@tolvan-ai/base";
import { SettingsManager } from "@tolvan-ai/cli";
import type { ProjectRef } from "../../shared/settings";

export function userSettingsFile(agentDir: string): string {
  return join(agentDir, "settings.json");
}

export function projectSettingsFile(folder: string): string {
  return join(folder, ".tolvan", "settings.json");
}

/** The agent's settings from the user's file alone. */
export function userSettings(agentDir: string): SettingsManager {
  return SettingsManager.create(agentDir, agentDir, { projectTrusted: false });
}

/**
 * The agent's settings with the project's file whatever its trust: for showing that file, or where the caller has
 * checked the trust.
 */
export function projectSettings(folder: string, agentDir: string): SettingsManager {
  return SettingsManager.create(folder, agentDir, { projectTrusted: true });
}

/** The agent's settings as they apply to the project, or without one. */
export function settingsFor(project: ProjectRef | null, agentDir: string): SettingsManager {
  if (!project) return userSettings(agentDir);
  return SettingsManager.create(project.folder, agentDir, { projectTrusted: project.trusted });
}

/** What is wrong with the manager's files. Each fault is told once. */
export function takeProblems(manager: SettingsManager): Sentence[] {
  return manager.drainErrors().flatMap(({ error }) => sentencesOf(error));
}

/**
 * Runs one manager's operations one after another. It collects its problems in one list, from which an operation
 * running in between would take those of a failed write.
 */
export class SettingsQueue {
  private readonly operations = new TaskQueue();

  constructor(readonly manager: SettingsManager) {}

  /** Reads the files again; answers what is wrong with them. */
  reload(): Promise<readonly Sentence[]> {
    return this.afterReload(async () => takeProblems(this.manager));
  }

  change(apply: (manager: SettingsManager) => void): Promise<void> {
    return this.afterReload(async () => {
      apply(this.manager);
      await this.manager.flush();
      const problems = takeProblems(this.manager);
      if (problems.length > 0) throw new UserError(...problems);
    });
  }

  private afterReload<Value>(work: () => Promise<Value>): Promise<Value> {
    return this.operations.run(async () => {
      // What was wrong at an earlier reading may have been mended since.
      this.manager.drainErrors();
      await this.manager.reload();
      return work();
    });
  }
}
