/*
 * Checks both forms of the atomic write through one table, looking at what is left on disk:
 * content, mode, links and temporary files. Content comes as a string, a buffer, an array or a
 * generator, and the generators also serve to make a write fail halfway.
 */
import { spawnSync } from "node:child_process";
import { chmodSync, existsSync, lstatSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, test } from "vitest";
import { tempFolder } from "../../../src/testing/folders";
import { writeFileAtomic, writeFileAtomicSync } from "./write-file";

const facts = (file: string) => [readFileSync(file, "utf8"), statSync(file).mode & 0o777];

describe.each<[string, typeof writeFileAtomic]>([
  ["waiting", writeFileAtomic],
  ["at once", async (...args) => writeFileAtomicSync(...args)],
])("replacing a file %s", (_, write) => {
  test("keeps a link and the mode, and makes a new file private", async () => {
    const folder = tempFolder({ real: "old" });
    const [real, link, fresh] = [join(folder, "real"), join(folder, "link"), join(folder, "sub/fresh")];
    // Set apart from the making of the file, since a umask such as 022 would turn 666 into 644.
    // The writer has to restore the mode in the same way.
    chmodSync(real, 0o666);
    symlinkSync("real", link);
    await write(link, ["n", "ew"]);
    await write(fresh, Buffer.from("bytes"));
    expect([lstatSync(link).isSymbolicLink(), ...facts(real), ...facts(fresh)]).toEqual([
      true,
      "new",
      0o666,
      "bytes",
      0o600,
    ]);
  });

  test("does not write through a link to nothing, nor through one that is to be replaced", async () => {
    const folder = tempFolder({ real: "old" });
    symlinkSync("nothing", join(folder, "dangling"));
    symlinkSync("real", join(folder, "link"));
    await write(join(folder, "dangling"), "new");
    await write(join(folder, "link"), "new", { replaceLink: true });
    expect(existsSync(join(folder, "nothing"))).toBe(false);
    expect(["real", "link", "dangling"].map((name) => facts(join(folder, name))[0])).toEqual(["old", "new", "new"]);
  });

  test("removes what a killed writer left in the folder, and nothing else", async () => {
    // The first name carries the id of this running process, so it may belong to a write under
    // way; the second lacks the id and the random part.
    const kept = [`.${process.pid}-0123456789ab.tmp`, "c.tmp", "file"];
    // `spawnSync` returns after the program has exited, which gives the id of a writer that has
    // ended.
    const ended = spawnSync(process.execPath, ["-v"]).pid;
    const folder = tempFolder(Object.fromEntries([`.${ended}-0123456789ab.tmp`, ...kept].map((name) => [name, ""])));
    await write(join(folder, "file"), "new");
    // The write does not wait for the sweep, so the folder is polled.
    await expect.poll(() => readdirSync(folder).sort()).toEqual(kept);
  });

  test("a failure leaves the old file and nothing beside it, and names no other file", async () => {
    const folder = tempFolder({ file: "old" });
    // The temporary file exists by the time this throws, so its removal is tested too.
    function* failing() {
      yield "half";
      throw new Error("No more.");
    }
    await expect(write(join(folder, "file"), failing())).rejects.toThrow("No more.");
    expect([readdirSync(folder), readFileSync(join(folder, "file"), "utf8")]).toEqual([["file"], "old"]);

    // With the folder gone, the rename fails, and the system's message would name the temporary
    // file if the target's path were not put in its place.
    function* pulledAway() {
      yield "half";
      rmSync(folder, { recursive: true });
    }
    await expect(write(join(folder, "new"), pulledAway())).rejects.toThrow(`rename '${join(folder, "new")}'`);
  });

  test("takes a name as long as a name can be", async () => {
    const folder = tempFolder();
    // Each character takes three bytes in UTF-8, 255 in all, so a temporary name built from this
    // one would be too long.
    await write(join(folder, "字".repeat(85)), "new");
    expect(readdirSync(folder)).toEqual(["字".repeat(85)]);
  });
});
