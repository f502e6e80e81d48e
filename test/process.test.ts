// The built program as a process of its own: starting, starting twice, being killed.
import { execFileSync } from "node:child_process";
import { existsSync, readdirSync, readFileSync, watch } from "node:fs";
import { join } from "node:path";
import { createHold, toolCall } from "@tolvan-ai/ai/testing";
import { fileBlock } from "@tolvan-ai/cli/attached-files";
import { beforeAll, expect, test } from "vitest";
import { ROOT } from "../src/testing/app";
import { BOX, say } from "../src/testing/composer";
import { DATA, processesWith } from "../src/testing/faults";
import { tempFolder, writeFiles } from "../src/testing/folders";
import { PIXEL } from "../src/testing/host-project";
import { openApp } from "../src/testing/open-app";
import { runProgram, startDriven } from "../src/testing/program";
import { addSession, NOTICE, row } from "../src/testing/sidebar";

const ENTRY = join(ROOT, "dist", "main", "index.js");
/** The program starts a browser of its own. */
const STARTING = { timeout: 40_000 };

// The tests run what lies in dist, so it is built first. execFileSync throws if the build fails,
// and then no test runs against an older result.
beforeAll(() => {
  execFileSync(process.execPath, [join(ROOT, "scripts", "build.js")]);
});

test("a second start ends, and the first instance opens a window again", async () => {
  const app = await openApp();
  app.window.close();
  // Unless the old window is known to be gone, the check for a focused window below could be met
  // by it.
  await expect.poll(() => app.shell.windows()).toEqual([]);

  expect(await runProgram(ENTRY, app.home).ended).toBe(0);
  await expect.poll(() => app.shell.focusedWindow()).not.toBeNull();
  await app.page.see({ label: "New session" });
});

test("killed while it writes its state file, it starts again with everything that was saved", async () => {
  // So large that the writing takes long enough to be hit.
  const saved = {
    version: 3,
    settings: { language: "zh-CN", onboarded: true },
    workspaces: [],
    sessions: {},
    ballast: "x".repeat(60_000_000),
  };
  const home = tempFolder({ [`${DATA}/desktop-state.json`]: JSON.stringify(saved) });
  const readState = () => JSON.parse(readFileSync(join(home, DATA, "desktop-state.json"), "utf8"));

  const killed = runProgram(ENTRY, home);
  // The first change to a file whose name begins with desktop-state, which takes in a temporary
  // one beside it, brings the kill. SIGKILL can't be handled, so the program gets no chance to
  // finish the write. The folder exists already because the saved state was put there.
  const watcher = watch(
    join(home, DATA),
    (_, name) => name?.startsWith("desktop-state") && killed.child.kill("SIGKILL"),
  );
  await killed.ended;
  watcher.close();
  // A file cut off in the middle would already fail in JSON.parse.
  expect(readState().settings).toEqual(saved.settings);

  const next = runProgram(ENTRY, home);
  await expect
    .poll(() => next.output, STARTING)
    .toBe("There is no display: Tolvan runs with its windows drawn off screen.\n");
  // The saved list was empty, so a default workspace shows that the second start has written the
  // file itself. Each try parses the whole file, hence the longer interval.
  await expect.poll(() => readState().workspaces, { interval: 300, ...STARTING }).toMatchObject([{ default: true }]);
  next.child.kill("SIGHUP"); // as when its terminal closes
  expect(await next.ended).toBe(0);
  expect(readState().settings).toEqual(saved.settings);
  // Whatever the killed write left beside the state file has to be gone too.
  expect(readdirSync(join(home, DATA)).filter((name) => name.startsWith("desktop-state"))).toEqual([
    "desktop-state.json",
  ]);
});

test.runIf(process.platform === "linux")(
  "killed in a run, it leaves no process, and starts again where it was",
  async () => {
    const app = await openApp();
    const { workspaceId, folder } = await app.addProject();
    await app.request("trust.decide", { folder, choice: "trust" });
    // The first run only prepares the project and its trust. It has to end before another process
    // starts on the same home.
    await app.quit();
    const start = { workspaceId, location: { kind: "local" }, model: null, approval: { tier: "yolo", plan: false } };
    // This runs as text inside the page, so values go in as JSON literals. The follow-up is sent
    // while the first prompt is still at work, with a picture and the block that names it.
    const work = `(async () => {
    const { sessionId } = (await tolvan.request("session.create", ${JSON.stringify(start)})).value;
    await tolvan.request("session.prompt", { sessionId, text: "Run it", images: [] });
    const text = "And then this" + ${JSON.stringify(`\n\n${fileBlock("shot.png")}`)};
    await tolvan.request("session.followUp", { sessionId, text, images: [${JSON.stringify(PIXEL)}] });
  })()`;
    // The script imports the built entry into its own process, which gives it the window, and
    // sends the work once that is ready.
    writeFiles(app.home, {
      "drive.mjs": `const { shell } = await import(${JSON.stringify(ENTRY)});
      const [window] = shell.windows();
      window.on("ready", () => window.later(({ session }) => session.evaluate(${JSON.stringify(work)})));`,
    });
    const stubborn = join(app.home, "stubborn");
    app.server.reply(toolCall("write", { path: "notes.txt", content: "Half of the work" }));
    // An ignored signal stays ignored across exec, so the sleep does not react to SIGTERM. The one
    // path serves as a marker file and as the process name, which makes the process findable by
    // the home folder in it.
    app.server.reply(toolCall("bash", { command: `trap "" TERM; touch ${stubborn}; exec -a ${stubborn} sleep 100` }));

    const program = runProgram(join(app.home, "drive.mjs"), app.home);
    const drafts = join(app.home, DATA, "drafts");
    const kept = () => readdirSync(drafts).filter((name) => name.endsWith(".json"));
    // The poll yields false until the command has started, then the number of drafts. Killing
    // before all three are on disk would leave less to restore.
    await expect.poll(() => existsSync(stubborn) && kept().length, STARTING).toBe(3);
    program.child.kill("SIGKILL");
    // Only the program itself was killed, yet its stubborn child must disappear as well.
    await expect.poll(() => processesWith(app.home)).toEqual([]);

    await app.restart();
    await app.page.see({ text: /ended unexpectedly while “Run it” was working/, selector: NOTICE });
    await app.page.see({ text: "Run it", within: ".transcript" });
    await app.page.see({ text: "Undo this turn" });
    // The follow-up that was never sent is back in the box, without the block for its picture. The
    // last check of this test shows that the picture is still attached when Enter sends it.
    await expect.poll(() => app.page.text(BOX)).toBe("And then this");
    await app.screenshot("after-kill");
    app.server.reply("Going on.");
    await app.page.press("Enter");
    await app.page.see({ text: "Going on." });
    expect(app.server.requests.at(-1)?.messages.at(-1)?.images).toEqual([PIXEL]);
  },
);

test("told to end in a run, as when the system shuts down, it stops the run and asks nobody", async () => {
  const app = await openApp();
  await addSession(app, (await app.addProject()).workspaceId, "Here");
  await app.quit();
  const program = await startDriven(app.home);
  await program.page.click(row("Here"));
  await program.page.see({ text: "Done." });

  const hold = createHold();
  app.server.reply({ text: "Never said.", hold });
  await say(program, "Go");
  // The reply is held back and never released, so the run is surely under way when the signal
  // comes. A question to the user would keep the program from ending, as nobody answers here.
  await hold.reached;
  program.child.kill("SIGTERM");
  expect(await program.ended).toBe(0);
});

test("what npm adds for its scripts reaches no terminal", async () => {
  const app = await openApp();
  await addSession(app, (await app.addProject()).workspaceId, "Here");
  await app.quit();
  const { page } = await startDriven(app.home, { npm_command: "start", EDITOR: "vi" });
  await page.click(row("Here"));
  await page.see({ text: "Done." });
  await page.press("Control+`");
  const lines = () => page.texts(".xterm-rows > div");
  // Typing waits for the shell's prompt, or the first keys could be lost.
  await expect.poll(lines).toContainEqual(expect.stringMatching(/[$#]/));
  await page.type('echo "<$npm_command$EDITOR>"\n');
  // The echoed command has its quotes and names, so only the output can begin with <>. Had the two
  // variables come through, it would be <startvi>.
  await expect.poll(lines).toContainEqual(expect.stringMatching(/^<>/));
});

test("a failure that nobody catches is logged and recorded, and the program goes on", async () => {
  const home = tempFolder({
    "fail.cjs": `process.on("SIGUSR2", () => {
      Promise.reject(new Error("Rejected."));
      throw new Error("Thrown.");
    });`,
  });
  const program = runProgram(ENTRY, home, { NODE_OPTIONS: `--require ${join(home, "fail.cjs")}` });
  // The state file shows that the start is far enough along for the failures to meet a running
  // program.
  await expect.poll(() => existsSync(join(home, DATA, "desktop-state.json")), STARTING).toBe(true);
  program.child.kill("SIGUSR2");

  const recorded = () => JSON.parse(readFileSync(join(home, ".tolvan/agent/crashes.json"), "utf8"));
  // The throw comes first although the rejection is made before it: a rejection is reported only
  // after the handler has run.
  const failures = [{ message: "Thrown." }, { message: "Rejected." }];
  await expect.poll(recorded).toMatchObject(failures);

  // As when its terminal has closed.
  for (const output of [program.child.stdout, program.child.stderr]) output?.destroy();
  // The pipes have no reader now, so logging can fail in its turn. Both failures must still be
  // recorded, which makes four entries, and must not end the program.
  program.child.kill("SIGUSR2");
  await expect.poll(recorded).toMatchObject([...failures, ...failures]);
  program.child.kill("SIGTERM");
  expect([await program.ended, program.output]).toEqual([
    0,
    expect.stringContaining("Uncaught failure Error: Thrown."),
  ]);
});

test("without a browser it ends with a sentence and code 1", async () => {
  const home = tempFolder();
  const program = runProgram(ENTRY, home, { TOLVAN_BROWSER: join(home, "no-browser") });
  expect(await program.ended).toBe(1);
  // The s flag lets the dot cross line breaks between the sentence and the path.
  expect(program.output).toMatch(/Tolvan failed to start.*no-browser/s);
});
