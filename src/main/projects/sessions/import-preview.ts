// A look into a session file before it is imported.
import { MAX_FILE_BYTES, readTextFile, tryParseJson, UserError } from "@tolvan-ai/base";
import type { ImportPreview } from "../../../shared/workspaces";
import { field, stringField } from "../../base/fields";

/** What the user is told of a picked file before it is imported. */
export async function previewImport(file: string): Promise<ImportPreview> {
  let messages = 0;
  let cwd: string | null = null;
  const lines = (await readTextFile(file, MAX_FILE_BYTES)).split("\n").map((line) => line.trim());
  for (const line of lines.filter((each) => each !== "")) {
    const entry = tryParseJson(line);
    if (entry === undefined) throw new UserError({ key: "failure.notSessionLine", values: { file } });
    const type = field(entry, "type");
    if (type === "session") cwd = stringField(entry, "cwd") ?? cwd;
    if (type === "message" && field(field(entry, "message"), "role") !== "system") messages += 1;
  }
  return { file, messages, cwd };
}
