// A tool as a script calls it, in the notation of TypeScript, which is shorter than its JSON schema.
import { isRecord, ownValue } from "@tolvan-ai/base";
import type { ToolDefinition } from "../../api/tool-definition";

/** Also the end of a schema that refers to itself. */
const MAX_DEPTH = 6;
/**
 * Each schema that typeOf enters takes one part, references included; after the last one the rest
 * reads "unknown" or "object".
 */
const MAX_PARTS = 400;
const MAX_CHOICES = 50;
const MAX_DESCRIPTION = 1000;
const MAX_REMARK = 200;
/**
 * Names that fit stand bare, as in tools.name; others are quoted, as in tools["a-b"].
 */
const IDENTIFIER = /^[A-Za-z_$][\w$]*$/;
const PLAIN_TYPES = ["string", "number", "boolean", "null"];

type Schema = Record<string, unknown>;

/** `parts` counts down: references can make a small schema stand for a huge one. */
interface Walk {
  readonly root: unknown;
  parts: number;
}

function comment(text: unknown, limit: number): string {
  if (typeof text !== "string" || text.trim() === "") return "";
  const line = text.slice(0, limit).trim().replace(/\s+/g, " ").replaceAll("*/", "* /");
  return `/* ${line}${text.length > limit ? "…" : ""} */`;
}

/**
 * Walks "#/$defs/State" from the root by the keys "$defs" and "State"; "#" alone has no keys and
 * gives the root itself. A path that leads nowhere gives undefined, which typeOf writes as
 * "unknown".
 */
function referred(reference: string, root: unknown): unknown {
  const keys = reference.split("/").slice(1);
  return keys.reduce((at, key) => (isRecord(at) ? ownValue(at, key) : undefined), root);
}

function choicesType(choices: readonly unknown[]): string {
  const shown = choices.slice(0, MAX_CHOICES).map((choice) => JSON.stringify(choice));
  return [...shown, ...(choices.length > MAX_CHOICES ? ["…"] : [])].join(" | ");
}

/**
 * Stops one level before typeOf does: at depth 6 a string is still named, but an object becomes
 * "object", since its fields would all read "unknown".
 */
function objectType({ properties, required }: Schema, walk: Walk, depth: number): string {
  if (!isRecord(properties) || depth >= MAX_DEPTH || walk.parts <= 0) return "object";
  const fields = Object.entries(properties).map(([name, field]) => {
    const key = IDENTIFIER.test(name) ? name : JSON.stringify(name);
    const mark = Array.isArray(required) && required.includes(name) ? "" : "?";
    const remark = comment(isRecord(field) && field["description"], MAX_REMARK);
    return `${key}${mark}: ${typeOf(field, walk, depth + 1)} ${remark}`.trimEnd();
  });
  return fields.length === 0 ? "{}" : `{ ${fields.join(", ")} }`;
}

/**
 * The first case that fits wins, so a schema with a $ref is read as its target alone. Each step
 * inward adds to the depth, a reference too, which is what ends a circle.
 */
function typeOf(schema: unknown, walk: Walk, depth: number): string {
  if (!isRecord(schema) || depth > MAX_DEPTH || walk.parts-- <= 0) return "unknown";
  const { $ref: reference, type, items, allOf, enum: choices } = schema;
  const inner = (part: unknown) => typeOf(part, walk, depth + 1);
  const members = schema["anyOf"] ?? schema["oneOf"];
  if (typeof reference === "string") return inner(referred(reference, walk.root));
  if ("const" in schema) return JSON.stringify(schema["const"]);
  if (Array.isArray(choices)) return choicesType(choices);
  // Reads the schema once for each type, with its other keys kept: ["boolean", "null"] becomes
  // boolean | null.
  if (Array.isArray(type)) return type.map((each) => inner({ ...schema, type: each })).join(" | ");
  if (type === "object") return objectType(schema, walk, depth);
  if (Array.isArray(members)) return members.map(inner).join(" | ");
  if (Array.isArray(allOf)) return allOf.map(inner).join(" & ");
  if (type === "array") return `Array<${inner(items)}>`;
  return type === "integer" ? "number" : (PLAIN_TYPES.find((plain) => plain === type) ?? "unknown");
}

export function signatureOf({
  name,
  description,
  parameters,
}: Pick<ToolDefinition, "name" | "description" | "parameters">): string {
  const member = IDENTIFIER.test(name) ? `.${name}` : `[${JSON.stringify(name)}]`;
  // The spread comes second, so "object" is only the default for parameters that name no type.
  const args = typeOf({ type: "object", ...parameters }, { root: parameters, parts: MAX_PARTS }, 0);
  return `${comment(description, MAX_DESCRIPTION)}\ntools${member}(${args})`.trimStart();
}
