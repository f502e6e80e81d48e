// Skills: instructions for one kind of task, which the model reads when it needs them or the user calls by name.
import { basename, dirname, join, resolve } from "node:path";
import { errorMessage, readTextFileSync } from "@tolvan-ai/base";
import type { ResourceDiagnostic } from "../api/records";
import { formatSkillBlock } from "../api/skill-block";
import { expandHome, PROJECT_DIR } from "../environment";
import { resourceFiles } from "../packages";
import { parseFrontmatter, textField } from "./frontmatter";
import { loadNamed } from "./named";

export interface Skill {
  readonly name: string;
  readonly description: string;
  readonly filePath: string;
  /** Only the user can call it; the model is not told of it. */
  readonly disableModelInvocation: boolean;
}

export interface LoadedSkills {
  readonly skills: Skill[];
  readonly diagnostics: ResourceDiagnostic[];
}

export interface LoadSkillsOptions {
  readonly cwd: string;
  readonly agentDir: string;
  readonly skillPaths: readonly string[];
  /** Also the folders "skills" of the project and of the agent folder. The caller answers for the project's trust. */
  readonly includeDefaults: boolean;
}

function readSkill(text: string, filePath: string): Skill {
  const { frontmatter } = parseFrontmatter(text);
  const description = textField(frontmatter, "description");
  if (!description) throw new Error("its front matter has no description.");
  const ownName = basename(filePath) === "SKILL.md" ? basename(dirname(filePath)) : basename(filePath, ".md");
  // A command's name ends at the first space.
  const name = (textField(frontmatter, "name") ?? ownName).replace(/\s+/g, "-");
  return { name, description, filePath, disableModelInvocation: frontmatter["disable-model-invocation"] === true };
}

export function loadSkills({ cwd, agentDir, skillPaths, includeDefaults }: LoadSkillsOptions): LoadedSkills {
  const defaults = includeDefaults ? [join(cwd, PROJECT_DIR, "skills"), join(agentDir, "skills")] : [];
  const files = [...defaults, ...skillPaths].flatMap((path) => resourceFiles("skills", resolve(cwd, expandHome(path))));
  const { resources, diagnostics } = loadNamed("skill", files, readSkill);
  return { skills: resources, diagnostics };
}

/** The user message for "/skill:<name> words". */
export function invokeSkill({ name, filePath }: Skill, words: string): string {
  try {
    const { body } = parseFrontmatter(readTextFileSync(filePath));
    return formatSkillBlock(name, `Paths in this skill are relative to ${dirname(filePath)}.\n\n${body}`, words);
  } catch (error) {
    throw new Error(`The skill "${name}" cannot be read: ${errorMessage(error)}`, { cause: error });
  }
}

/** A section of the system prompt; empty when the model is offered no skill. */
export function formatSkillsForPrompt(skills: readonly Skill[]): string {
  const lines = skills
    .filter((skill) => !skill.disableModelInvocation)
    .map(({ name, description, filePath }) => `- ${name} (${filePath}): ${description.replace(/\s+/g, " ")}`);
  if (lines.length === 0) return "";
  const lead =
    "A skill holds instructions for one kind of task. When the task at hand fits a description below, read that " +
    "skill's file before you start and follow it. Paths in a skill are relative to its folder.";
  return ["# Skills", "", lead, "", ...lines].join("\n");
}
