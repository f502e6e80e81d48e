// A session on screen in a real repository, and the steps of the Changes pane.
import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Reply } from "@tolvan-ai/ai/testing";
import { expect } from "vitest";
import { openApp } from "./open-app";
import { row } from "./sidebar";
import { type Files, writeFiles } from "./write-files";

export const FILE_NAMES = ".changes-row > button";

export const panelControl = (label: string | RegExp, nth = 0) => ({ label, within: ".panel-body", nth });

/** With `repository`, the files are its first commit on "main". The Changes pane is open at the end. */
export async function openProject(files: Files, { repository = true } = {}) {
  const app = await openApp();
  const { page } = app;
  const { workspaceId, folder } = await app.addProject(files);
  const git = (...args: string[]) =>
    execFileSync("git", args, { cwd: folder, encoding: "utf8", stdio: "pipe" }).trimEnd();
  if (repository) {
    git("init", "-q", "-b", "main");
    git("config", "user.name", "Ada");
    git("config", "user.email", "ada@example.com");
    git("add", "-A");
    git("commit", "-q", "-m", "Start");
  }
  const sessionId = await app.createSession(workspaceId, "yolo");

  /** One turn of the agent, which ends in `answer`. */
  async function turn(answer: string, ...steps: Reply[]): Promise<void> {
    const asked = app.server.requests.length + steps.length + 1;
    app.server.reply(...steps, answer);
    await app.request("session.prompt", { sessionId, text: "Refunds", images: [] });
    await expect
      .poll(async () => app.server.requests.length === asked && !(await app.session(sessionId)).running)
      .toBe(true);
  }

  await turn("Ready.");
  await page.click(row("Refunds"));
  await page.see({ text: "Ready." });
  await page.press("Control+Shift+D");
  await page.see(".changes-files");
  return {
    app,
    page,
    folder,
    sessionId,
    git,
    turn,
    read: (path: string) => readFileSync(join(folder, path), "utf8"),
    write: (changed: Files) => writeFiles(folder, changed),
    /** The user comes back from another program. */
    comeBack: () => page.evaluate(`dispatchEvent(new Event("focus"))`),
    listed: () => page.texts(FILE_NAMES),
    async chooseScope(name: RegExp): Promise<void> {
      await page.click(".changes-scope");
      await page.click({ label: name, within: "[role=menu]" });
    },
  };
}
