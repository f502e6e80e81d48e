import { symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { tempFolder, writeFiles } from "../../testing/folders";
import { stubEnv, tempRepository } from "../../testing/git";
import { ProjectTrust, programsOfRepository } from "./project-trust";

const RESOURCES = { ".tolvan/settings.json": "{}" };

function setUp() {
  const agentDir = tempFolder();
  const parent = tempFolder({ "plain/readme.md": "" });
  const folder = join(parent, "app");
  writeFiles(folder, RESOURCES);
  return { agentDir, parent, folder, trust: new ProjectTrust(agentDir) };
}

test.each([
  ["ask", false, true],
  ["always", true, false],
  ["never", false, false],
] as const)(
  "with the default %s a folder with resources is trusted: %s, asked about: %s",
  async (value, trusted, asked) => {
    const { trust, parent, folder } = setUp();
    await trust.setDefault(value);
    writeFiles(folder, { ".tolvan/settings.json": '{"defaultProjectTrust": "always"}' });
    expect(trust.trusted(folder)).toBe(trusted);
    expect(trust.prompt(folder)).toEqual(asked ? { folder, parent, resources: [".tolvan/settings.json"] } : null);
    const plain = join(parent, "plain");
    expect([trust.trusted(plain), trust.prompt(plain), trust.vouchedFor(plain)]).toEqual([true, null, trusted]);
  },
);

test.each([
  ["trust", true, "folder"],
  ["trust-parent", true, "parent"],
  ["session", true, null],
  ["deny", false, "folder"],
  ["deny-session", false, null],
] as const)("the answer %s trusts: %s, and is saved for: %s", (choice, trusted, savedFor) => {
  const place = setUp();
  const { trust, folder } = place;
  trust.decide(folder, choice);
  expect([trust.trusted(`${folder}/`), trust.prompt(folder)]).toEqual([trusted, null]);
  const saved = savedFor && { path: place[savedFor], trusted, own: savedFor === "folder" };
  expect(trust.overview(folder).current).toMatchObject({ saved, thisRun: savedFor === null });
  expect(new ProjectTrust(place.agentDir).prompt(folder) === null).toBe(savedFor !== null);
});

test("lets a saved decision replace this run's answer, and removes only a folder's own", () => {
  const { trust, parent, folder } = setUp();
  trust.decide(folder, "session");
  trust.decide(folder, "deny");
  expect(trust.trusted(folder)).toBe(false);
  trust.decide(folder, "deny-session");
  trust.save(parent, true);
  trust.save(folder, null);
  expect([trust.trusted(folder), trust.overview(null).decisions]).toEqual([true, [{ path: parent, trusted: true }]]);
});

test("trusts a pull request's checkout only by a decision for that very folder", async () => {
  const { trust, parent, folder } = setUp();
  const [checkout, empty, own] = ["pr-12", "pr-13", "pr-fix"].map((name) => join(folder, ".tolvan/worktrees", name));
  if (!checkout || !empty || !own) throw new Error("A folder is missing.");
  for (const place of [checkout, own, join(checkout, "inner")]) writeFiles(place, RESOURCES);
  writeFiles(empty, { "readme.md": "" });
  symlinkSync(checkout, join(parent, "link"));
  trust.save(parent, true);
  await trust.setDefault("always");

  const inside = [checkout, join(checkout, "inner"), join(parent, "link")];
  expect([...inside, empty, own].map((place) => trust.trusted(place))).toEqual([false, false, false, false, true]);
  expect([trust.decided(checkout), trust.prompt(checkout)?.parent]).toEqual([false, null]);
  expect(() => trust.decide(checkout, "trust-parent")).toThrow(`"trust-parent" is not offered for ${checkout}.`);
  trust.save(checkout, true);
  expect([...inside, empty].map((place) => trust.trusted(place))).toEqual([true, true, true, false]);
});

test("reports a broken trust file, trusts nothing by it and does not overwrite it", async () => {
  const { trust, agentDir, folder } = setUp();
  await trust.setDefault("always");
  writeFiles(agentDir, { "trust.json": "[]" });
  expect(() => trust.decide(folder, "trust")).toThrow("trust.json is not a JSON object.");
  const error = [{ key: "failure.notJsonObject" }];
  expect(trust.overview(folder)).toMatchObject({ error, decisions: [], current: { trusted: false, saved: null } });
  expect([trust.vouchedFor(folder), trust.prompt(folder)]).toMatchObject([false, { folder }]);
});

test("our own write saves a folder's trust, but not where that would vouch for more than the write", async () => {
  const { trust, parent, folder } = setUp();
  const [plain, home, repo] = [join(parent, "plain"), tempFolder(), tempRepository()];
  stubEnv("HOME", home);
  repo.git("config", "core.fsmonitor", "./watch");
  await trust.keepThroughWrite(plain);
  await expect(trust.keepThroughWrite(folder)).rejects.toThrow("is not trusted");
  for (const wide of [home, repo.root])
    await expect(trust.keepThroughWrite(wide)).rejects.toThrow(`${wide} is trusted only because it holds nothing`);
  expect(trust.overview(null).decisions).toEqual([{ path: plain, trusted: true }]);
});

test("a repository's programs run only where the user has vouched for it, and its hooks where nothing needs trust", async () => {
  const { trust, parent, folder } = setUp();
  const plain = join(parent, "plain");
  expect([trust.gitPrograms(plain), trust.gitPrograms(folder)]).toEqual(["hooks-only", "none"]);
  trust.decide(folder, "session");
  trust.save(plain, false);
  expect([trust.gitPrograms(plain), trust.gitPrograms(folder)]).toEqual(["none", "all"]);
});

test("the question about a folder names the programs that its repository has git run", async () => {
  const { root, git } = tempRepository();
  expect(await programsOfRepository(root)).toEqual([]);
  git("config", "core.sshCommand", `./connect${" ".repeat(90)}`);
  git("config", "filter.lock.clean", "./a\nb");
  const programs = "core.sshcommand=./connect \\u0020{89}, filter.lock.clean=./a\\u000ab";
  expect(await programsOfRepository(root)).toEqual([{ key: "trust.gitPrograms", values: { programs } }]);
});
