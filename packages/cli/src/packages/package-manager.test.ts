import { existsSync, readdirSync, readFileSync, rmSync, symlinkSync } from "node:fs";
import { join, relative } from "node:path";
import { expect, test } from "vitest";
import { tempFolder, writeFiles } from "../../../../src/testing/folders";
import { stubEnv } from "../../../../src/testing/git";
import { serveRepository, startRegistry } from "../../../../src/testing/package-sources";
import { startParent } from "../../../../src/testing/processes";
import { SettingsManager } from "../settings";
import { DefaultPackageManager, type ResolvedResource } from "./index";
import { parseSource } from "./sources";

function open(files: Record<string, string>, projectTrusted = true, signal?: AbortSignal) {
  const root = tempFolder(files);
  const [cwd, agentDir] = [join(root, "app"), join(root, "agent")];
  const settingsManager = SettingsManager.create(cwd, agentDir, { projectTrusted });
  const packages = new DefaultPackageManager({ cwd, agentDir, settingsManager, builtinExtensions: ["a", "b"], signal });
  const shown = (resources: ResolvedResource[]) =>
    resources.map(({ path, enabled }) => `${enabled ? "+" : "-"}${relative(root, path)}`);
  const results: unknown[] = [];
  packages.setProgressCallback(({ type, message }) => type === "result" && results.push(message));
  const installed = (file: string) =>
    readFileSync(join(packages.listConfiguredPackages()[0]?.installedPath ?? "", file), "utf8");
  return {
    root,
    packages,
    shown,
    results,
    installed,
    saved: () => JSON.parse(readFileSync(join(agentDir, "settings.json"), "utf8")),
  };
}

test("the last entry for a target decides, the project before the user, and filters narrow a package", async () => {
  const { packages, shown } = open({
    "agent/settings.json": JSON.stringify({
      extensions: ["-builtin:a", "builtin:b", "!builtin:b"],
      prompts: ["../more", "-../more/off.md", "-prompts/own.md", "+prompts/own.md"],
      packages: [{ source: "../pack", prompts: ["texts/one.md"], skills: ["-skills/s/SKILL.md"] }, "npm:absent"],
    }),
    "app/.tolvan/settings.json": JSON.stringify({ extensions: ["+builtin:a"] }),
    "agent/prompts/own.md": "",
    "more/off.md": "",
    "more/on.md": "",
    "pack/package.json": JSON.stringify({ tolvan: { prompts: ["texts"] } }),
    "pack/texts/one.md": "",
    "pack/texts/two.md": "",
    "pack/skills/s/SKILL.md": "",
    "pack/skills/t/SKILL.md": "",
  });
  const { extensions, prompts, skills } = await packages.resolve(() => "skip");
  expect(extensions.map(({ enabled, metadata }) => [enabled, metadata.scope])).toEqual([
    [true, "project"],
    [false, "user"],
  ]);
  expect(shown(prompts)).toEqual([
    "+agent/prompts/own.md",
    "-more/off.md",
    "+more/on.md",
    "+pack/texts/one.md",
    "-pack/texts/two.md",
  ]);
  expect(prompts.map(({ metadata }) => metadata.source)).toEqual(["auto", "../more", "../more", "../pack", "../pack"]);
  expect(shown(skills)).toEqual(["-pack/skills/s/SKILL.md", "+pack/skills/t/SKILL.md"]);
  expect(packages.listConfiguredPackages().at(-1)).toEqual({ source: "npm:absent", scope: "user", filtered: false });
});

test("a local folder is declared once, beside what others wrote meanwhile, and stays when it is removed", async () => {
  const { root, packages, saved } = open({ "pack/prompts/p.md": "" });
  writeFiles(root, { "agent/settings.json": JSON.stringify({ packages: ["npm:other"] }) });
  await packages.installAndPersist("../pack");
  await packages.installAndPersist(join(root, "pack"));
  expect(saved()).toEqual({ packages: ["npm:other", join(root, "pack")] });
  expect([await packages.removeAndPersist("../pack"), await packages.removeAndPersist("../pack")]).toEqual([
    true,
    false,
  ]);
  expect([saved(), existsSync(join(root, "pack"))]).toEqual([{ packages: ["npm:other"] }, true]);
});

test.each([
  ["npm:--global", false, "is given as npm:<name>"],
  ["npm:x@y.tgz", false, "is given as npm:<name>"],
  ["npm:../../x", false, "is given as npm:<name>"],
  ["npm:x@git+ssh://host/x", false, "is given as npm:<name>"],
  ["git:--upload-pack=touch x/y", false, "A git package is given as"],
  ["git:ext::sh -c id", false, "A git package is given as"],
  ["git:file:///etc/x", false, "A git package is given as"],
  ["ssh://-oProxyCommand=id/x", false, "A git package is given as"],
  ["git:git@host:-x/y", false, "A git package is given as"],
  ["git:host/x/y@--force", false, "A git package is given as"],
  ["git:host/../../x", false, "A git package is given as"],
  ["https://me:secret@host/x/y", false, "Leave the password out"],
  ["../missing", false, "is not a folder"],
  ["npm:x", true, "is not trusted"],
])("%s is refused", async (source, local, reason) => {
  const { root, packages } = open({}, false);
  await expect(packages.installAndPersist(source, { local })).rejects.toThrow(reason);
  expect(existsSync(join(root, "agent"))).toBe(false);
});

test.each([
  ["git:Host.org/me/pack@feature/x", "https://Host.org/me/pack", "feature/x"],
  ["git:git@host.org:me/pack.git@v1", "git@host.org:me/pack.git", "v1"],
  ["SSH://git@host.org/me/pack", "ssh://git@host.org/me/pack", undefined],
  ["git:https://host.org/me/pack/", "https://host.org/me/pack/", undefined],
])("%s is fetched from %s, into the one folder of that repository", (source, url, ref) => {
  expect(parseSource(source, "/a")).toMatchObject({ url, ref, folder: join("/a", "git", "host.org+me+pack") });
});

test("an npm package is installed from a registry, updated within its range and removed again", async () => {
  const registry = await startRegistry();
  registry.publish("pack", "1.9.0", { "prompts/p.md": "old" });
  const { root, packages, shown, saved, results, installed } = open({});
  await packages.installAndPersist("npm:pack@^1.0.0");
  expect(saved()).toEqual({ packages: ["npm:pack@^1.0.0"] });
  expect(shown((await packages.resolve()).prompts)).toEqual(["+agent/npm/node_modules/pack/prompts/p.md"]);

  registry.publish("pack", "1.10.0", { "prompts/p.md": "new" });
  registry.publish("pack", "2.0.0", { "prompts/p.md": "too new" });
  expect(await packages.checkForAvailableUpdates()).toEqual([{ source: "npm:pack@^1.0.0", scope: "user" }]);
  await packages.update("npm:pack");
  await packages.update("npm:pack");
  expect([results, installed("prompts/p.md")]).toEqual([["npm:pack@^1.0.0: 1.9.0 → 1.10.0"], "new"]);

  await packages.removeAndPersist("npm:pack");
  expect([saved(), existsSync(join(root, "agent/npm/node_modules/pack"))]).toEqual([{ packages: [] }, false]);
});

test("an npm package that is unknown, or whose script fails or prints without end, fails and is not declared", async () => {
  const registry = await startRegistry();
  registry.publish("loud", "1.0.0", {}, { scripts: { postinstall: "yes" } });
  registry.publish("frail", "1.0.0", {}, { scripts: { postinstall: "echo No compiler >&2; exit 3" } });
  const { packages } = open({});
  for (const [name, reason] of [
    ["unknown", /^npm could not install unknown: 404 Not Found.*$/],
    ["frail", /^npm could not install frail: The script "echo .*" failed\.\nNo compiler$/],
    ["loud", /printed more than can be read/],
  ] as const) {
    await expect(packages.installAndPersist(`npm:${name}`)).rejects.toThrow(reason);
  }
  expect(packages.listConfiguredPackages()).toEqual([]);
});

test("an update that is stopped, or killed with us, leaves the version that was installed", async () => {
  const registry = await startRegistry();
  registry.publish("pack", "1.0.0", { "prompts/p.md": "old" });
  const stop = new AbortController();
  const { root, packages, installed } = open({}, true, stop.signal);
  await packages.installAndPersist("npm:pack");
  const scripts = { postinstall: `touch "${root}/started"; sleep 600` };
  registry.publish("pack", "1.1.0", { "prompts/p.md": "half built" }, { scripts });
  const started = () => expect.poll(() => existsSync(join(root, "started")), { timeout: 60_000 }).toBe(true);
  const update = packages.update("npm:pack");
  await started();
  stop.abort();
  await expect(update).rejects.toThrow("was stopped");
  expect(installed("prompts/p.md")).toBe("old");

  rmSync(join(root, "started"));
  const project = join(root, "agent", "npm");
  const source = { name: "pack", request: "pack@1.1.0", root: project, folder: join(project, "node_modules", "pack") };
  const { parent } = await startParent(
    "packages/cli/src/packages/npm.ts",
    `void source.npmInstaller(${JSON.stringify(source)}, { env: {}, progress() {} }).install();
    console.log(process.pid);`,
  );
  await started();
  parent.kill("SIGKILL");
  expect(installed("prompts/p.md")).toBe("old");
});

test("a fetched package provides no file from outside its folder", async () => {
  const { root, packages, shown } = open({
    "agent/settings.json": JSON.stringify({ packages: ["npm:pack"] }),
    "agent/auth.json": "{}",
    "agent/npm/node_modules/pack/package.json": JSON.stringify({ tolvan: { prompts: ["../../../auth.json", "p"] } }),
    "agent/npm/node_modules/pack/p/own.md": "",
  });
  symlinkSync(join(root, "agent/auth.json"), join(root, "agent/npm/node_modules/pack/p/review.md"));
  expect(shown((await packages.resolve()).prompts)).toEqual(["+agent/npm/node_modules/pack/p/own.md"]);
});

test("a git package follows its branch with its dependencies, and keeps what is installed when an update cannot be", async () => {
  const registry = await startRegistry();
  registry.publish("needed", "1.0.0", { "index.js": "" });
  const repository = await serveRepository({ "prompts/p.md": "one" });
  const { root, packages, results, installed, saved } = open({});
  await packages.installAndPersist(repository.url);
  expect(await packages.checkForAvailableUpdates()).toEqual([]);

  const needing = (name: string) => ({ "package.json": JSON.stringify({ dependencies: { [name]: "1" } }) });
  repository.commit({ "prompts/p.md": "two", ...needing("unknown") });
  await expect(packages.update(repository.url)).rejects.toThrow("could not install the dependencies");
  expect(installed("prompts/p.md")).toBe("one");

  repository.commit(needing("needed"));
  stubEnv("TOLVAN_OFFLINE", "1");
  await packages.update(repository.url);
  expect([results, await packages.checkForAvailableUpdates()]).toEqual([[], []]);
  stubEnv("TOLVAN_OFFLINE", "");
  await packages.update(repository.url);
  expect([results.length, installed("prompts/p.md"), installed("node_modules/needed/index.js")]).toEqual([
    1,
    "two",
    "",
  ]);

  const folder = packages.listConfiguredPackages()[0]?.installedPath ?? "";
  writeFiles(folder, { "prompts/mine.md": "mine" });
  repository.commit({ "package.json": "{}" });
  await expect(packages.update(repository.url)).rejects.toThrow("were changed and would be lost");
  rmSync(join(folder, "prompts/mine.md"));
  await packages.update(repository.url);

  await repository.stop();
  await expect(packages.checkForAvailableUpdates()).rejects.toThrow("git could not reach");
  await packages.removeAndPersist(repository.url);
  expect([saved(), readdirSync(join(root, "agent/git"))]).toEqual([{ packages: [] }, [".gitignore"]]);
});

test("a git package stays at its tag or commit, and a missing one does not keep the others from being installed", async () => {
  const repository = await serveRepository({ "prompts/p.md": "one" });
  repository.git("tag", "-a", "-m", "First", "v1");
  repository.commit({ "prompts/p.md": "two" });
  const second = repository.git("rev-parse", "--short", "HEAD");
  repository.commit({ "prompts/p.md": "three" });
  const declared = [`${repository.url}@v1`, `${repository.url}-gone`];
  const { packages, installed, saved } = open({ "agent/settings.json": JSON.stringify({ packages: declared }) });

  await expect(packages.resolve(() => "install")).rejects.toThrow(/git could not fetch \S+-gone/);
  expect([installed("prompts/p.md"), await packages.checkForAvailableUpdates()]).toEqual(["one", []]);
  await packages.installAndPersist(`${repository.url}@${second}`);
  expect([installed("prompts/p.md"), await packages.checkForAvailableUpdates()]).toEqual(["two", []]);
  expect(saved().packages).toEqual([`${repository.url}@${second}`, declared[1]]);
});

test("installs of two managers at once both stay declared", async () => {
  const { root, packages, saved } = open({ "one/x": "", "two/x": "" });
  const place = { cwd: join(root, "app"), agentDir: join(root, "agent") };
  const settingsManager = SettingsManager.create(place.cwd, place.agentDir, { projectTrusted: false });
  const other = new DefaultPackageManager({ ...place, settingsManager });
  await Promise.all([packages.installAndPersist("../one"), other.installAndPersist("../two")]);
  expect(saved().packages).toEqual([join(root, "one"), join(root, "two")]);
});
