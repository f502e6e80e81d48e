// Downloads. Each goes into a folder of the profile while the user says where it belongs, and is moved there when whole.
import { randomUUID } from "node:crypto";
import { copyFile, rename, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { errorCode, errorMessage, whenFree } from "@tolvan-ai/base";
import { type Deferred, deferred } from "../deferred";
import type { Session } from "../engine";
import { logAs } from "../failures";

export interface DownloadOptions {
  readonly folder: string;
  /** Null: nowhere. */
  askWhere(frameId: string, suggestedName: string): Promise<string | null>;
  onFailure(name: string, detail: string): void;
}

/** What is there is replaced only by the whole file. */
async function move(from: string, to: string): Promise<void> {
  try {
    await whenFree(() => rename(from, to));
  } catch (error) {
    // A rename cannot cross file systems. The copy therefore goes into the target's own folder
    // first, where a second rename can put it in place in one step.
    if (errorCode(error) !== "EXDEV") throw error;
    const part = join(dirname(to), `.${randomUUID()}.part`);
    await copyFile(from, part)
      .then(() => whenFree(() => rename(part, to)))
      .finally(() => rm(part, { force: true }));
  }
}

export async function serveDownloads(
  browser: Session,
  { folder, askWhere, onFailure }: DownloadOptions,
): Promise<void> {
  /** True when whole. */
  const ends = new Map<string, Deferred<boolean>>();

  async function save(guid: string, frameId: string, name: string): Promise<void> {
    const end = deferred<boolean>();
    // Entered before the question is asked: the download may end while the user still chooses, and
    // the deferred keeps the outcome until then.
    ends.set(guid, end);
    const path = await askWhere(frameId, name);
    // A cancelled download normally ends through its progress event. If the command fails, no such
    // event may come, so the wait is ended here.
    if (path === null) browser.send("Browser.cancelDownload", { guid }).catch(() => end.resolve(false));
    const whole = await end.promise;
    ends.delete(guid);
    const file = join(folder, guid);
    if (path !== null && !whole) onFailure(basename(path), "");
    if (path !== null && whole)
      await move(file, path).catch((error: unknown) => onFailure(basename(path), errorMessage(error)));
    // Runs for saved, failed and cancelled downloads alike. After a rename the file is already
    // gone, which `force` accepts.
    await rm(file, { force: true });
  }

  browser.on("Browser.downloadWillBegin", ({ guid, frameId, suggestedFilename }) => {
    // A suggested name such as "../../a.txt" is cut down to "a.txt", so it cannot point to another
    // folder.
    save(guid, frameId, basename(suggestedFilename)).catch(logAs("Failed to save a download"));
  });
  browser.on("Browser.downloadProgress", ({ guid, state }) => {
    if (state !== "inProgress") ends.get(guid)?.resolve(state === "completed");
  });
  browser.on("ended", () => {
    // No more progress will be reported, so every save still waiting goes on as not whole.
    for (const end of ends.values()) end.resolve(false);
  });
  // Has to come before downloads are switched on, or it could delete a new one.
  await rm(folder, { recursive: true, force: true }); // what an earlier run has left unfinished
  // With "allowAndName" the engine names each file by its guid, which is how `save` finds it.
  await browser.send("Browser.setDownloadBehavior", {
    behavior: "allowAndName",
    downloadPath: folder,
    eventsEnabled: true,
  });
}
