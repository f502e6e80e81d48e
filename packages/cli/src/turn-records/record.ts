// What the session file keeps of the files that a turn changed.
import { Type } from "@sinclair/typebox";
import { Value } from "@sinclair/typebox/value";
import type { FileVersion } from "../api/records";

export const TURN_FILES_ENTRY = "tolvan.turn-files";
export const TURN_UNDO_ENTRY = "tolvan.turn-undo";

export interface FileChange {
  readonly path: string;
  readonly before: FileVersion;
  readonly after: FileVersion;
  readonly additions: number;
  readonly deletions: number;
}

export interface TurnRecord {
  readonly turnId: string;
  /** As the record says it: one from an imported file may name any folder. */
  readonly snapshotDir: string | undefined;
  readonly files: readonly FileChange[];
}

/** As much of a session's entry as is read here. */
interface StoredEntry {
  readonly type: string;
  readonly customType?: string;
  readonly data?: unknown;
}

export const VersionSchema = Type.Union([
  Type.Object({ kind: Type.Literal("missing") }),
  Type.Object({ kind: Type.Literal("too-large") }),
  Type.Object({
    kind: Type.Literal("snapshot"),
    sha256: Type.String({ pattern: "^[0-9a-f]{64}$" }),
    mode: Type.Optional(Type.Integer({ minimum: 0, maximum: 0o777 })),
  }),
]);
const Files = Type.Object({
  files: Type.Array(
    Type.Object({
      path: Type.String(),
      before: VersionSchema,
      after: VersionSchema,
      additions: Type.Number(),
      deletions: Type.Number(),
    }),
  ),
});
const Folder = Type.Object({ snapshotDir: Type.String() });
const Turn = Type.Object({ turnId: Type.String() });

/**
 * Reads which files a turn changed. A record for every entry of its type, a damaged one too: the page pairs entries and
 * records by their order.
 */
export function readTurnRecord(entry: StoredEntry): TurnRecord | undefined {
  if (entry.type !== "custom" || entry.customType !== TURN_FILES_ENTRY) return undefined;
  const { data } = entry;
  return {
    turnId: Value.Check(Turn, data) ? data.turnId : "",
    snapshotDir: Value.Check(Folder, data) ? data.snapshotDir : undefined,
    files: Value.Check(Files, data) ? data.files : [],
  };
}

export function readUndoneTurnId(entry: StoredEntry): string | undefined {
  if (entry.type !== "custom" || entry.customType !== TURN_UNDO_ENTRY) return undefined;
  return Value.Check(Turn, entry.data) ? entry.data.turnId : undefined;
}
