// The Changes pane with 2,000 changed files, and a comparison of 10,000 lines: until they show, and while they are used.
import { execFileSync } from "node:child_process";
import { RunningApp } from "../src/testing/app";
import { writeFiles } from "../src/testing/write-files";
import { type Benchmark, type Row, timeMs } from "./measure";

/**
 * Each holds one line, so the size of the list is what is tested. With `long.ts` the folder has
 * 2,001 changed files.
 */
const FILES = 2000;
const DIFF_LINES = 10_000;
/**
 * Two seconds of frames at 60 fps.
 */
const FRAMES = 120;

/** Does something before every frame. */
async function frameRate(app: RunningApp, what: string, step: string): Promise<Row> {
  // The step is pasted as source into a script that runs in the page, so no call from this process
  // falls between two frames. 120 frames in 2,000 ms give 60 fps.
  const value = await app.page.evaluate<number>(`(async () => {
    const start = performance.now();
    for (let frame = 0; frame < ${FRAMES}; frame++) {
      ${step};
      await new Promise(requestAnimationFrame);
    }
    return ${FRAMES} * 1000 / (performance.now() - start);
  })()`);
  return { what, value, unit: "fps", aim: { atLeast: 55 } };
}

async function measure(app: RunningApp): Promise<Row[]> {
  const { page } = app;
  const { workspaceId, folder } = await app.addProject();
  // Nothing is committed afterwards, so git sees each of these files as untracked, and the
  // uncommitted scope below covers them.
  execFileSync("git", ["init", "-q"], { cwd: folder });
  const long = Array.from({ length: DIFF_LINES }, (_, index) => `export const value${index} = compute(${index});\n`);
  writeFiles(
    folder,
    Object.fromEntries(Array.from({ length: FILES }, (_, index) => [`src/file-${index}.ts`, "new\n"])),
  );
  writeFiles(folder, { "long.ts": long.join("") });
  const sessionId = await app.createSession(workspaceId);
  // The reply must be waiting before the prompt asks for it. The prompt's text then serves to find
  // the session on the page.
  app.server.reply("Ready.");
  await app.request("session.prompt", { sessionId, text: "Many", images: [] });
  await page.click({ text: "Many" });
  await page.see({ text: "Ready." });
  const scroll = (selector: string) => `document.querySelector("${selector}").scrollTop += 100`;
  const shown = (selector: string) => page.waitFor(`document.querySelector("${selector}") !== null`);

  // The wait starts together with the request, so the time runs until the first row is in the
  // document, not just until the request is answered.
  const listMs = await timeMs(() =>
    Promise.all([app.request("panel.open", { sessionId, pane: "changes" }), shown(".changes-row")]),
  );
  const list = await frameRate(app, "scrolling that list", scroll(".changes-files"));
  const source = { kind: "git", scope: { kind: "uncommitted" } } as const;
  const diffMs = await timeMs(() =>
    Promise.all([
      app.request("files.openComparison", { sessionId, path: "long.ts", source }),
      shown(".changes-diff-line"),
    ]),
  );
  const diff = await frameRate(app, "scrolling that diff", scroll(".changes-diff"));
  // `insertText` goes to whatever has the focus, so the comment's box must have it before typing
  // starts.
  await page.click(".changes-diff-line > button");
  await shown(".changes-diff textarea:focus");
  const typing = await frameRate(app, "typing a comment in it", `document.execCommand("insertText", false, "a")`);
  return [
    { what: "the Changes pane shows 2,000 changed files", value: listMs, unit: "ms" },
    list,
    { what: "a comparison shows 10,000 new lines", value: diffMs, unit: "ms" },
    diff,
    typing,
  ];
}

export default (async () => {
  const app = await RunningApp.launch();
  // Closes the application after a failed measurement too, and still passes the failure on.
  return measure(app).finally(() => app.close());
}) satisfies Benchmark;
