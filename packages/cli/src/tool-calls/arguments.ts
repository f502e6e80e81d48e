// Checks a call's arguments as they were given. Nothing is converted: the transcript shows what really ran.

import { KindGuard } from "@sinclair/typebox";
import { TypeCompiler } from "@sinclair/typebox/compiler";
import { boundedMatcher, isRecord, ownValue, TOO_SLOW } from "@tolvan-ai/base";
import type { ErrorObject, Options } from "ajv/dist/2020.js";
import type { Tool } from "./toolbox";

interface Problem {
  readonly path: string;
  readonly message: string;
}

type Check = (args: unknown) => Problem[];

const NO_SUCH_ARGUMENT = "There is no such argument";
/** Words about a call, which some tool sets ask for. Without them it does the same. */
const REMARK = /^(description|explanation|justification|purpose|reason|reasoning|summary|thoughts?|title)$/i;
const MOST_PROBLEMS = 8;
/** With "pattern" go the keywords under which a part that accepts more makes the whole accept less. */
const PATTERN_KEYWORDS = ["pattern", "oneOf", "not", "if", "maxContains"];
/** Servers name older drafts; what they use of them reads the same in this one. */
const SCHEMA_OPTIONS: Options = {
  strict: false,
  allErrors: true,
  // With the schema around each problem.
  verbose: true,
  validateSchema: false,
  validateFormats: false,
  // Else a definition is compiled anew for each reference to it.
  inlineRefs: false,
  logger: false,
};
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
  const isOnServer = name.startsWith("mcp__");
  // A server checks its own patterns, which may be written in another language's dialect.
  const leavesPatterns = isOnServer && JSON.stringify(parameters).includes('"pattern":');
  const compileInTime = boundedMatcher((schema: object) => {
    const ajv = new Ajv2020(SCHEMA_OPTIONS);
    if (leavesPatterns) for (const keyword of PATTERN_KEYWORDS) ajv.removeKeyword(keyword);
    return ajv.compile(schema);
  });
  try {
    // With "$async" the check would answer by a promise, whose failure nobody awaits.
    const validate = compileInTime({ ...parameters, $async: false });
    if (validate === TOO_SLOW) throw new Error(`The schema of the tool ${name} takes too long to read.`);
    return (args) => {
      const errors = validate(args) ? [] : (validate.errors ?? []);
      return errors.filter((error) => !(isOnServer && isLeftToDefault(error))).map(problemOf);
    };
  } catch (error) {
    // Nor is a server's tool refused whose schema cannot be read here: it would never run.
    if (isOnServer) return () => [];
    throw error;
  }
}

/** Many servers list also those arguments as required for which they have a default, and fill them in. */
function isLeftToDefault({ keyword, params, parentSchema }: ErrorObject): boolean {
  const properties: unknown = parentSchema?.["properties"];
  if (keyword !== "required" || !isRecord(properties)) return false;
  const missing = ownValue(properties, String(params["missingProperty"]));
  return isRecord(missing) && "default" in missing;
}

/** The library's own messages leave out what the model needs to do better. */
function problemOf({ instancePath: path, message = "is wrong", params }: ErrorObject): Problem {
  const allowed: unknown = "allowedValue" in params ? [params["allowedValue"]] : params["allowedValues"];
  if (Array.isArray(allowed)) {
    return { path, message: `must be one of ${allowed.map((value) => JSON.stringify(value)).join(", ")}` };
  }
  const unknownName: unknown = params["additionalProperty"];
  return unknownName === undefined ? { path, message } : { path: `${path}/${unknownName}`, message: NO_SUCH_ARGUMENT };
}

/** Models bring names from other tool sets. Dropping a "workdir" would run the command in the wrong folder. */
function unknownArguments(schema: unknown, value: unknown, path = ""): Problem[] {
  if (!isRecord(schema)) return [];
  if (Array.isArray(value))
    return value.flatMap((item, at) => unknownArguments(schema["items"], item, `${path}/${at}`));
  const { properties, additionalProperties } = schema;
  if (!isRecord(value) || !isRecord(properties) || additionalProperties !== undefined) return [];
  const message = `${NO_SUCH_ARGUMENT}; there are ${Object.keys(properties).join(", ") || "none"}`;
  return Object.entries(value).flatMap(([key, inner]) => {
    const known = ownValue(properties, key);
    if (known === undefined && REMARK.test(key)) return [];
    return known === undefined
      ? [{ path: `${path}/${key}`, message }]
      : unknownArguments(known, inner, `${path}/${key}`);
  });
}

/** Checks a call's arguments against the tool's schema. Throws a sentence that tells the model what to change. */
export async function checkArguments(tool: Tool, args: unknown): Promise<void> {
  const { name, parameters } = tool.definition;
  const check = checks.get(parameters) ?? (await compile(tool));
  checks.set(parameters, check);
  const found = boundedMatcher(check)(args);
  if (found === TOO_SLOW)
    throw new Error(`The arguments take too long to check against the schema of the tool ${name}.`);
  const unknown = tool.origin === "foreign" ? [] : unknownArguments(parameters, args);
  const problems = [...unknown, ...found].slice(0, MOST_PROBLEMS);
  if (problems.length === 0) return;
  const lines = problems.map(({ path, message }) => `- ${path.slice(1) || "the arguments"}: ${message}`);
  throw new Error(`The arguments do not fit the tool ${name}. Correct them and call it again:\n${lines.join("\n")}`);
}
