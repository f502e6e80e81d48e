// Markdown files that begin with fields in YAML between two lines of "---".
import { createRequire } from "node:module";
import { boundedMatcher, isRecord, TOO_SLOW } from "@tolvan-ai/base";

// Loaded at first need, and by `require` because callers cannot wait.
const yaml = (): typeof import("yaml") => createRequire(import.meta.url)("yaml");

/** Each field, item and bracket may hold the next. Some hundreds end the parser's stack, and that can end the process. */
const PART = /[[{]|(?<!\S)[-?](?!\S)|:(?!\S)/g;
const MOST_PARTS = 300;

const MOST_KEPT = 500;
const LONGEST_KEPT = 4_096;
/** Every session reads every skill, and parsing is most of that. */
const kept = new Map<string, Record<string, unknown>>();

function parseYaml(fields: string): unknown {
  // A key that is itself a list would be written out as text, which takes long where such keys hold each other.
  const parse = (text: string): unknown => yaml().parse(text, { logLevel: "error", stringKeys: true });
  try {
    return parse(fields);
  } catch (error) {
    // Many write a description as they speak, "When to use: …". Only what is no YAML by itself is taken as a text.
    const mended = fields.replace(/^([\w-]+): +(.+)$/gm, (line, name, value) => {
      try {
        parse(line);
        return line;
      } catch {
        return `${name}: ${JSON.stringify(value)}`;
      }
    });
    if (mended === fields) throw error;
    return parse(mended);
  }
}

function parseFields(fields: string): Record<string, unknown> {
  const known = kept.get(fields);
  if (known) return structuredClone(known);
  if ((fields.match(PART)?.length ?? 0) > MOST_PARTS) throw new Error("its front matter has too many parts.");
  yaml(); // a module that is cut off while it loads stays broken
  const parsed = boundedMatcher(parseYaml)(fields);
  if (parsed === TOO_SLOW) throw new Error("its front matter takes too long to read.");
  if (!isRecord(parsed)) return {};
  if (kept.size >= MOST_KEPT) kept.clear();
  // A piece of a text would keep the whole file in memory; a clone does not.
  if (fields.length <= LONGEST_KEPT) kept.set(structuredClone(fields), structuredClone(parsed));
  return parsed;
}

/** Splits a text into its front matter and its body. Throws for front matter that is not YAML. */
export function parseFrontmatter(text: string): { frontmatter: Record<string, unknown>; body: string } {
  const plain = text.replace(/^\uFEFF/, "").replace(/\r\n?/g, "\n");
  const [head, fields = ""] = /^---[ \t]*\n(.*?\n)??---[ \t]*(?:\n|$)/s.exec(plain) ?? [];
  if (head === undefined) return { frontmatter: {}, body: plain };
  return { frontmatter: parseFields(fields), body: plain.slice(head.length).trim() };
}

/** The field when it is a text that is not blank. */
export function textField(frontmatter: Record<string, unknown>, name: string): string | undefined {
  const value = frontmatter[name];
  return (typeof value === "string" && value.trim()) || undefined;
}
