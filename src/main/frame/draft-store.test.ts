/*
 * Checks on a folder on disk in which order a flush writes and removes the files of a replaced
 * draft.
 */
import { readdirSync } from "node:fs";
import { expect, test } from "vitest";
import { tempFolder } from "../../testing/folders";
import { DraftStore } from "./draft-store";

test("a draft that moves to another file is on the disk at every moment", () => {
  const folder = tempFolder();
  const store = new DraftStore(folder, (error) => expect.unreachable(String(error)));
  const draft = { kind: "text", sessionId: "s", text: "Long thoughts" } as const;
  store.leave(draft);
  store.flush();
  const before = readdirSync(folder);

  store.forget("s");
  let atTheWrite: string[] = [];
  // Called within the flush, as the new draft becomes JSON: the old file must still be listed,
  // since removals follow writes.
  const toJSON = () => {
    atTheWrite = readdirSync(folder);
    return draft;
  };
  store.leave(Object.assign({ toJSON }, draft));
  store.flush();
  expect(atTheWrite).toEqual(before);
  expect(readdirSync(folder)).toHaveLength(1);
});
