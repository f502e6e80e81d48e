// Checks a call's arguments as they were given. Nothing is converted: the transcript shows what really ran.
import { KindGuard } from "@sinclair/typebox";
import { TypeCompiler } from "@sinclair/typebox/compiler";
import type { Tool } from "./toolbox";

type Check = (args: unknown) => { path: string; message: string }[];

const MOST_PROBLEMS = 8;
const checks = new WeakMap<object, Check>();

async function compile({ definition: { parameters }, origin }: Tool): Promise<Check> {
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
  const validate = ajv.compile(parameters);
  return (args) => {
    if (validate(args)) return [];
    return (validate.errors ?? []).map(({ instancePath, message = "is wrong" }) => ({ path: instancePath, message }));
  };
}

/** Throws a sentence that tells the model what to change. */
export async function checkArguments(tool: Tool, args: unknown): Promise<void> {
  const { name, parameters } = tool.definition;
  const check = checks.get(parameters) ?? (await compile(tool));
  checks.set(parameters, check);
  const problems = check(args).slice(0, MOST_PROBLEMS);
  if (problems.length === 0) return;
  const lines = problems.map(({ path, message }) => `- ${path.slice(1) || "the arguments"}: ${message}`);
  throw new Error(`The arguments do not fit the tool ${name}. Correct them and call it again:\n${lines.join("\n")}`);
}
