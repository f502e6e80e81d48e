/*
 * Runs the file tools against real temporary folders and checks the text, details and errors that
 * come back, and for writes the bytes left on disk. Most cases build a tool for a fresh folder and
 * go through `callTool`, as small helpers fill in the usual arguments. Edits are also held against
 * the approval diff, which has to agree with the call. The last tests cover what surrounds the
 * tools: foreign hosts, the sandbox's judgement, a full disk simulated by a process limit, and a
 * glob that backtracks without end.
 */
import { execFileSync } from "node:child_process";
import { chmodSync, readFileSync, statSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { findProgram, updateJsonFileSync } from "@tolvan-ai/base";
import { Jimp } from "jimp";
import { describe, expect, test } from "vitest";
import { tempFolder } from "../../../../src/testing/folders";
import { stubEnv } from "../../../../src/testing/git";
import { callTool } from "../testing/call-tool";
import {
  approvalDiff,
  createEditToolDefinition,
  createFindToolDefinition,
  createGrepToolDefinition,
  createLsToolDefinition,
  createReadToolDefinition,
  createWriteToolDefinition,
  fitImage,
  formatReadLineRange,
  isOnOtherHost,
  sandboxAction,
} from "./index";

/**
 * `numbered(2)` gives "é1\né2\n". The é takes two bytes but one character, so a page limit that
 * mixed up the two would show. With width 300 a line has 300 characters and, with its line feed,
 * 302 bytes.
 */
const numbered = (count: number, width = 0) =>
  Array.from({ length: count }, (_, at) => `${`é${at + 1}`.padEnd(width, ".")}\n`).join("");

describe("read", () => {
  const read = (content: string | Buffer, args = {}) =>
    callTool(createReadToolDefinition(tempFolder({ f: content })), { path: "@f", ...args });

  // One case for each page limit: 4500 lines against 2000 a page, and about 272,000 bytes against
  // some 50 KB a page.
  test.each([
    ["short lines", numbered(4500)],
    ["long lines", numbered(900, 300)],
  ])("following its notes through %s gives the whole file", async (_name, content) => {
    let whole = "";
    let pages = 0;
    // Goes on as long as a page names a next offset. The note is cut off with the one line feed
    // before it, so the pages must join without a gap or a repeated line.
    for (let offset: string | undefined = "1"; offset; pages++) {
      const { text } = await read(content, { offset: Number(offset) });
      whole += text.replace(/\n\[Showing .*\]$/, "");
      offset = /Use offset=(\d+)/.exec(text)?.[1];
    }
    // Guards the test itself: if everything came in one page, the comparison below would prove
    // nothing about paging.
    expect(pages).toBeGreaterThan(2);
    expect(whole).toBe(content);
  });

  test("only a cut that was not asked for counts as truncation", async () => {
    expect(await read(numbered(9), { offset: 3, limit: 2 })).toEqual(
      expect.not.objectContaining({ details: expect.anything() }),
    );
    // 1 byte for "a", 90,000 for the 30,000 euro signs, 1 for the line feed and 4 for "next" make
    // 90,006. As only euro signs may stand before the note, a cut inside a character would fail.
    const { text, details } = await read(`a${"€".repeat(30_000)}\nnext`);
    expect(text).toMatch(/^a€+\n\n\[Line 1 is cut after 50.0KB.*Use offset=2/);
    expect(details).toMatchObject({ truncation: { truncated: true, totalBytes: 90_006 } });
  });

  test("shows the start of a line of many megabytes, and the first page of as many lines", async () => {
    const size = 20_000_000;
    expect((await read(Buffer.alloc(size, "x"))).text).toMatch(/^x+\n\n\[Line 1 is cut after 50.0KB/);
    // The file has 10,000,000 lines, yet the expected count lies between 8,000,000 and 8,999,999:
    // counting ends early, hence "at least".
    expect((await read(Buffer.alloc(size, "x\n"))).text).toMatch(/Showing lines 1-2000 of at least 8\d{6}\. /);
  });

  test("reads UTF-16, and says why it cannot read something", async () => {
    expect((await read(Buffer.from("\uFEFFgrüß\n", "utf16le"))).text).toBe("grüß\n");
    // In Latin-1 the é is a single byte that is not valid UTF-8. It is shown as U+FFFD with a
    // note, whereas the NUL byte in the next case makes the read fail.
    expect((await read(Buffer.from("né\n", "latin1"))).text).toMatch(/^n\uFFFD\n\n\n\[The file is not UTF-8/);
    await expect(read("a\0b")).rejects.toThrow("@f is a binary file.");
    await expect(read("a\nb", { offset: 3 })).rejects.toThrow("which has 2 lines");
    await expect(read("", { path: "no/file" })).rejects.toThrow(/^Path not found: no\/file$/);
    await expect(read("", { path: "no/file:20:3" })).rejects.toThrow("Read no/file with offset=20.");
    await expect(read("", { path: "no/".repeat(1_300_000) })).rejects.toThrow("which no file has");
    const folder = tempFolder();
    // Opening a pipe that nobody writes to blocks, so the tool has to refuse it by its kind before
    // it opens it for reading.
    execFileSync("mkfifo", [join(folder, "pipe")]);
    await expect(callTool(createReadToolDefinition(folder), { path: "pipe" })).rejects.toThrow("not a regular file");
  });

  test.each(["image/png", "image/jpeg", "image/gif"] as const)("scales a wide %s", async (type) => {
    const { content } = await read(await new Jimp({ width: 4000, height: 20, color: 0xff0000ff }).getBuffer(type));
    const image = await Jimp.fromBuffer(
      Buffer.from(content.find((part) => part.type === "image")?.data ?? "", "base64"),
    );
    expect([image.width, image.height]).toEqual([2000, 10]);
  });

  test("scales a WebP; a damaged image fails a read, but the user's goes as it is", async () => {
    const wide = readFileSync(new URL("./fixtures/wide.webp", import.meta.url));
    const scaled = await fitImage({ type: "image", mimeType: "image/webp", data: wide.toString("base64") });
    expect((await Jimp.fromBuffer(Buffer.from(scaled.data, "base64"))).width).toBe(2000);
    // The first 60 bytes still carry the PNG signature, so the data is taken for an image and
    // fails only when it is decoded.
    const cut = (await new Jimp({ width: 4000, height: 20 }).getBuffer("image/png")).subarray(0, 60);
    await expect(read(cut)).rejects.toThrow("The image is damaged");
    const image = { type: "image" as const, mimeType: "image/png", data: cut.toString("base64") };
    // `toBe` asks for the very same object, not an equal copy.
    expect(await fitImage(image)).toBe(image);
  });

  test("a line range is shown for whatever arguments", () => {
    const cases = [
      [10, 20],
      [10, undefined],
      [undefined, 5],
      ["x", null],
      [-1, 0],
    ];
    // Offset 10 with limit 20 ends at 10 + 20 - 1 = 29. A missing offset counts as 1; values of
    // the wrong type or below 1 give no range.
    expect(cases.map(([offset, limit]) => formatReadLineRange(offset, limit))).toEqual([
      ":10-29",
      ":10",
      ":1-5",
      "",
      "",
    ]);
  });
});

describe("edit", () => {
  const edits = (...pairs: string[][]) => ({
    path: "f",
    edits: pairs.map(([oldText, newText]) => ({ oldText, newText })),
  });

  // `before` and `after` are encoded alike and compared as bytes. In the mixed case "\nd" matches
  // a CR LF and gets one back, while the line feed in "1\n2" follows the bare one after "b". The
  // edits there stand in reverse order of the file, so they also have to be sorted.
  test.each<[string, BufferEncoding, string, string[][], string]>([
    [
      "CR LF and a byte-order mark",
      "utf8",
      "\uFEFFa\r\nb\r\nc\r\n",
      [["a\nb", "x\ny\nz"]],
      "\uFEFFx\r\ny\r\nz\r\nc\r\n",
    ],
    [
      "mixed line endings",
      "utf8",
      "a\r\nb\nc\r\nd",
      [
        ["\nd", "\ne"],
        ["b", "1\n2"],
      ],
      "a\r\n1\n2\nc\r\ne",
    ],
    [
      "dollar signs, and one edit's text from another",
      "utf8",
      "a b",
      [
        ["a", "$& b"],
        ["b", "a"],
      ],
      "$& b a",
    ],
    ["bytes that are not UTF-8", "latin1", "caf\xe9 = 1\xff", [["= 1", "= 2"]], "caf\xe9 = 2\xff"],
    ["UTF-16", "utf16le", "\uFEFFgrüß\r\n", [["üß", "ün\n!"]], "\uFEFFgrün\r\n!\r\n"],
  ])("keeps %s", async (_name, encoding, before, pairs, after) => {
    const folder = tempFolder({ f: Buffer.from(before, encoding) });
    // An unusual mode, so that a file written anew with default permissions would be noticed.
    chmodSync(join(folder, "f"), 0o751);
    await callTool(createEditToolDefinition(folder), edits(...pairs));
    expect(readFileSync(join(folder, "f"))).toEqual(Buffer.from(after, encoding));
    expect(statSync(join(folder, "f")).mode & 0o777).toBe(0o751);
  });

  test.each<[string, string[][], string | RegExp]>([
    [
      "one\nif (x) {\n\treturn 1;\n}\n",
      [
        ["one", "1"],
        ["if (x) {\n  return 1;", ""],
      ],
      "from line 2, is:\nif (x) {\n\treturn 1;",
    ],
    ["a\nb\na\n", [["a", "c"]], "more than once (lines 1, 3)"],
    [
      "abc",
      [
        ["ab", "x"],
        ["bc", "y"],
      ],
      "edits 1 and 2 overlap",
    ],
    [
      "a\nb\na\n",
      [
        ["a", "x"],
        ["b", "x"],
        ["c", "x"],
      ],
      /edit 1 is in f more than once.*\n.*edit 3 is not in f/,
    ],
    ["caf\xe9 au lait", [["au", "à"]], "is not UTF-8"],
  ])("changes nothing in %j and says why", async (content, pairs, reason) => {
    // Written as Latin-1, which makes "caf\xe9" a file that is not UTF-8; the other contents are
    // plain ASCII.
    const folder = tempFolder({ f: Buffer.from(content, "latin1") });
    await expect(callTool(createEditToolDefinition(folder), edits(...pairs))).rejects.toThrow(reason);
    expect(readFileSync(join(folder, "f"), "latin1")).toBe(content);
    // The approval must fail for the same reason as the call, so that no user is asked about an
    // edit that cannot be applied.
    await expect(approvalDiff("edit", edits(...pairs), folder)).rejects.toThrow(reason);
  });

  test("calls side by side all land, also through a link", async () => {
    const folder = tempFolder();
    // The link's target does not exist until the first call writes it. The edits succeed only if
    // they wait for that write, and "1 2" comes out only if link and target share one lock.
    symlinkSync("deep/f", join(folder, "f"));
    const edit = createEditToolDefinition(folder);
    await Promise.all([
      callTool(createWriteToolDefinition(folder), { path: "deep/f", content: "a b" }),
      callTool(edit, edits(["a", "1"])),
      callTool(edit, { ...edits(["b", "2"]), path: "deep/f" }),
    ]);
    expect(readFileSync(join(folder, "deep/f"), "utf8")).toBe("1 2");
  });

  test("the user approves the patch that the call then reports", async () => {
    const folder = tempFolder({ f: "a\n" });
    const patch = await approvalDiff("edit", edits(["a", "b"]), folder);
    expect(patch).toBe("@@ -1,1 +1,1 @@\n-a\n+b\n");
    expect((await callTool(createEditToolDefinition(folder), edits(["a", "b"]))).details).toEqual({ patch });
    // A file that does not exist is compared as empty, hence the old range 0,0.
    expect(await approvalDiff("write", { path: "new", content: "x\n" }, folder)).toContain("@@ -0,0 +1,1 @@\n+x\n");
  });
});

describe("searching", () => {
  // "needle" also stands where a search must not find it: in `.git` and in the ignored `built`
  // folders, at the top and further down.
  const project = () =>
    tempFolder({
      ".gitignore": "built/\n",
      ".git/config": "needle",
      ".hidden.ts": "--needle",
      "built/out.ts": "needle ignored",
      "lib/built/out.ts": "needle ignored",
      "lib/kept.js": "free",
      "@types/a.d": "",
      "src/Main.TS": "one\r\nneedle\r\nthree\r\n",
      "src/deep/long.ts": `needle ${"x".repeat(9000)}\nneedle\nneedle\n`,
    });

  test.each([
    [{ pattern: "*.ts" }, ".hidden.ts\nsrc/Main.TS\nsrc/deep/long.ts"],
    [{ pattern: "*.TS" }, "src/Main.TS"],
    [{ pattern: "src/*" }, "src/Main.TS"],
    [{ pattern: "**/*", path: "built" }, "out.ts"],
    [{ pattern: "*", path: "@types" }, "a.d"],
    [{ pattern: "config" }, "No files found"],
  ])("find %j", async (args, expected) => {
    expect((await callTool(createFindToolDefinition(project()), args)).text).toBe(expected);
  });

  // "$" has to match before a CR LF, and the CR must not reach the output. A glob does not bring
  // ignored files back, and a pattern with leading dashes must not be taken for an option.
  test.each([
    [
      { pattern: "NEEDLE$", ignoreCase: true, glob: "*.TS", context: 1 },
      "src/Main.TS-1- one\nsrc/Main.TS:2: needle\nsrc/Main.TS-3- three",
    ],
    [{ pattern: "ignored", glob: "**/*" }, "No matches found"],
    [{ pattern: "free|ignored", glob: "lib/**" }, "lib/kept.js:1: free"],
    [{ pattern: "--needle" }, ".hidden.ts:1: --needle"],
    [{ pattern: "^needle$", path: "src/Main.TS" }, "Main.TS:2: needle"],
    [{ pattern: "n.edle", literal: true }, "No matches found"],
    [{ pattern: "needle", glob: "*.none" }, "No matches found"],
  ])("grep %j", async (args, expected) => {
    const { text, details } = await callTool(createGrepToolDefinition(project()), args);
    expect([text, details]).toEqual([expected, undefined]);
  });

  test("grep tells its limits and its failures", async () => {
    const grep = createGrepToolDefinition(project());
    const { text, details } = await callTool(grep, { pattern: "needle", path: "src/deep", limit: 2 });
    // The first line is left out because it holds the match cut from over 9000 characters. The
    // file has three matches, so limit 2 is really reached.
    expect(text.split("\n").slice(1)).toEqual([
      "long.ts:2: needle",
      "",
      "[2 matches limit reached. Use limit=4 for more, or refine pattern. Some lines truncated to 500 chars. Use read tool to see full lines]",
    ]);
    expect(details).toEqual({ matchLimitReached: 2, linesTruncated: true });
    await expect(callTool(grep, { pattern: "(" })).rejects.toThrow("unclosed group");
    await expect(callTool(grep, { pattern: "a", path: "gone" })).rejects.toThrow("Path not found: gone");
    await expect(callTool(grep, { pattern: "a" }, { signal: AbortSignal.abort() })).rejects.toThrow(
      "Operation aborted",
    );
  });

  test("ls marks folders and survives a broken link", async () => {
    const folder = tempFolder({ "B/x": "", a: "", d: "" });
    symlinkSync("nowhere", join(folder, "c"));
    // Sorted without regard to case, or "B/" would come before "a". The broken link "c" is listed
    // like a file, and "d" is the fourth that the limit leaves out.
    expect((await callTool(createLsToolDefinition(folder), { limit: 3 })).text).toMatch(
      /^a\nB\/\nc\n\n\[Showing 3 of 4/,
    );
  });
});

// Only the host decides, whatever its case: another share on the same NAS is not foreign, and
// neither is a local drive seen from a network folder.
test.each([
  ["\\\\evil\\share\\a", "C:\\project", true],
  ["\\\\evil\\share\\a", "\\\\nas\\code", true],
  ["\\\\NAS\\docs\\a", "\\\\nas\\code", false],
  ["C:\\a", "\\\\nas\\code", false],
])("%s, seen from %s, is on another host: %j", (file, cwd, expected) => {
  expect(isOnOtherHost(file, cwd)).toBe(expected);
});

test("the sandbox judges a write by where it lands, and lets no command pass as confined", () => {
  stubEnv("HOME", "/home/ada");
  const folder = tempFolder({ ".git/config": "" });
  // Neither link's own name gives it away: one leads out of the folder to a file that does not
  // exist yet, the other into `.git`.
  symlinkSync("/etc/not-there-yet", join(folder, "dangling"));
  symlinkSync(".git", join(folder, "disguise"));
  const sandbox = { mode: "workspace-write" as const, writableRoots: ["/opt/allowed"] };
  const passes = (path: string) => sandboxAction("write", { path }, folder, sandbox) === undefined;
  // Near misses on both sides: `.github` only begins like `.git` and passes, while
  // `/opt/allowed-not` only begins like an allowed root and does not. Both lists show the paths
  // judged wrongly, so a failure names them.
  expect(["src/new/a", ".github/a", "/opt/allowed/a"].filter((path) => !passes(path))).toEqual([]);
  expect(["/opt/allowed-not/a", "~/a", "dangling", "disguise/hooks/a", "sub/.Tolvan/a"].filter(passes)).toEqual([]);
  expect(sandboxAction("write", { path: "dangling" }, folder, sandbox)).toMatchObject({ path: "/etc/not-there-yet" });
  expect(sandboxAction("edit", { path: "a" }, folder, { ...sandbox, mode: "read-only" })).toMatchObject({
    kind: "write",
  });
  expect(sandboxAction("bash", { command: "ls" }, folder, sandbox)).toEqual({ kind: "command", command: "ls" });
  expect(sandboxAction("bash", { command: "ls" }, folder, { ...sandbox, mode: "off" })).toBeUndefined();
});

test.runIf(findProgram("prlimit"))("a file that there is no room to rewrite stays as it was", async () => {
  const folder = tempFolder({ f: "precious" });
  updateJsonFileSync(join(folder, "settings.json"), () => ({})); // a lock brings its library's signal handlers
  // The value before the colon sets only the soft limit, so the hard one stays and the process can
  // raise the limit again.
  const limitFiles = (bytes: string) => execFileSync("prlimit", [`--pid=${process.pid}`, `--fsize=${bytes}:`]);
  limitFiles("1000000");
  const writing = callTool(createWriteToolDefinition(folder), { path: "f", content: "x".repeat(2_000_000) });
  // The limit applies to the whole test process, so it is lifted as soon as the write settles,
  // whichever way it ends.
  await expect(writing.finally(() => limitFiles("unlimited"))).rejects.toThrow("EFBIG");
  expect(readFileSync(join(folder, "f"), "utf8")).toBe("precious");

  // The tool still works after the failure, and the shorter text leaves nothing of "precious"
  // behind.
  await callTool(createWriteToolDefinition(folder), { path: "f", content: "less" });
  expect(readFileSync(join(folder, "f"), "utf8")).toBe("less");
});

test("find refuses a glob that would take for ever", async () => {
  const tool = createFindToolDefinition(tempFolder({ ["a".repeat(100)]: "" }));
  // Twenty-four wildcard pairs against a hundred letters, with no "#" to end on: trying every
  // division would take practically for ever, so an error has to come instead.
  await expect(callTool(tool, { pattern: `${"*?".repeat(24)}#` })).rejects.toThrow("takes too long");
});
