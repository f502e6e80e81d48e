/*
 * Drives `DevServers` with shell commands in test terminals and follows a server's status from
 * starting to running, exited or stopped. Cases that start a server go through `project`, which
 * gives them a folder, terminals and a launch file of their own. A start only opens the tab, so
 * the cases then wait with `settled` or poll the status before they compare it.
 */
import { createServer } from "node:net";
import { describe, expect, onTestFinished, test } from "vitest";
import { tempFolder } from "../../../testing/folders";
import { freePort } from "../../../testing/free-port";
import { testTerminals } from "../../../testing/terminals";
import { writeFiles } from "../../../testing/write-files";
import { DevServers } from ".";
import { parseLaunch } from "./launch-config";

/**
 * An upper limit, not a delay: `settled` returns as soon as the server has left "starting".
 */
const PATIENT_MS = 30_000;
/** Reserved, so nothing answers there. */
const SILENT_PORT = 4;

/**
 * With null the folder has no launch file. `write` replaces the file later, and the next start
 * reads it anew. `status` tells of the first server only, and is undefined until a start has read
 * the file.
 */
function project(launch: object | null) {
  const folder = tempFolder();
  const write = (file: object) => writeFiles(folder, { ".tolvan/launch.json": JSON.stringify(file) });
  if (launch) write(launch);
  const terminals = testTerminals();
  const servers = new DevServers({ cwd: () => folder, terminals, onChange: () => {} });
  return { servers, terminals, write, status: () => servers.list()[0]?.status };
}

/**
 * On the default port a run can leave "starting" only by ending.
 */
function web(command: string, port = SILENT_PORT) {
  return { name: "web", command, port };
}

describe("dev servers", () => {
  test("start once, run when their port answers, and stop", async () => {
    const port = await freePort();
    const { servers, terminals, status } = project({ servers: [web("sleep 600", port)] });

    // Both calls read the file first. The one that goes on first records its run without another
    // wait, so the other finds it live and opens no tab.
    await Promise.all([servers.start("web", "user"), servers.start("web", "tolvan")]);
    // The command only sleeps. This listener answers in its place, as the probe asks only whether
    // something accepts the connection.
    const listener = createServer().listen(port, "127.0.0.1");
    onTestFinished(() => void listener.close());
    expect(terminals.state().tabs).toHaveLength(1);
    const server = await servers.settled("web", PATIENT_MS);
    expect([server.status.kind, servers.url(server)]).toEqual(["running", `http://localhost:${port}/`]);
    servers.stop("web");
    // `stop` only asks the terminal to end the command; the status follows once the exit is
    // reported.
    await expect.poll(status).toEqual({ kind: "stopped" });
    expect(() => servers.stop("web")).toThrow("web is not running.");
  });

  test("say why they ended, and start again in a new tab", async () => {
    // The 3000 numbers exceed the 30 lines that are read back. For "web" the line beginning
    // "TypeError:" wins over the later "bye"; for "taken" no line has a telling word, so the last
    // one that is neither npm's nor the repeated command counts.
    const { servers, terminals } = project({
      servers: [
        web("seq 1 3000; echo 'TypeError: no port'; echo 'npm error code 1'; echo bye; exit 1"),
        // npm's own last words name only the place of its log.
        { ...web("echo '{}' > package.json; npm run nothing"), name: "api" },
        { ...web("echo '> dev'; echo 'Port 3000 is taken'; echo 'npm error code 1'; exit 1"), name: "taken" },
      ],
    });
    await servers.start("web", "user");
    expect((await servers.settled("web", PATIENT_MS)).status).toEqual({
      kind: "exited",
      code: 1,
      line: "TypeError: no port",
    });
    await servers.start("api", "user");
    expect((await servers.settled("api", PATIENT_MS)).status).toMatchObject({
      line: expect.stringContaining('Missing script: "nothing"'),
    });
    await servers.start("taken", "user");
    expect((await servers.settled("taken", PATIENT_MS)).status).toMatchObject({ line: "Port 3000 is taken" });
    await servers.start("web", "user");
    // The second start of "web" closed its ended tab, t1, before it opened t4.
    expect(terminals.state().tabs.map((tab) => tab.id)).toEqual(["t2", "t3", "t4"]);
  });

  test("start with the command that the user saw, though another has taken its place in the file", async () => {
    const { servers, terminals, status, write } = project({ servers: [web("exit 1")] });
    await servers.start("web", "user", "exit 1");
    expect((await servers.settled("web", PATIENT_MS)).status.kind).toBe("exited");
    write({ servers: [web("exit 2")] });
    await expect(servers.start("web", "user", "exit 1")).rejects.toThrow("has changed");
    // The refusal comes before the old tab is closed, so one remains. The old exit belongs to
    // "exit 1", not to the "exit 2" now in the file, hence "stopped".
    expect([status(), terminals.state().tabs.length]).toEqual([{ kind: "stopped" }, 1]);
  });

  test("go on starting past the wait, until their tab is closed", async () => {
    const { servers, terminals, status } = project({ servers: [web("sleep 600")] });
    await servers.start("web", "tolvan");
    expect((await servers.settled("web", 20)).status.kind).toBe("starting");
    // A signal that has already aborted fires no event; the first check inside `settled` sees it,
    // or this would wait ten minutes.
    expect((await servers.settled("web", 600_000, AbortSignal.abort())).status.kind).toBe("starting");
    terminals.close(servers.tabOf("web"));
    await expect.poll(status).toEqual({ kind: "stopped" });
    expect(() => servers.tabOf("web")).toThrow("web has no open Terminal tab.");
  });

  // No row has a server named "api", so each start fails before a tab is opened.
  test.each([
    [null, /^There is no .*launch\.json\. .*background command/],
    [{ servers: [] }, /has no server named "api"\.$/],
    [{ servers: [web("x")] }, /has no server named "api"; it has web\.$/],
    [{ servers: [web("x"), web("y")] }, /is not valid: Two servers are named "web"\.$/],
    [{ servers: [web("x", 65_536)] }, /is not valid: \/servers\/0\/port /],
    [{ servers: [{ ...web("x"), path: "@example.com" }] }, /is not valid: \/servers\/0\/path /],
  ])("refuse a start with the launch file %j", async (launch, message) => {
    await expect(project(launch).servers.start("api", "user")).rejects.toThrow(message);
  });

  test("call a file that is not JSON invalid", () => {
    expect(parseLaunch("{")).toMatchObject({ file: { kind: "invalid" }, servers: [] });
  });
});
