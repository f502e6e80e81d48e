/*
 * Has the unzip program read the archive back, and looks at the bytes directly where its output
 * depends on a code page.
 */
import { execFileSync } from "node:child_process";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { tempFolder } from "../../testing/folders";
import { zipArchive } from "./zip";

test("another program reads the names, the time and the texts back", async () => {
  const entries = [
    { name: "报告.md", text: "坏了\n".repeat(1000) },
    { name: "empty", text: "" },
    { name: "last.json", text: "{}" },
  ];
  const file = join(tempFolder(), "a.zip");
  // Month 2 is March, and seconds are stored halved: 59 becomes 29, which reads back as 58.
  const archive = await zipArchive(entries, new Date(2024, 2, 2, 13, 45, 59));
  writeFileSync(file, archive);
  const unzip = (...args: string[]) => String(execFileSync("unzip", args));
  // It shows the names of an archive "made by MS-DOS" in a code page of that system, whatever their flag says.
  expect(unzip("-Z1", file)).toMatch(/^.+\.md\nempty\nlast\.json\n$/);
  // The flags stand at byte 6 of the local header and the name at byte 30; two characters of three
  // bytes each and ".md" make nine.
  expect([archive.readUInt16LE(6), archive.toString("utf8", 30, 39)]).toEqual([0x0800, "报告.md"]);
  expect(unzip("-ZT", file)).toContain("20240302.134558");
  expect(unzip("-p", file)).toBe(entries.map(({ text }) => text).join(""));
});

test("what does not fit its field fails, instead of making a damaged archive", async () => {
  // A name's length has two bytes, which hold at most 65,535.
  await expect(zipArchive([{ name: "n".repeat(65_536), text: "" }], new Date())).rejects.toThrow(RangeError);
  // The year alone gives (2108 - 1980) * 512 = 65,536, one more than the date's two bytes hold.
  await expect(zipArchive([{ name: "n", text: "" }], new Date(2108, 0))).rejects.toThrow(RangeError);
});
