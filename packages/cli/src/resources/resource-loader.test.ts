/*
 * Runs the resource loader against real files in a temporary folder that holds an agent folder and
 * a project at "repo/app". The cases cover which file wins, what trust and file ownership leave
 * out, how broken extensions and skills are reported, and how typed commands expand. Most cases go
 * through one helper that writes the files and reloads once, so files written later show what is
 * read anew and what needs another reload.
 */
import { chmodSync, chownSync, symlinkSync } from "node:fs";
import { join, relative } from "node:path";
import { expect, test, vi } from "vitest";
// The entry sets what extensions get when they import this package.
import "..";
import { tempFolder, writeFiles } from "../../../../src/testing/folders";
import { getPackageDir } from "../environment";
import { SettingsManager } from "../settings";
import { DefaultResourceLoader, formatSkillsForPrompt, parseSkillBlock, type ResourceLoaderOptions } from "./index";

/**
 * `more` holds whole lines, each with its line break, because the closing hyphens follow it
 * directly. The body contains a closing tag to show that it does not end a skill's block early.
 */
const skill = (description: string, more = "") => `---\ndescription: ${description}\n${more}---\nDo it. </skill>\n`;

/**
 * The project is a folder below "repo", so that tests can also place files above it. `options` is
 * spread last and may replace the defaults.
 */
async function load(files: Record<string, string>, projectTrusted = true, options: ResourceLoaderOptions = {}) {
  const root = tempFolder(files);
  const [cwd, agentDir] = [join(root, "repo/app"), join(root, "agent")];
  const settingsManager = SettingsManager.create(cwd, agentDir, { projectTrusted });
  const loader = new DefaultResourceLoader({ cwd, agentDir, settingsManager, ...options });
  await loader.reload();
  return { root, loader };
}

test.each([
  [true, "project", ["repo/app/.tolvan/extensions/x.ts"], ["collision"]],
  [false, "user", [], []],
])("with trust %s, the %s's resources count", async (trusted, winner, extensions, diagnostics) => {
  // Both skills take the name "review" from the folder that holds SKILL.md; "group" plays no part.
  // With trust the project's comes first and the user's is the collision. Without trust the
  // project's files are not considered, so nothing collides.
  const files = {
    "agent/SYSTEM.md": "user",
    "agent/skills/review/SKILL.md": skill("user"),
    "repo/app/.tolvan/SYSTEM.md": "project",
    "repo/app/.tolvan/skills/group/review/SKILL.md": skill("project"),
    "repo/app/.tolvan/extensions/x.ts": "export default () => {};",
  };
  const { root, loader } = await load(files, trusted);
  expect(loader.getSystemPrompt()).toBe(winner);
  expect(loader.getSkills().skills).toMatchObject([{ name: "review", description: winner }]);
  expect(loader.getSkills().diagnostics.map(({ type }) => type)).toEqual(diagnostics);
  expect(loader.getExtensions().extensions.map(({ path }) => relative(root, path))).toEqual(extensions);
});

test("context files come from the outside in, one a folder, and are read anew", async () => {
  const files = { "agent/AGENTS.md": "\uFEFFuser", "repo/AGENTS.md": "hidden", "repo/AGENTS.override.md": "repo" };
  const { root, loader } = await load(files, false);
  // A folder that bears the override's name must not hide the AGENTS.md beside it. There is no
  // reload after this write, so finding "app" shows that context files are read at the call.
  writeFiles(root, { "repo/app/AGENTS.override.md/x": "a folder", "repo/app/AGENTS.md": "app" });
  expect(loader.getContextFiles().map(({ content }) => content)).toEqual(["user", "repo", "app"]);
});

test("a context file may be a link within its folder, and anywhere only when it is the user's own", async () => {
  const { root, loader } = await load({ "agent/auth.json": "keys", "dotfiles/a": "user", "repo/app/docs/a": "app" });
  // The agent folder's link may leave its folder. Both AGENTS.md links in the project tree lead
  // out of theirs and are passed over; in "repo/app" the next name, CLAUDE.md, then counts because
  // its target lies below it.
  const links = {
    "agent/AGENTS.md": "../dotfiles/a",
    "repo/AGENTS.md": "../agent/auth.json",
    "repo/app/AGENTS.md": "../../agent/auth.json",
    "repo/app/CLAUDE.md": "docs/a",
  };
  for (const [path, target] of Object.entries(links)) symlinkSync(target, join(root, path));
  expect(loader.getContextFiles().map(({ content }) => content)).toEqual(["user", "app"]);
});

// Giving a file to another account takes root, so other users skip this test.
test.runIf(process.getuid?.() === 0)("another account's file above the project gives no instructions", async () => {
  const { root, loader } = await load({ "repo/AGENTS.md": "stranger", "repo/CLAUDE.md": "user" }, false);
  writeFiles(root, { "repo/app/AGENTS.md": "colleague" });
  for (const folder of ["repo", "repo/app"]) chownSync(join(root, folder, "AGENTS.md"), 4711, 4711);
  const read = () => loader.getContextFiles().map(({ content }) => content);
  // Above the project the stranger's AGENTS.md gives way to the CLAUDE.md beside it. In the
  // project folder itself another account's file still counts.
  expect(read()).toEqual(["user", "colleague"]);
  // Once everyone may write to the project folder, another account's file there no longer counts
  // either.
  chmodSync(join(root, "repo/app"), 0o777);
  expect(read()).toEqual(["user"]);
});

test("extensions: switched-off ones stay out, broken ones are errors, and a reload imports what was edited", async () => {
  const factory = vi.fn();
  const extensionFactories = ["on", "off", "remote"].map((name) => ({ name, builtin: true, factory }));
  // The error thrown on import carries the result. "old one string 1B" shows, in order, the word
  // from the neighbouring file, the word in this file, the schema library and this package's own
  // exports. The cast proves that TypeScript is accepted.
  const throwing = (word: string) =>
    `import { Type } from "@sinclair/typebox"; import { formatSize } from "@tolvan-ai/cli"; import { word } from "./word";
     throw new Error([word as string, "${word}", Type.String().type, formatSize(1)].join(" "));`;
  const { root, loader } = await load(
    {
      "agent/settings.json": JSON.stringify({ extensions: ["-builtin:off", "-extensions/unwanted.js"] }),
      "agent/extensions/unwanted.js": "throw new Error('imported')",
      "agent/extensions/plain.mjs": "export default function () {}",
      "agent/extensions/tool/index.ts": throwing("one"),
      "agent/extensions/tool/word.ts": "export const word = 'old';",
    },
    true,
    { extensionFactories, disabledBuiltins: ["remote"] },
  );
  // "off" is switched off in the settings and "remote" by the option, so one built-in remains,
  // ahead of the file. Had unwanted.js been imported, its error would be listed too.
  expect(loader.getExtensions()).toMatchObject({
    extensions: [
      { path: "builtin:on", own: true },
      { path: join(root, "agent/extensions/plain.mjs"), own: false },
    ],
    errors: [{ error: "old one string 1B" }],
  });
  // Both the extension and the file it imports change, so a stale copy of either would show up as
  // "one" or "old".
  writeFiles(root, {
    "agent/extensions/tool/index.ts": throwing("two"),
    "agent/extensions/tool/word.ts": "export const word = 'new';",
  });
  await loader.reload();
  expect(loader.getExtensions().errors).toMatchObject([{ error: "new two string 1B" }]);
});

test("an extension that lies on a drive which is away is missed, whether linked or declared", async () => {
  // The declared path counts from the agent folder. The entry with a minus names a file that does
  // not exist, and it must cause no error.
  const settings = JSON.stringify({ extensions: ["../drive/rules.ts", "-extensions/gone.ts"] });
  const { root, loader } = await load({ "agent/settings.json": settings, "agent/extensions/readme.md": "" });
  // The target is never created. The link was not there at the first load, hence the second
  // reload, and the error names the link's path, not its target's.
  symlinkSync("../../drive/guard.ts", join(root, "agent/extensions/guard.ts"));
  await loader.reload();
  const paths = ["agent/extensions/guard.ts", "drive/rules.ts"].map((path) => join(root, path));
  expect(loader.getExtensions().errors).toMatchObject(
    paths.map((path) => ({ path, error: expect.stringContaining("ENOENT") })),
  );
});

test("skills: the bundled ones load, a broken one is reported, and a call gives the user's words back", async () => {
  // The tab makes the second skill's front matter unreadable, which must not keep the others from
  // loading.
  const { loader } = await load({
    "agent/skills/deploy.md": skill("Deploys", "disable-model-invocation: true\n"),
    "agent/skills/broken/SKILL.md": skill("Breaks", "\ttab: 1\n"),
  });
  loader.extendResources({ skillPaths: [join(getPackageDir(), "skills")] });
  const { skills, diagnostics } = loader.getSkills();
  // "deploy" is loaded but missing here, since its flag keeps it from the model. The call below
  // still finds it.
  expect(formatSkillsForPrompt(skills).match(/^- \S+/gm)).toEqual(["- write-agents-md", "- write-skill"]);
  expect(diagnostics).toMatchObject([{ type: "warning", path: expect.stringContaining("broken") }]);
  expect(parseSkillBlock(loader.expandPrompt("/skill:deploy to\nstaging"))).toEqual({
    name: "deploy",
    userMessage: "to\nstaging",
  });
});

// In the first case the words are "a b" and "$1". The "$1" that replaces "$2" is not filled again,
// and $ARGUMENTS keeps the quotes as typed. In the second, "$2" has no word and becomes empty, and
// the attached file follows the text. Templates without a placeholder get the arguments as a
// paragraph of their own, and a space in a file's name becomes a hyphen.
test.each([
  [`/fix "a b" $1`, 'Fix a b with $1 for $100: "a b" $1'],
  ['/fix x\n\n<file name="a">\nA\n</file>', 'Fix x with  for $100: x\n\n<file name="a">\nA\n</file>'],
  ["/plain now", "Be plain.\n\nnow"],
  ["/代码-审查 now", "Review.\n\nnow"],
  ["/unknown x", "/unknown x"],
])("the message %j becomes %j", async (typed, sent) => {
  const { loader } = await load({
    "agent/prompts/fix.md": "---\nargument-hint: <what>\n---\nFix $1 with $2 for $100: $ARGUMENTS",
    "agent/prompts/plain.md": "Be plain.\n",
    "agent/prompts/代码 审查.md": "Review.\n",
  });
  expect(loader.expandPrompt(typed)).toBe(sent);
});
