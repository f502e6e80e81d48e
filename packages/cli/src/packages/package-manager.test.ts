import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { existsSync, readFileSync } from "node:fs";
import { createServer } from "node:http";
import { join, relative } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { tempFolder, writeFiles } from "../../../../src/testing/folders";
import { SettingsManager } from "../settings";
import { DefaultPackageManager, type ResolvedResource } from "./index";

function open(files: Record<string, string>, projectTrusted = true) {
  const root = tempFolder(files);
  const [cwd, agentDir] = [join(root, "app"), join(root, "agent")];
  const settingsManager = SettingsManager.create(cwd, agentDir, { projectTrusted });
  const packages = new DefaultPackageManager({ cwd, agentDir, settingsManager, builtinExtensions: ["a", "b"] });
  const shown = (resources: ResolvedResource[]) =>
    resources.map(({ path, enabled }) => `${enabled ? "+" : "-"}${relative(root, path)}`);
  return { root, packages, shown, saved: () => JSON.parse(readFileSync(join(agentDir, "settings.json"), "utf8")) };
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
  ["npm:../../x", false, "is given as npm:<name>"],
  ["npm:x@git+ssh://host/x", false, "is given as npm:<name>"],
  ["https://example.com/x.git", false, "cannot be installed from git"],
  ["../missing", false, "is not a folder"],
  ["npm:x", true, "is not trusted"],
])("%s is refused", async (source, local, reason) => {
  const { root, packages } = open({}, false);
  await expect(packages.installAndPersist(source, { local })).rejects.toThrow(reason);
  expect(existsSync(join(root, "agent"))).toBe(false);
});

test("an npm package is installed from a registry and removed again", async () => {
  const manifest = { name: "pack", version: "1.0.0" };
  const work = tempFolder({ "package/package.json": JSON.stringify(manifest), "package/prompts/p.md": "" });
  const tarball = execFileSync("tar", ["-cz", "-C", work, "package"]);
  const registry = createServer(({ url, headers }, response) => {
    const versions = { "1.0.0": { ...manifest, dist: { tarball: `http://${headers.host}/pack.tgz` } } };
    if (url === "/pack") response.end(JSON.stringify({ name: "pack", versions }));
    else response.writeHead(url === "/pack.tgz" ? 200 : 404).end(tarball);
  }).listen(0, "127.0.0.1");
  await once(registry, "listening");
  const address = registry.address();
  const npm = {
    registry: `http://127.0.0.1:${typeof address === "object" && address?.port}`,
    cache: work,
    noproxy: "127.0.0.1",
    offline: "false",
    update_notifier: "false",
  };
  for (const [name, value] of Object.entries(npm)) vi.stubEnv(`npm_config_${name}`, value);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    registry.close();
  });

  const { root, packages, shown, saved } = open({});
  await packages.installAndPersist("npm:pack@1.0.0");
  await expect(packages.installAndPersist("npm:unknown")).rejects.toThrow(/npm could not install unknown: .*404/s);
  expect(saved()).toEqual({ packages: ["npm:pack@1.0.0"] });
  expect(shown((await packages.resolve()).prompts)).toEqual(["+agent/npm/node_modules/pack/prompts/p.md"]);
  await packages.removeAndPersist("npm:pack");
  expect([saved(), existsSync(join(root, "agent/npm/node_modules/pack"))]).toEqual([{ packages: [] }, false]);
});
