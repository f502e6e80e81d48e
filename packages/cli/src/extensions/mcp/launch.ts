// How to reach a configured server, with "${NAME}" read from the environment.
import { resolve } from "node:path";
import { isRecord, MAX_TIMER_MS, ownValue, UserError } from "@tolvan-ai/base";
import type { ExtensionContext } from "../../api/extension-context";
import { expandHome } from "../../environment";
import type { ConfiguredServer, McpServerSpec } from "./config";

export interface Launch {
  spec: McpServerSpec;
  cwd: string;
  proxy: string | undefined;
  startupTimeoutMs: number;
  /** For each call; a server that reports progress starts it anew. */
  timeoutMs: number;
  /** For a server that does not register clients by itself. */
  oauth: {
    clientId?: string | undefined;
    clientSecret?: string | undefined;
    scope?: string | undefined;
    callbackPort: number;
  };
  /** What must not reach the log or a message. */
  secrets: string[];
}

const SECRET_NAME = /key|token|secret|passw|auth|credential|cookie/i;

/**
 * Zero, a negative number, NaN and anything that is not a number give way to `otherwise`. A larger
 * value is cut to what a timer can hold, so Infinity becomes MAX_TIMER_MS.
 */
function positive(value: unknown, otherwise: number): number {
  return typeof value === "number" && value > 0 ? Math.min(value, MAX_TIMER_MS) : otherwise;
}

/**
 * Reads the environment and the settings at each call, so a reconnection sees a proxy that changed
 * since. Throws a UserError at the first variable that is not set, before any process or request
 * is begun.
 */
export function launchOf(
  { server, entry }: ConfiguredServer,
  { cwd: sessionFolder, settingsManager }: Pick<ExtensionContext, "cwd" | "settingsManager">,
): Launch {
  const secrets: string[] = [];
  // Collects by name, not by content. The scheme is cut off, so that "Bearer abc" under
  // "Authorization" yields "abc", which is then also found where it stands without the scheme.
  const note = (name: string, value: string) => {
    if (SECRET_NAME.test(name)) secrets.push(value.replace(/^(Bearer|Basic) /i, ""));
    return value;
  };
  // The value is noted under the variable's own name too: `${API_TOKEN}` counts as a secret even
  // in a URL or an argument, which have no telling name. A variable that is set but empty is
  // accepted.
  const expand = (text: string) =>
    text.replace(/\$\{(\w+)\}/g, (_whole, name: string) => {
      const value = ownValue(process.env, name);
      if (value === undefined) throw new UserError({ key: "failure.variableUnset", values: { name } });
      return note(name, value);
    });
  const expandAll = (record: Record<string, string>) =>
    Object.fromEntries(Object.entries(record).map(([name, value]) => [name, note(name, expand(value))]));
  const optional = (record: unknown, name: string) =>
    isRecord(record) && typeof record[name] === "string" ? note(name, expand(record[name])) : undefined;

  const { spec } = server;
  const { oauth } = entry;
  // Expanding these fields is what fills `secrets`, so the array is complete only once the whole
  // object has been built.
  return {
    spec:
      spec.kind === "http"
        ? { kind: "http", url: expand(spec.url), headers: expandAll(spec.headers) }
        : {
            kind: "stdio",
            command: expandHome(expand(spec.command)),
            args: spec.args.map(expand),
            env: expandAll(spec.env),
          },
    cwd: resolve(sessionFolder, expandHome(optional(entry, "cwd") ?? ".")),
    proxy: settingsManager.getRequestSettings().proxy,
    startupTimeoutMs: positive(entry["startupTimeoutMs"], 60_000),
    timeoutMs: positive(entry["timeoutMs"], 600_000),
    oauth: {
      clientId: optional(oauth, "clientId"),
      clientSecret: optional(oauth, "clientSecret"),
      scope: optional(oauth, "scope"),
      callbackPort: positive(isRecord(oauth) && oauth["callbackPort"], 0),
    },
    secrets,
  };
}
