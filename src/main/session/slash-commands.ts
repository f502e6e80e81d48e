// The commands that a message can begin with.
import { DefaultPackageManager, DefaultResourceLoader, type ResourceLoader, SettingsManager } from "@tolvan-ai/cli";
import type { SlashCommand } from "../../shared/session";

export function slashCommand(
  source: SlashCommand["source"],
  name: string,
  description?: string,
  hint?: string,
): SlashCommand {
  return { name, description: description || null, source, hint: hint ?? null };
}

/** By the name of their built-in extension. */
const BUILTIN_COMMANDS = {
  approval: slashCommand(
    "extension",
    "plan",
    "Enter plan mode, optionally with a request to plan; /plan exit restores the previous mode",
  ),
  goals: slashCommand(
    "extension",
    "goal",
    "Set or control a session goal: [<objective> | set <objective> | edit <objective> | pause | resume | clear]",
  ),
};

/** The slash commands that resources bring: prompt templates, then skills. */
export function resourceCommands(loader: ResourceLoader, settings: SettingsManager): SlashCommand[] {
  const skills = settings.getEnableSkillCommands() ? loader.getSkills().skills : [];
  return [
    ...loader.getPrompts().prompts.map((own) => slashCommand("prompt", own.name, own.description, own.argumentHint)),
    ...skills.map((skill) => slashCommand("skill", `skill:${skill.name}`, skill.description)),
  ];
}

/** The slash commands that a new session in the project would have, found without running any extension's code. */
export async function projectCommands(
  agentDir: string,
  project: { readonly folder: string; readonly trusted: boolean } | null,
): Promise<SlashCommand[]> {
  const cwd = project?.folder ?? agentDir;
  const settingsManager = SettingsManager.create(cwd, agentDir, { projectTrusted: project?.trusted ?? false });
  const place = { cwd, agentDir, settingsManager };
  const loader = new DefaultResourceLoader({ ...place, noExtensions: true });
  const packages = new DefaultPackageManager({ ...place, builtinExtensions: Object.keys(BUILTIN_COMMANDS) });
  const [{ extensions }] = await Promise.all([packages.resolve(), loader.reload()]);
  const builtIn = Object.entries(BUILTIN_COMMANDS)
    .filter(([name]) => extensions.some(({ path, enabled }) => enabled && path === `builtin:${name}`))
    .map(([, command]) => command);
  return [...builtIn, ...resourceCommands(loader, settingsManager)];
}
