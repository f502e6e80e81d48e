// The files of a session's folder.

import { Type } from "@sinclair/typebox";
import type { ComparisonView } from "../changes";
import {
  type CompletionHit,
  type EditorInfo,
  type FileView,
  type FolderListing,
  SAVE_LIMIT,
  type SaveResult,
} from "../files";
import {
  FilePath,
  FolderPath,
  Id,
  matching,
  oneOf,
  orNull,
  request,
  SessionId,
  text,
  variant,
  WorkspaceId,
  whole,
  YesNo,
} from "../schema";
import { ChangeScopeSchema } from "./git";

/**
 * The session comes along because a file's path is relative to that session's folder.
 */
const FileRef = { ...SessionId, path: FilePath };
/**
 * Lines count from 1. A target without lines is sent as null, not as a range starting at 0.
 */
const LineRangeSchema = Type.Object({ start: whole(1), end: whole(1) });
const ComparisonSourceSchema = Type.Union([
  variant("git", { scope: ChangeScopeSchema }),
  variant("turn", { turnId: Id }),
  variant("session", {}),
]);
/**
 * May be empty, so a search or completion can be asked for before anything is typed.
 */
const Query = text(0, 300);

/**
 * For "files.write", `base` is 64 hexadecimal digits or null, and the answer is either "saved"
 * with a new hash or "changed". A null here differs from the null `hash` of a FileView, which
 * marks a text that cannot be saved. "files.list" and "files.openInEditor" take a FolderPath, the
 * others that name a path a FilePath.
 */
export const filesRequests = {
  "files.list": request({ ...SessionId, path: FolderPath }).answers<FolderListing>(),
  "files.read": request({ ...FileRef, head: YesNo }).answers<FileView>(),
  "files.search": request({ ...SessionId, query: Query }).answers<readonly string[]>(),
  "files.open": request({ ...FileRef, lines: orNull(LineRangeSchema) }),
  "files.openComparison": request({
    ...FileRef,
    source: ComparisonSourceSchema,
    fromFolder: Type.Optional(YesNo),
    edit: Type.Optional(YesNo),
  }),
  "files.comparison": request(FileRef).answers<ComparisonView>(),
  "files.comparisonMode": request({ ...FileRef, mode: oneOf(["file", "comparison"]) }),
  "files.write": request({
    ...FileRef,
    text: text(0, SAVE_LIMIT),
    /** Null for a file that is gone. */
    base: orNull(matching("^[0-9a-f]{64}$")),
  }).answers<SaveResult>(),
  "files.copyPath": request(FileRef),
  "files.reveal": request(FileRef),
  "files.editor": request(SessionId).answers<EditorInfo>(),
  "files.openInEditor": request({
    ...SessionId,
    path: FolderPath,
    line: orNull(whole(1)),
    root: oneOf(["folder", "repository"]),
  }),
  "files.openDefault": request(FileRef),
  "files.complete": request({
    scope: Type.Union([variant("session", SessionId), variant("workspace", WorkspaceId)]),
    query: Query,
  }).answers<readonly CompletionHit[]>(),
};
