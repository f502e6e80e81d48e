// Checks a call's arguments as they were given. Nothing is converted: the transcript shows what really ran.

import { KindGuard } from "@sinclair/typebox";
import { TypeCompiler } from "@sinclair/typebox/compiler";
import { boundedMatcher, TOO_SLOW } from "@tolvan-ai/base";
import type { Tool } from "./toolbox";

type Check = (args: unknown) => { path: string; message: string }[];

const MOST_PROBLEMS = 8;
/** With "pattern" go the keywords under which a part that accepts more makes the whole accept less. */
const PATTERN_KEYWORDS = ["pattern", "oneOf", "not", "if", "maxContains"];
const checks = new WeakMap<object, Check>();

async function compile({ definition: { name, parameters }, origin }: Tool): Promise<Check> {
  if (origin !== "foreign" && KindGuard.IsObject(parameters)) {
    const compiled = TypeCompiler.Compile(parameters);
    return (args) =>
      compiled.Check(args)
        ? []
        : [...compiled.Errors(args)].map(({ path, message, schema }) => {
            const choices = KindGuard.IsUnion(schema) && schema.anyOf.every(KindGuard.IsLiteral) ? schema.anyOf : [];
            const expected = choices.map((choice) => JSON.stringify(choice["const"])).join(", ");
            return { path, message: expected ? `Expected one of ${expected}` : message };
          });
  }
  const { Ajv2020 } = await import("ajv/dist/2020.js");
  // Servers name older drafts; what they use of them reads the same in this one.
  const ajv = new Ajv2020({
    strict: false,
    allErrors: true,
    validateSchema: false,
    validateFormats: false,
    logger: false,
  });
  // A server checks its own patterns, which may be written in another language's dialect.
  const leavesPatterns = name.startsWith("mcp__") && JSON.stringify(parameters).includes('"pattern":');
  if (leavesPatterns) for (const keyword of PATTERN_KEYWORDS) ajv.removeKeyword(keyword);
  const validate = ajv.compile(parameters);
  return (args) => {
    if (validate(args)) return [];
    return (validate.errors ?? []).map(({ instancePath, message = "is wrong" }) => ({ path: instancePath, message }));
  };
}

/** Checks a call's arguments against the tool's schema. Throws a sentence that tells the model what to change. */
export async function checkArguments(tool: Tool, args: unknown): Promise<void> {
  const { name, parameters } = tool.definition;
  const check = checks.get(parameters) ?? (await compile(tool));
  checks.set(parameters, check);
  const found = boundedMatcher(check)(args);
  if (found === TOO_SLOW)
    throw new Error(`The arguments take too long to check against the schema of the tool ${name}.`);
  const problems = found.slice(0, MOST_PROBLEMS);
  if (problems.length === 0) return;
  const lines = problems.map(({ path, message }) => `- ${path.slice(1) || "the arguments"}: ${message}`);
  throw new Error(`The arguments do not fit the tool ${name}. Correct them and call it again:\n${lines.join("\n")}`);
}
