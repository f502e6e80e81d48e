/*
 * Lists the commands of a temporary project beside a temporary agent folder, first untrusted, then
 * trusted, then with switches set in the agent's settings. The order counts, because the settings
 * written last apply to any later listing.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { tempFolder, writeFiles } from "../../testing/folders";
import { projectCommands } from "./slash-commands";

test("a project's commands count only when it is trusted, switches hold, and no extension runs", async () => {
  const [agentDir, folder] = [tempFolder(), tempFolder()];
  const mark = join(folder, "ran");
  writeFiles(agentDir, { "skills/notes/SKILL.md": "---\nname: notes\ndescription: Writes notes\n---\nWrite." });
  writeFiles(folder, {
    ".tolvan/prompts/review.md": "---\ndescription: Reviews\nargument-hint: <file>\n---\nReview $1",
    ".tolvan/extensions/mark.js": `import fs from "node:fs"; fs.writeFileSync(${JSON.stringify(mark)}, ""); export default () => {};`,
  });
  const names = async (trusted: boolean) =>
    (await projectCommands(agentDir, { folder, trusted })).map(({ name }) => name);

  expect(await names(false)).toEqual(["plan", "goal", "skill:notes"]);
  expect(await names(true)).toEqual(["plan", "goal", "review", "skill:notes"]);
  // The project's extension would create this file as soon as its module loaded, so its absence
  // after the trusted listing proves that the code never ran.
  expect(existsSync(mark)).toBe(false);

  writeFiles(agentDir, {
    "settings.json": JSON.stringify({ extensions: ["-builtin:goals"], enableSkillCommands: false }),
  });
  expect(await names(false)).toEqual(["plan"]);
});
