// How long a request has to wait for the main process while a terminal prints a flood.
import { tmpdir } from "node:os";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { spawnPty, TerminalService } from "../src/main/terminal-service";
import type { Benchmark } from "./measure";

const MEGABYTES = 100;
const LINE = "\x1b[32mok\x1b[0m compiled src/main/terminal-service/service.ts and its 12 imports in 34 ms";

const benchmark: Benchmark = async () => {
  const terminals = new TerminalService({
    cwd: tmpdir,
    shells: () => [{ kind: "login", file: "sh", args: [], commandArgs: ["-c"], name: "sh", label: "sh" }],
    spawn: spawnPty,
    env: { ...process.env, LINE },
    t: (key) => key,
    readCommand: () => undefined,
    watching: () => true,
    onChange: () => {},
    // What sending it to a window costs this process.
    onOutput: (_id, event) => void Buffer.from(JSON.stringify(event)),
  });
  const { id } = terminals.openCommand("flood", `yes "$LINE" | head -c ${MEGABYTES}000000`, "user");
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  const start = performance.now();
  await terminals.whenExited(id);
  await terminals.lastLines(id, 1);
  const seconds = (performance.now() - start) / 1_000;
  delay.disable();
  terminals.dispose();
  return [
    { what: "Longest wait while a terminal prints 100 MB", value: delay.max / 1e6, unit: "ms", aim: { atMost: 50 } },
    { what: "Terminal output taken in", value: MEGABYTES / seconds, unit: "MB/s" },
  ];
};

export default benchmark;
