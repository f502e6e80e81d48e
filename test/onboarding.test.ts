// The whole way through the setup, by keyboard, is the beginning of first-hour.test.ts.
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { BOX } from "../src/testing/composer";
import { tempRepository } from "../src/testing/git";
import { pressButton, tabTo } from "../src/testing/keyboard";
import { allowRefusal, openApp, type RunningApp } from "../src/testing/open-app";
import { accountProvider, storedJson } from "../src/testing/providers";
import { writeFiles } from "../src/testing/write-files";

const STEPS = ".onboarding-nav";
/**
 * Waiting for the number also waits out the change of step, so that the next key press meets the
 * right one.
 */
const atStep = ({ page }: RunningApp, number: number) => page.see({ text: `Step ${number} of 7` });

test("a setup that was left halfway comes back, and skips what is done", async () => {
  const app = await openApp({ provider: false, firstRun: true });
  await atStep(app, 1);
  await app.screenshots("setup-language");
  await pressButton(app.page, "Continue");
  // Without a provider the step cannot be continued, only skipped.
  await app.page.see({ label: "Continue", selector: ":disabled" });
  await app.screenshots("setup-sign-in");
  await pressButton(app.page, "Add a custom provider");
  await app.page.see({ label: "Name", selector: ":focus" });
  await app.screenshots("setup-custom");
  await pressButton(app.page, "Skip");
  // Skipping the sign-in leads on to the model step, which then has nothing to choose from and
  // says why.
  await app.page.see({ text: "Sign in to a provider first; its models show here." });

  // The settings open over it, and it goes on where it was.
  await app.driver.choose(app.window, "About Tolvan");
  await app.page.click({ text: "← Back to setup" });
  await atStep(app, 3);

  // The provider and the project come from outside the setup. After the restart it has to
  // recognise these steps as done by what exists, not by having been walked through.
  app.server.install(app.agentDir);
  await app.addProject();
  await app.restart();
  const { page } = app;
  await atStep(app, 1);
  await expect.poll(() => page.evaluate(`document.querySelectorAll("${STEPS} [aria-label=Done]").length`)).toBe(4);
  await pressButton(page, "Continue");
  // From 1 to 6 passes over four steps, as many as carry the mark.
  await atStep(app, 6);
  // Back does not skip: it stops at the step just before, although that one is done.
  await pressButton(page, "Back");
  await page.see({ text: /^Nothing to decide for/ });
  await page.click({ text: "Pick a default model", within: STEPS });
  await page.see({ text: /scripted · default · custom provider/, within: "[aria-selected=true]" });
  await app.screenshots("setup-model");
  await pressButton(page, "Continue");
  await page.click({ label: "Share anonymous usage data" });
  await app.screenshots("setup-look");
  await pressButton(page, "Continue");
  await page.see({ text: "Not needed: Tolvan finds files with ripgrep" });
  await app.screenshots("setup-tools");
  await pressButton(page, "Skip");
  await page.see({ label: "Workspace: project" });
  expect(storedJson(app.agentDir, "settings.json")).toMatchObject({ enableAnalytics: true });
  // The setup counts as finished even though its last step was skipped.
  expect((await app.request("app.info", {})).onboarding).toBe(false);
});

test("the folders of earlier sessions are offered, and a failure keeps the step as it was", async () => {
  // The settings file gives the repository something to be trusted with; without such a file the
  // step would have nothing to decide.
  const shop = tempRepository({ ".tolvan/settings.json": "{}" });
  // The first line of a session file. The offered folder is taken from its cwd, not from where the
  // file lies.
  const header = (cwd: string) =>
    JSON.stringify({ type: "session", version: 3, id: "s", timestamp: "2026-01-01", cwd });
  const files = { ".tolvan/agent/sessions/shop/1.jsonl": `${header(shop.root)}\n`, "Documents/Tolvan/notes.md": "" };
  const app = await openApp({ provider: false, firstRun: true, files });
  const { page } = app;
  // The default folder cannot become a project.
  writeFiles(app.agentDir, { "sessions/default/1.jsonl": `${header(join(app.home, "Documents/Tolvan"))}\n` });
  // toMatchObject wants arrays of equal length, so this also proves that the default folder is
  // left out.
  expect(await app.request("onboarding.folders", {})).toMatchObject([{ folder: shop.root }]);
  await page.click({ text: "Create a workspace", within: STEPS });
  await page.see({ text: "git · main" });

  // Longer than a name may be.
  vi.spyOn(app.shell.dialogs, "pickFolder").mockResolvedValue(`${app.home}/gone${" far away".repeat(9)}`);
  // The picked folder does not exist. Picking it still works, and the failure comes only when
  // Continue asks for the workspace.
  allowRefusal("workspace.create", "does not exist");
  await pressButton(page, "Choose another folder…");
  await page.see({ text: /^gone far/ });
  await app.screenshots("setup-workspace");
  await pressButton(page, "Continue");
  await page.see({ text: /^workspace.create failed/ });
  await page.click({ label: "Dismiss" });

  // No step back is needed first: after the failure the list of folders is still there to choose
  // from.
  await page.click({ text: shop.root });
  // A name of blanks alone counts as none.
  await page.fill({ label: "Workspace name" }, "  ");
  await page.see({ label: "Continue", selector: ":disabled" });
  // The line break at the end works as Enter and leaves the step.
  await page.type("shop\n");
  await page.see({ text: "Trust shop?" });
  await page.see("[role=radiogroup]");
  await app.screenshots("setup-trust");
  // As when the last step was left by a double click.
  const { x, y } = await page.box({ label: "Continue" });
  await page.hover({ label: "Continue" });
  // The second half of a double click, five pixels inside the button. If it were obeyed, the step
  // would be left before an answer was chosen, and the click on "Don't trust" would find nothing.
  const secondClick = { x: x + 5, y: y + 5, button: "left", clickCount: 2 };
  for (const type of ["mousePressed", "mouseReleased"])
    await page.send("Input.dispatchMouseEvent", { type, ...secondClick });
  await page.click({ text: "Don't trust" });
  await pressButton(page, "Continue");
  await atStep(app, 6);
  expect(await app.request("trust.check", { folder: shop.root })).toBeNull();
  await pressButton(page, "Back");
  await page.see({ label: "Don't trust", selector: ":checked" });
});

test("a provider is signed in to in the dialog over it", async () => {
  // The token comes at once, so the dialog asks nothing of its own and goes straight to its end.
  const northwind = accountProvider(async () => "token");
  const app = await openApp({
    provider: false,
    firstRun: true,
    registerProviders: (models) => models.registerProvider(northwind),
  });
  const { page } = app;
  await pressButton(page, "Continue");
  await pressButton(page, "With an account");
  await tabTo(page, "Search providers");
  await page.type("north");
  await page.press("ArrowDown");
  await pressButton(page, "Sign in…");
  await pressButton(page, "Done");
  await page.see({ text: "Signed in: Northwind" });
  await pressButton(page, "Continue");
  await atStep(app, 3);
});

test("a session opens over it, and finishing it in one window ends it in all", async () => {
  const app = await openApp({ provider: false, firstRun: true });
  const { page } = app;
  app.server.install(app.agentDir);
  // The provider was installed while the app was running, so the models are read again before a
  // session is made that needs one.
  await app.request("models.refresh", { sessionId: null });
  const sessionId = await app.createSession((await app.addProject()).workspaceId);
  app.server.reply("They work.");
  await app.request("session.prompt", { sessionId, text: "Refunds", images: [] });
  // Searching the session as text waits for the reply wherever in its data it ends up.
  await expect.poll(async () => JSON.stringify(await app.session(sessionId))).toContain("They work.");
  await page.press("CmdOrCtrl+K");
  await page.see("dialog input:focus");
  await page.type("Refunds");
  await page.click("dialog [role=listbox] [role=option]");
  await page.see({ text: "They work." });
  // Asking for a new session leads back to the setup, as it is not finished yet.
  await page.press("CmdOrCtrl+N");
  await atStep(app, 1);

  await app.request("window.new", {});
  // waitUntil polls until the window exists and returns it, where a plain read could come too
  // early.
  const second = app.driver.page(await vi.waitUntil(() => app.shell.windows()[1]));
  await second.click({ text: "Check tools", within: STEPS });
  await pressButton(second, "Finish");
  // Nothing was clicked in the first window; the end reaches it from the second.
  await page.see(BOX);
});

test("whoever has a model and a settings file already never sees it", async () => {
  // Unlike the other tests, this one leaves out provider: false, so the app starts with a provider
  // in place.
  await (await openApp({ firstRun: true })).page.see(BOX);
});
