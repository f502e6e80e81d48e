/*
 * Checks which faults in a call's arguments are reported, depending on where the tool comes from.
 * Names that begin with "mcp__" stand for a server's tools, which get more leeway than an
 * extension's; built-in tools are also checked for unknown names. Most cases go through one helper
 * that builds a tool around a schema.
 */
import { Type } from "@sinclair/typebox";
import { expect, test } from "vitest";
import { defineTool, textResult } from "../api/tool-definition";
import { createEditToolDefinition } from "../tools";
import { checkArguments } from "./arguments";

/**
 * The pattern below can split 60 letters into groups in 2^59 ways, and the final "!" makes each of
 * them fail.
 */
const ENDLESS = `${"a".repeat(60)}!`;
const parameters = Type.Object({
  text: Type.String({ pattern: "^(a+)+$" }),
  id: Type.Optional(Type.Unsafe({ oneOf: [{ pattern: "^a" }, { pattern: "^b" }] })),
});

/**
 * The schema is copied because checkArguments caches its check by the parameters object. With a
 * shared object, a check compiled for a server's name would also serve "tool".
 */
function check(name: string, args: object, schema: object = parameters): Promise<void> {
  const execute = async () => textResult("");
  const definition = defineTool({ name, label: name, description: "", parameters: { ...schema }, execute });
  return checkArguments({ definition, origin: "foreign" }, args);
}

// Without "pattern" both parts of the oneOf accept "a", and exactly one may. The id passes only
// because oneOf is dropped as well.
test("a server's patterns are left to it, and the rest of its schema is checked", async () => {
  await check("mcp__server__tool", { text: ENDLESS, id: "a" });
  await expect(check("mcp__server__tool", { text: 1 })).rejects.toThrow("text: must be string");
});

test("an extension's patterns are checked, but not for ever", async () => {
  await expect(check("tool", { text: "b" })).rejects.toThrow("must match pattern");
  await expect(check("tool", { text: ENDLESS })).rejects.toThrow("too long to check");
});

// The reference cannot be resolved, so compiling throws; for a server's tool that yields a check
// that finds nothing.
test("a server's tool whose schema cannot be read here is still called", async () => {
  const definition = { ...createEditToolDefinition("/"), name: "mcp__a__b", parameters: { $ref: "elsewhere.json" } };
  await checkArguments({ definition, origin: "foreign" }, {});
});

test("a required argument with a default may be left out where a server fills it in", async () => {
  const schema = { properties: { scale: { default: "css" }, path: {} }, required: ["scale", "path"] };
  await check("mcp__a__b", { path: "a" }, schema);
  // Both arguments are missing, but only path, which has no default, is reported.
  await expect(check("mcp__a__b", {}, schema)).rejects.toThrow(/again:\n- the arguments: .*'path'$/);
  await expect(check("tool", { path: "a" }, schema)).rejects.toThrow("'scale'");
});

// Written out at each reference, the definition would come to 400 × 400 = 160,000 fields. "$async"
// is overridden, so the missing id is still reported.
test("a server's schema cannot hold the event loop, nor put off its check", async () => {
  const fields = (field: object) => Object.fromEntries(Array.from({ length: 400 }, (_, at) => [`f${at}`, field]));
  const $defs = { wide: { properties: fields({ type: "string" }) } };
  await check("mcp__a__b", {}, { $defs, properties: fields({ $ref: "#/$defs/wide" }) });
  await expect(check("mcp__a__b", {}, { $async: true, required: ["id"] })).rejects.toThrow("required property 'id'");
});

// "constructor" exists on every plain object's prototype, so it is found unknown only because the
// lookup takes own properties. "description" passes as a remark.
test("our own tools refuse an argument that they do not have, but for a remark, and name those that they have", async () => {
  const args = {
    path: "a",
    description: "Rename a",
    constructor: 1,
    edits: [{ oldText: "a", newText: "b", replace_all: true }],
  };
  await expect(checkArguments({ definition: createEditToolDefinition("/"), origin: "built-in" }, args)).rejects.toThrow(
    "- constructor: There is no such argument; there are path, edits\n- edits/0/replace_all: There is no such argument; there are oldText, newText",
  );
});
