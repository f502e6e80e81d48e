import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  rmdirSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import { tempFolder } from "../../../src/testing/folders";
import { readJsonObject, updateJsonFile, updateJsonFileSync, withFileLock } from "./json-file";

test("waits for another program's lock and builds on what it wrote", async () => {
  const file = join(tempFolder(), "a.json");
  mkdirSync(`${file}.lock`);
  const update = updateJsonFile(file, (content) => Object.assign(content, { ours: 1 }));
  await setImmediate();
  writeFileSync(file, '{"theirs": 1}');
  rmdirSync(`${file}.lock`);
  await update;
  expect(readJsonObject(file)).toEqual({ theirs: 1, ours: 1 });
});

test("takes over a dead program's lock, and keeps a link and the permissions", () => {
  const folder = tempFolder({ "real.json": "{}" });
  const [real, link] = [join(folder, "real.json"), join(folder, "link.json")];
  chmodSync(real, 0o640);
  symlinkSync(real, link);
  mkdirSync(`${link}.lock`);
  utimesSync(`${link}.lock`, 1, 1);
  updateJsonFileSync(link, (content) => Object.assign(content, { a: 1 }));
  expect([lstatSync(link).isSymbolicLink(), statSync(real).mode & 0o777]).toEqual([true, 0o640]);
  expect(readFileSync(real, "utf8")).toBe('{\n  "a": 1\n}\n');
});

test("refuses a value that nobody could clone or write", () => {
  const [open, close] = ["[", "]"].map((bracket) => bracket.repeat(200_000));
  const file = join(tempFolder({ "a.json": `{"a": ${open}${close}}` }), "a.json");
  expect(() => readJsonObject(file)).toThrow("levels deep");
});

test("leaves a lock that another program has taken over", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const file = join(tempFolder(), "a.json");
  await withFileLock(file, async () => {
    utimesSync(`${file}.lock`, 1, 1);
    vi.advanceTimersByTime(10_000);
  });
  expect(existsSync(`${file}.lock`)).toBe(true);
});
