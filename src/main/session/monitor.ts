// What a session's extensions and background commands show beside the conversation, as plain text.
import type { BackgroundCommandRecord } from "@tolvan-ai/cli";
import { plainText } from "../../shared/plain-text";
import type { BackgroundCommand } from "../../shared/session";

/** One line without escape sequences; null when nothing is left of it. */
export function statusText(text: string | undefined): string | null {
  return (
    plainText(text ?? "")
      .replace(/[\r\n\t ]+/g, " ")
      .trim() || null
  );
}

export function widgetLines(lines: readonly string[] | undefined): string[] | null {
  return lines?.map(plainText) ?? null;
}

export function summarizeCommand(record: BackgroundCommandRecord): BackgroundCommand {
  const { id, command, shell, status, exitCode, startedAt, endedAt = null, error = null } = record;
  return { id, command, shell, status, exitCode, startedAt, endedAt, error };
}
