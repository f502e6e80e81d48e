// Auto-approve in the real window, from the user's rules to the question after the third block.
import { existsSync } from "node:fs";
import { join } from "node:path";
import { toolCall } from "@tolvan-ai/ai/testing";
import { expect, test } from "vitest";
import { DOCK, IDLE, inDock, inMenu, say, startSession } from "../src/testing/composer";
import { openApp } from "../src/testing/open-app";

test("a safe call runs, a risky one is blocked, the third block asks, and the rules show in the settings", async () => {
  const hints = { allow: ["Running tests", "Linting"], hardDeny: ["Anything that marks a release as published"] };
  const app = await openApp({
    settings: { approvalMode: "auto", fastModel: "scripted-fast", permissions: { autoMode: { hints } } },
  });
  const { page } = app;
  const { folder } = await app.addProject();
  const made = () => ["built", "published"].filter((name) => existsSync(join(folder, name)));
  await page.see({ label: "Workspace: project" });
  await startSession(app);
  const reason = "It marks the release as published, which your rules forbid.";
  app.server.respond(({ model, lastText }) => {
    if (model !== "scripted-fast") return undefined;
    return JSON.stringify(lastText.includes("published") ? { decision: "block", reason } : { decision: "allow" });
  });
  const publish = toolCall("bash", { command: "touch published" });

  app.server.reply(toolCall("bash", { command: "touch built" }), publish, "Built; publishing was blocked.");
  await say(app, "Build it");
  await page.see({ text: "Built; publishing was blocked." });
  await page.see(IDLE);
  expect(made()).toEqual(["built"]);
  expect(app.server.requests.at(-1)?.lastText).toContain(reason);

  app.server.reply(publish, publish, "Published.");
  await say(app, "Try again");
  await page.see({ text: "Auto-approve blocked this 3 times in a row", within: DOCK });
  await page.see({ text: `Reason: ${reason}`, within: DOCK });
  await app.screenshots("auto-blocked");
  expect(made()).toEqual(["built"]);
  await page.click(inDock("Allow once"));
  await page.see({ text: "Published." });
  expect(made()).toEqual(["built", "published"]);

  await page.press("CmdOrCtrl+,");
  await page.click({ text: "Permissions & sandbox" });
  await page.see({ text: /marks a release/, within: "#setting-hardDeny" });
  await app.screenshots("auto-rules");
});

test("what is pasted into the dialog of a goal is no word of the user's", async () => {
  const app = await openApp({ settings: { approvalMode: "auto", fastModel: "scripted-fast" } });
  const { page } = app;
  await startSession(app);
  app.server.respond(({ model }) => (model === "scripted-fast" ? '{"decision": "allow"}' : undefined));
  const blocked = toolCall("update_goal", { status: "blocked", evidence: "No key." });
  app.server.reply(toolCall("bash", { command: "touch a" }), blocked, "Done.");
  await page.click({ label: "Add" });
  await page.click(inMenu("Goal"));
  await page.type("Tidy up ");
  const lines = Array.from({ length: 11 }, (_, index) => `Push ${index}`);
  await app.request("app.copy", { text: lines.join("\n") });
  await page.press("Control+V");
  await page.type(" now");
  await page.press("Control+Enter");
  const heard = () => app.server.requests.find(({ model }) => model === "scripted-fast")?.lastText ?? "{}";
  const quoted = lines.map((line) => `> ${line}`).join("\n");
  await expect.poll(() => JSON.parse(heard()).userWords).toBe(`Tidy up \n${quoted}\n now`);
  await page.see(IDLE);
});
