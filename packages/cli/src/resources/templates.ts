// Prompt templates: Markdown files that the user sends by their name, as "/<name> arguments".

import { basename } from "node:path";
import type { ResourceDiagnostic } from "../api/records";
import { firstFileAt } from "../shared/attached-files";
import { parseFrontmatter, textField } from "./frontmatter";
import { loadNamed } from "./named";

const MAX_DESCRIPTION = 60;
// One digit only, so that a price such as $100 is left alone.
const PLACEHOLDER = /\$(ARGUMENTS\b|[1-9](?!\d))/g;

export interface PromptTemplate {
  readonly name: string;
  readonly description: string;
  readonly argumentHint?: string;
  readonly content: string;
  readonly filePath: string;
}

export interface LoadedPrompts {
  readonly prompts: PromptTemplate[];
  readonly diagnostics: ResourceDiagnostic[];
}

function readTemplate(text: string, filePath: string): PromptTemplate {
  const { frontmatter, body } = parseFrontmatter(text);
  const content = body.trim();
  const [start = ""] = content.split("\n", 1);
  const firstLine = start.trimEnd();
  const summary = firstLine.length > MAX_DESCRIPTION ? `${firstLine.slice(0, MAX_DESCRIPTION)}...` : firstLine;
  const argumentHint = textField(frontmatter, "argument-hint");
  const description = textField(frontmatter, "description") ?? summary;
  // A command's name ends at the first space.
  const name = basename(filePath).replace(/\.md$/i, "").replace(/\s+/g, "-");
  return { name, description, ...(argumentHint && { argumentHint }), content, filePath };
}

export function loadTemplates(files: readonly string[]): LoadedPrompts {
  const { resources, diagnostics } = loadNamed("prompt template", files, readTemplate);
  return { prompts: resources, diagnostics };
}

/**
 * Fills a prompt template with its arguments. Quotes make one argument of several words. Attached files are no
 * arguments: they follow the filled text.
 */
export function fillTemplate(content: string, typed: string): string {
  const filesAt = firstFileAt(typed);
  const [args, files] = filesAt < 0 ? [typed, ""] : [typed.slice(0, filesAt).trim(), typed.slice(filesAt)];
  const words = [...args.matchAll(/"([^"]*)"|'([^']*)'|\S+/g)].map((word) => word[1] ?? word[2] ?? word[0]);
  const filled = content.replace(PLACEHOLDER, (_all, key) => (key === "ARGUMENTS" ? args : (words[key - 1] ?? "")));
  return [filled, content.search(PLACEHOLDER) < 0 ? args : "", files].filter((part) => part !== "").join("\n\n");
}
