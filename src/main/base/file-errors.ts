import { errorCode } from "@tolvan-ai/ai";

/** Whether a file system call failed because nothing is at the path, or a file stands where a folder of it should. */
export function isMissing(error: unknown): boolean {
  return errorCode(error) === "ENOENT" || errorCode(error) === "ENOTDIR";
}
