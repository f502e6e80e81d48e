// The language servers that a project names in its ".lsp.json".
import { join } from "node:path";
import { Type } from "@sinclair/typebox";
import { Value } from "@sinclair/typebox/value";
import { errorMessage, isMissing, parseJson, readTextFile } from "@tolvan-ai/base";

/**
 * Both the error for a missing file and the one for a wrong layout end with this, so that the
 * reader can write the file from the message alone.
 */
const LAYOUT = '{"servers": {"<name>": {"command": "…", "args": ["…"], "extensions": [".ts"]}}}';

const File = Type.Object({
  servers: Type.Record(
    Type.String(),
    Type.Object({
      command: Type.String({ minLength: 1 }),
      args: Type.Optional(Type.Array(Type.String())),
      extensions: Type.Array(Type.String()),
    }),
  ),
});

export interface ServerConfig {
  readonly name: string;
  readonly command: string;
  readonly args: readonly string[];
  /** In lower case, each with its dot. */
  readonly extensions: readonly string[];
}

/**
 * Reads the file anew at each call, so an edit counts from the next call on. Any failure becomes
 * an error that names .lsp.json.
 */
export async function readServers(project: string): Promise<ServerConfig[]> {
  const file = await readTextFile(join(project, ".lsp.json"))
    .then(parseJson)
    .catch((error) => {
      // Reading and parsing share this handler, so a missing file has to be told apart from a
      // broken one here.
      if (isMissing(error)) throw new Error(`This project has no .lsp.json. The user can write one: ${LAYOUT}`);
      throw new Error(`.lsp.json cannot be read: ${errorMessage(error)}`);
    });
  if (!Value.Check(File, file)) throw new Error(`.lsp.json must have this layout: ${LAYOUT}`);
  // The pattern also matches where there is no dot, so "ts", ".ts" and ".TS" all become ".ts".
  return Object.entries(file.servers).map(([name, { command, args = [], extensions }]) => ({
    name,
    command,
    args,
    extensions: extensions.map((extension) => extension.toLowerCase().replace(/^\.?/, ".")),
  }));
}
