// Which tools a session has, whose they are, and which of them the model is told about.
import { KindGuard } from "@sinclair/typebox";
import type { ToolDeclaration } from "@tolvan-ai/ai";
import { isRecord } from "@tolvan-ai/base";
import type { ToolDefinition } from "../api/tool-definition";
import { DEFAULT_TOOLS, type SettingsManager } from "../settings";

export interface Tool {
  readonly definition: ToolDefinition;
  /** "built-in" works on this computer; only what is "foreign" is not taken at its word. */
  readonly origin: "built-in" | "application" | "foreign";
}

export interface ToolChoice {
  /** One with a built-in's name replaces it everywhere. */
  readonly customTools?: readonly ToolDefinition[] | undefined;
  readonly excludeTools?: readonly string[] | undefined;
  /** The session has these and no others. */
  readonly tools?: readonly string[] | undefined;
}

interface ToolboxOptions extends ToolChoice {
  readonly builtIn: readonly ToolDefinition[];
  readonly settingsManager: SettingsManager;
  extensionTools(): { definition: ToolDefinition; own: boolean }[];
}

export const SCRIPT_TOOL = "codemode";
export const SEARCH_TOOL = "tool_search";

export function isReadOnly({ definition, origin }: Tool): boolean {
  return origin !== "foreign" && definition.annotations?.readOnlyHint === true;
}

/** A choice of texts becomes an enum: models follow that better, and some providers refuse "const". */
function plainSchema(_key: string, schema: unknown): unknown {
  // OpenAI refuses a list that does not say of what.
  if (isRecord(schema) && [schema["type"]].flat().includes("array") && !schema["items"])
    return { ...schema, items: {} };
  if (!KindGuard.IsUnion(schema) || !schema.anyOf.every(KindGuard.IsLiteralString)) return schema;
  const { anyOf, ...rest } = schema;
  return { ...rest, type: "string", enum: anyOf.map((choice) => choice["const"]) };
}

/**
 * Providers refuse a whole request for one tool whose arguments are not plainly an object with properties. A choice
 * between several objects is declared as one that has the properties of all; the check of each call still tells them
 * apart.
 */
function declaredSchema(parameters: object): object {
  const { $schema: _draft, anyOf, oneOf, allOf, ...rest } = JSON.parse(JSON.stringify(parameters, plainSchema));
  const forms = new Map<string, unknown[]>();
  for (const part of [anyOf, oneOf, allOf, rest].flat()) {
    const properties = isRecord(part) && isRecord(part["properties"]) ? part["properties"] : {};
    for (const [name, form] of Object.entries(properties)) {
      const all = forms.get(name) ?? [];
      all.push(form);
      forms.set(name, all);
    }
  }
  const properties = Object.fromEntries([...forms].map(([name, all]) => [name, anyForm(all)]));
  return { ...rest, type: "object", properties };
}

/** The objects of a choice often tell their kind by one argument, with another text in each. */
function anyForm(forms: readonly unknown[]): unknown {
  const different = [...new Map(forms.map((form) => [JSON.stringify(form), form])).values()];
  if (different.length === 1) return different[0];
  const texts = different.flatMap((form) => (isRecord(form) ? (form["enum"] ?? form["const"]) : undefined));
  return texts.every((text) => typeof text === "string")
    ? { type: "string", enum: [...new Set(texts)] }
    : { anyOf: different };
}

export function declarationOf({ definition: { name, description, parameters } }: Tool): ToolDeclaration {
  return { name, description, parameters: declaredSchema(parameters) };
}

export class Toolbox {
  /** What extensions switched on or off; tools that come later start as they would have. */
  private switched = new Map<string, boolean>();

  constructor(private readonly options: ToolboxOptions) {}

  all(): Tool[] {
    const { builtIn, extensionTools, customTools = [], excludeTools = [], tools } = this.options;
    const byName = new Map<string, Tool>();
    const add = (definition: ToolDefinition, origin: Tool["origin"]) =>
      byName.set(definition.name, { definition, origin });
    for (const definition of builtIn) add(definition, "built-in");
    for (const { definition, own } of extensionTools()) {
      // Our own extension registers the tools of MCP servers, but it is the servers that describe them.
      add(definition, own && !definition.name.startsWith("mcp__") ? "application" : "foreign");
    }
    for (const definition of customTools) add(definition, "application");
    const offered = (name: string) => !excludeTools.includes(name) && (tools?.includes(name) ?? true);
    return [...byName.values()].filter((tool) => offered(tool.definition.name));
  }

  reachable(): Tool[] {
    return this.all().filter((tool) => tool.definition.exposure !== "hidden");
  }

  active(): Tool[] {
    const reachable = this.reachable();
    const isActive = ({ definition }: Tool): boolean => {
      const { companionOf } = definition;
      if (!companionOf) return this.switched.get(definition.name) ?? this.startsActive(definition, reachable);
      return reachable.some((tool) => companionOf.includes(tool.definition.name) && isActive(tool));
    };
    return reachable.filter(isActive);
  }

  /** The active tools; where the settings want scripts only, just those that a script cannot call. */
  declared(): Tool[] {
    const active = this.active();
    const runsScripts = active.some(({ definition }) => definition.name === SCRIPT_TOOL);
    return runsScripts && this.wantsOnlyScripts() ? active.filter(({ definition }) => definition.reservedFor) : active;
  }

  /** The tools that only a script or the tool search leads to. */
  undeclared(): Tool[] {
    const active = new Set(this.activeNames());
    const declared = new Set(this.declared().map(({ definition }) => definition.name));
    return this.reachable().filter(
      ({ definition: { name, exposure = "direct" } }) =>
        !declared.has(name) && (active.has(name) || exposure !== "direct"),
    );
  }

  activate(names: readonly string[]): void {
    for (const name of names) this.switched.set(name, true);
  }

  activeNames(): string[] {
    return this.active().map((tool) => tool.definition.name);
  }

  setActive(names: readonly string[]): void {
    this.switched = new Map(this.all().map(({ definition: { name } }) => [name, names.includes(name)]));
  }

  reset(): void {
    this.switched.clear();
  }

  private wantsOnlyScripts(): boolean {
    return this.options.settingsManager.getSettings().codemode?.mode === "only";
  }

  private startsActive(definition: ToolDefinition, others: readonly Tool[]): boolean {
    const { name, standsInFor = name, exposure = "direct" } = definition;
    const { builtIn, tools, settingsManager } = this.options;
    if (tools) return true;
    const leadsToOthers = name === SCRIPT_TOOL || name === SEARCH_TOOL;
    if (!leadsToOthers && !builtIn.some((tool) => tool.name === name)) return exposure === "direct";
    const defaults: readonly string[] = settingsManager.getDefaultTools() ?? DEFAULT_TOOLS;
    if (!leadsToOthers || defaults.includes(name)) return defaults.includes(name) || defaults.includes(standsInFor);
    // The extension "mcp" switches these two on itself, before its servers have named their tools.
    const needs = ({ definition }: Tool) =>
      !definition.name.startsWith("mcp__") && ["codemode", "deferred"].includes(definition.exposure ?? "direct");
    return this.wantsOnlyScripts() || others.some(needs);
  }
}
