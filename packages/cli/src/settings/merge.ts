/*
 * Combines the user's settings with a project's into one object. The project's keys pass through
 * `USER_ONLY` first, and `overlay` lays what is left over the user's, group by group.
 * `defaultTools` is worked out apart at the end, because its entries may be changes to a list
 * instead of a list.
 */
import { isRecord, ownValue } from "@tolvan-ai/base";
import { RESOURCE_KINDS } from "../shared/resource-kinds";
import type { Settings } from "./schema";

export const DEFAULT_TOOLS: readonly string[] = ["read", "bash", "edit", "write"];

const JOINED_LISTS = new Set<string>(["packages", ...RESOURCE_KINDS]);

/** What a project, even a trusted one, has no say in. */
const USER_ONLY = new Set([
  "sessionDir",
  "httpProxy",
  "enableAnalytics",
  "enableInstallTelemetry",
  "trackingId",
  "deviceId",
  "defaultProjectTrust",
  "permissions",
  "sandbox",
  "tools",
]);

export function mergeSettings(user: Settings, project: Settings): Settings {
  const counted = Object.fromEntries(Object.entries(project).filter(([key]) => !USER_ONLY.has(key)));
  const merged: Settings = overlay(user, counted);
  if (!merged.defaultTools) return merged;
  // With ["-bash"] from the user and ["+grep"] from the project, the defaults become read, edit,
  // write, and then grep joins them.
  return { ...merged, defaultTools: applyTools(applyTools(DEFAULT_TOOLS, user.defaultTools), project.defaultTools) };
}

function overlay(under: Record<string, unknown>, over: Record<string, unknown>): Record<string, unknown> {
  const laid = Object.entries(over).map(([key, value]) => {
    const below = ownValue(under, key);
    if (isRecord(below) && isRecord(value)) return [key, overlay(below, value)];
    if (JOINED_LISTS.has(key) && Array.isArray(below) && Array.isArray(value)) return [key, [...below, ...value]];
    return [key, value];
  });
  return { ...under, ...Object.fromEntries(laid) };
}

/** A list of only "+name" and "-name" changes `base`; any other list replaces it. */
function applyTools(base: readonly string[], list: readonly string[] | undefined): string[] {
  if (!list) return [...base];
  // An empty list counts as a replacement, so [] switches all tools off instead of leaving `base`
  // as it is.
  const onlyChanges = list.length > 0 && list.every((entry) => /^[+-]/.test(entry));
  const tools = new Set(onlyChanges ? base : []);
  for (const entry of list) {
    if (entry.startsWith("-")) tools.delete(entry.slice(1));
    else tools.add(entry.replace(/^\+/, ""));
  }
  return [...tools];
}
