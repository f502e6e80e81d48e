import { readFileSync } from "node:fs";
import { join } from "node:path";
import { readJsonObject } from "@tolvan-ai/base";
import { expect, test } from "vitest";
import type { ResourceKind } from "../../../shared/extensions";
import { translate } from "../../../shared/strings";
import { tempFolder, writeFiles } from "../../../testing/folders";
import type { Files } from "../../../testing/write-files";
import { Extensions } from "./extensions";

const skill = (name: string) => `---\nname: ${name}\ndescription: About ${name}\n---\nDo it.`;
const off = (kind: ResourceKind, path: string) => ({ kind, path, enabled: false });

function setUp(settings: object = {}, files: Files = {}) {
  const agentDir = tempFolder({ "settings.json": JSON.stringify(settings), ...files });
  const project = { folder: tempFolder(), trusted: true, decided: true };
  // One entry for each reload asked for, in order: a project's folder, or null for all sessions.
  const reloads: (string | null)[] = [];
  const extensions = new Extensions({
    t: (key, values) => translate("zh-CN", key, values),
    agentDir,
    builtins: ["lsp", "todo"],
    issues: () => [],
    reload: async (folder) => reloads.push(folder),
    commit: async () => null,
    keepTrust: async () => {},
  });
  // Reads the file anew at each call, so a test sees what was written and not what the class
  // believes.
  const stored = (folder = agentDir) => readJsonObject(join(folder, "settings.json"));
  return { agentDir, project, extensions, reloads, stored };
}

test("of one name the first that is on wins, and a broken template stays listed", async () => {
  const kit = tempFolder({ "skills/a/SKILL.md": skill("review"), "skills/b/SKILL.md": skill("review") });
  // The agent folder's own skill is switched off, so it does not take the name. The kit's first
  // one then holds it, and the second reports the kit as what shadows it while still counting as
  // enabled.
  const { extensions } = setUp(
    { packages: [kit], skills: ["-skills/review"] },
    { "skills/review/SKILL.md": skill("review"), "prompts/broken.md": "---\n: [\n---\nText" },
  );
  const { skills, prompts, packages } = await extensions.read(null);
  expect(skills.map(({ enabled, shadowedBy }) => [enabled, shadowedBy])).toEqual([
    [false, null],
    [true, null],
    [true, { kind: "package", source: kit, scope: "user" }],
  ]);
  // The front matter is broken YAML, so the name comes from the file and the description is empty.
  expect(prompts).toMatchObject([{ name: "broken", description: "", origin: { kind: "folder" } }]);
  expect(packages).toMatchObject([{ kind: "local", version: null, resources: [{ name: "a" }, { name: "b" }] }]);
});

test("switches and an install at the same moment all reach the file, each in place of its earlier entries", async () => {
  const kit = tempFolder({ "skills/a/SKILL.md": skill("a"), "skills/b/SKILL.md": skill("b") });
  const other = tempFolder();
  // The built-in starts with two entries that contradict each other. Switching it on must replace
  // both with a single one and leave `mine.ts` alone.
  const { agentDir, extensions, stored } = setUp(
    { packages: [kit], extensions: ["builtin:lsp", "mine.ts", "!builtin:lsp"] },
    { "prompts/fix.md": "Fix it." },
  );
  // Not awaited: the task counts as running as soon as this returns, which is why the removal on
  // the next line is refused at once. Switches are no package tasks, so they go through meanwhile.
  extensions.install(other, "user", null);
  expect(() => extensions.remove(kit, "user", null)).toThrow(`Wait until ${other} is done.`);
  await Promise.all([
    extensions.toggle({ kind: "extensions", path: "builtin:lsp", enabled: true }, "user", null),
    extensions.toggle(off("extensions", "builtin:todo"), "user", null),
    extensions.toggle(off("prompts", join(agentDir, "prompts/fix.md")), "user", null),
    extensions.toggle(off("skills", join(kit, "skills/a/SKILL.md")), "user", null),
    extensions.choose(kit, "user", [off("skills", join(kit, "skills/b/SKILL.md"))], null),
  ]);
  await expect.poll(() => extensions.stream.read().kind).toBe("done");
  // The kit's plain string has become an object that holds both switches, with paths relative to
  // the kit, and it keeps its place before the newly installed package.
  expect(stored()).toEqual({
    packages: [{ source: kit, skills: ["-skills/a/SKILL.md", "-skills/b/SKILL.md"] }, other],
    extensions: ["mine.ts", "+builtin:lsp", "-builtin:todo"],
    prompts: ["-prompts/fix.md"],
  });
});

test("switching the one file that a package's filter names lets no other file in", async () => {
  const kit = tempFolder({ "extensions/wanted.js": "", "extensions/unwanted.js": "" });
  const { extensions } = setUp({ packages: [{ source: kit, extensions: ["extensions/wanted.js"] }] });
  // Off comes first, as that takes away the filter's only name. The other file must stay off in
  // both rounds.
  for (const enabled of [false, true]) {
    await extensions.toggle({ kind: "extensions", path: join(kit, "extensions/wanted.js"), enabled }, "user", null);
    expect((await extensions.read(null)).packages[0]?.resources).toMatchObject([
      { name: "unwanted.js", enabled: false },
      { name: "wanted.js", enabled },
    ]);
  }
});

test("a project holds an entry for a built-in only while it differs from the user's choice", async () => {
  const { project, extensions, reloads, stored } = setUp({ extensions: ["-builtin:lsp"] });
  const projects = () => stored(join(project.folder, ".tolvan"))["extensions"];
  await extensions.toggle({ kind: "extensions", path: "builtin:lsp", enabled: true }, "project", project);
  expect(projects()).toEqual(["+builtin:lsp"]);
  // Off is what the user's settings say already, so the project's entry goes, leaving an empty
  // list. That is still a change, hence the second reload.
  await extensions.toggle(off("extensions", "builtin:lsp"), "project", project);
  expect(projects()).toEqual([]);
  expect(reloads).toEqual([project.folder, project.folder]);
});

test("a task that fails says so in the interface's language", async () => {
  const { agentDir, extensions } = setUp();
  const folder = join(agentDir, "missing");
  // Does not throw: an absolute path is accepted without a look at the disk, so the failure
  // arrives through the stream.
  extensions.install(folder, "user", null);
  await expect.poll(() => extensions.stream.read()).toMatchObject({ kind: "failed", error: `${folder} 不是文件夹。` });
});

test("what is refused, or changes nothing, is neither written nor reloaded", async () => {
  const kit = tempFolder({ "prompts/fix.md": "Fix it." });
  const fix = off("prompts", join(kit, "prompts/fix.md"));
  const todo = off("extensions", "builtin:todo");
  const { agentDir, project, extensions, reloads, stored } = setUp({ packages: [kit] });
  await expect(extensions.toggle(todo, "project", null)).rejects.toThrow("The Project scope needs");
  await expect(extensions.toggle(todo, "project", { ...project, trusted: false })).rejects.toThrow("is not trusted");
  // The kit is listed in the user's settings, so a project cannot switch its files.
  await expect(extensions.toggle(fix, "project", project)).rejects.toThrow("belongs to the other scope.");
  // One foreign path refuses the whole batch, the valid switch beside it included.
  await expect(extensions.choose(kit, "user", [fix, todo], null)).rejects.toThrow(
    `builtin:todo is not a file of ${kit}.`,
  );
  // The prompt is on already, so there is nothing to write.
  await extensions.choose(kit, "user", [{ ...fix, enabled: true }], null);
  expect(() => extensions.plan("kit", "user", null)).toThrow("Give the full path of kit");
  expect(() => extensions.install("npm:--global", "user", null)).toThrow("An npm package is given as");
  expect(stored()).toEqual({ packages: [kit] });

  for (const [text, refusal] of [
    ['{ "extensions": [', "is not valid JSON"],
    ['{ "extensions": ["mine.ts", 5] }', 'Mend "extensions"'],
  ] as const) {
    // The first text does not parse; the second does, but has a number in a list of strings.
    // Either way the file must stay as it was, character for character.
    writeFiles(agentDir, { "settings.json": text });
    await expect(extensions.toggle(todo, "user", null)).rejects.toThrow(refusal);
    expect(readFileSync(join(agentDir, "settings.json"), "utf8")).toBe(text);
  }
  writeFiles(agentDir, { "settings.json": "{" });
  // Reading does not fail on a broken file: the problem is part of the view.
  expect((await extensions.read(null)).errors).toMatchObject([{ key: "failure.notJsonAt" }]);
  // Holds for all the calls above, as they share one set of records.
  expect(reloads).toEqual([]);
});
