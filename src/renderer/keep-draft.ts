import type { KeptDraft } from "../shared/ipc";
import { request } from "./request";

/** Gives unfinished work into the main process's keeping, where it outlasts this window. */
export function keepDraft(draft: KeptDraft): void {
  request("drafts.keep", { draft }).catch((error: unknown) => console.error("A draft was not kept", error));
}
