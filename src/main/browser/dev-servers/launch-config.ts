// Reads the file in which a project names its development servers.
import { join } from "node:path";
import { Type } from "@sinclair/typebox";
import { Value } from "@sinclair/typebox/value";
import { errorMessage, readStoredText } from "@tolvan-ai/base";
import type { DevServerConfig, LaunchFileState } from "../../../shared/dev-servers";

const ServerSchema = Type.Object({
  name: Type.String({ minLength: 1, maxLength: 100 }),
  command: Type.String({ minLength: 1, maxLength: 4_000 }),
  port: Type.Integer({ minimum: 1, maximum: 65_535 }),
  path: Type.Optional(Type.String({ pattern: "^/", maxLength: 2_000 })),
});
const LaunchSchema = Type.Object({ servers: Type.Array(ServerSchema, { maxItems: 50 }) });

/**
 * `servers` is empty unless `file` is "loaded": one bad entry discards the whole list.
 */
export interface LaunchRead {
  readonly file: LaunchFileState;
  readonly servers: readonly DevServerConfig[];
}

export const NO_LAUNCH_FILE: LaunchRead = { file: { kind: "missing" }, servers: [] };

export function launchPath(folder: string): string {
  return join(folder, ".tolvan", "launch.json");
}

export async function readLaunchFile(folder: string): Promise<LaunchRead> {
  const text = await readStoredText(launchPath(folder));
  return text === undefined ? NO_LAUNCH_FILE : parseLaunch(text);
}

function invalid(error: string): LaunchRead {
  return { file: { kind: "invalid", error }, servers: [] };
}

/**
 * Does not throw on bad text: each failure comes back as an "invalid" file with its reason.
 */
export function parseLaunch(text: string): LaunchRead {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch (error) {
    return invalid(errorMessage(error));
  }
  if (!Value.Check(LaunchSchema, value)) {
    const fault = Value.Errors(LaunchSchema, value).First();
    // Only the first fault is told, as in "/servers/0/port" and what is wrong there. A fault in
    // the outermost value has an empty path, shown as "/".
    return invalid(fault ? `${fault.path || "/"} ${fault.message}` : "It does not match the expected shape.");
  }
  // Copies the known keys alone, since the schema lets others pass.
  const servers = value.servers.map(({ name, command, port, path = "/" }) => ({ name, command, port, path }));
  // Runs are kept by name, so names must differ. For web, web the second has index 1 but is first
  // found at 0, and is reported.
  const twice = servers.find(({ name }, index) => servers.findIndex((other) => other.name === name) < index);
  return twice ? invalid(`Two servers are named "${twice.name}".`) : { file: { kind: "loaded" }, servers };
}
