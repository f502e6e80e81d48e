/*
 * Checks an ImageStore whose limit of 8 counts base64 characters. The first test gives it no
 * session entries, so an image that was dropped stays gone and the order of dropping can be seen.
 * The second starts with an empty store, so each lookup has to go through the entries of an
 * in-memory session.
 */
import { SessionManager } from "@tolvan-ai/cli";
import { expect, test } from "vitest";
import { ImageStore } from "./image-store";

const image = (data: string) => ({ mimeType: "image/png", data });
const part = (data: string) => ({ type: "image" as const, ...image(data) });

test("drops the least recently used images for space, but never the newest", () => {
  const store = new ImageStore(8, () => []);
  const put = (callId: string, data: string) => store.put({ kind: "tool", callId, index: 0 }, image(data));
  const kept = (...callIds: string[]) => callIds.filter((callId) => store.get(`t:0:${callId}`));

  // Putting "b" twice replaces it, so the store holds 4 + 4 characters, not 12.
  expect([put("a", "AAAA").bytes, put("b", "AAA=").bytes, put("b", "AA==").bytes]).toEqual([3, 2, 1]);
  // Reading "a" makes it the newest, so "b" is the one to go when "c" brings the total to 12.
  store.get("t:0:a");
  put("c", "AAAA");
  expect(kept("a", "b", "c")).toEqual(["a", "c"]);
  // Twelve characters exceed the limit even alone; both others go, and the loop stops at the image
  // just put.
  put("large", "A".repeat(12));
  expect(kept("a", "c", "large")).toEqual(["large"]);
});

test.each([
  ["u:1:5", "BBBB"],
  ["t:0:c1", "CCCC"],
  ["t:1:c1", undefined],
  ["u:2:5", undefined],
  ["u:00001:5", undefined],
  ["u:0:five", undefined],
  ["c:0:5", undefined],
])("finds %s again in the session's entries", (id, data) => {
  const manager = SessionManager.inMemory("/");
  const svg = { ...part("DDDD"), mimeType: "image/svg+xml" };
  const result = { role: "toolResult" as const, toolCallId: "c1", toolName: "read", isError: false, timestamp: 6 };
  manager.append({
    type: "message",
    message: { role: "user", timestamp: 5, content: [part("AAAA"), { type: "text", text: "and" }, part("BBBB")] },
  });
  manager.append({ type: "message", message: { ...result, content: [part("CCCC"), svg] } });
  expect(new ImageStore(8, () => manager.getEntries()).get(id)?.data).toBe(data);
});
