// The system around the shell's own tests.
import { type ChildProcess, execFile, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { readdirSync, readFileSync } from "node:fs";
import { promisify } from "node:util";

export function installed(...programs: string[]): boolean {
  return programs.every((program) => spawnSync("which", [program]).status === 0);
}

/** The ids of the running processes whose command line holds that text. */
export function processesWith(text: string): number[] {
  const holds = (id: string) => {
    try {
      return readFileSync(`/proc/${id}/cmdline`, "utf8").includes(text);
    } catch {
      return false; // it has ended meanwhile
    }
  };
  return readdirSync("/proc")
    .filter((name) => /^\d+$/.test(name) && holds(name))
    .map(Number);
}

/** Starts a server that prints where it listens. */
export async function startServer(program: string, values: string[]): Promise<[place: string, child: ChildProcess]> {
  const child = spawn(program, values, { stdio: ["ignore", "pipe", "ignore"] });
  const [line] = await once(child.stdout, "data");
  return [String(line).trim(), child];
}

export interface Display {
  readonly environment: NodeJS.ProcessEnv;
  /** Gives what the program prints. */
  run(program: string, ...values: string[]): Promise<string>;
  /** Starts a program that runs until the display ends. */
  start(program: string, ...values: string[]): void;
  end(): void;
}

/** An X display with a window manager. It needs Xvfb and openbox. */
export async function startDisplay(width: number, height: number): Promise<Display> {
  const screen = `${width}x${height}x24`;
  const [number, server] = await startServer("Xvfb", ["-displayfd", "1", "-noreset", "-screen", "0", screen]);
  const env = { PATH: process.env["PATH"], DISPLAY: `:${number}` };
  const manager = spawn("openbox", ["--startup", "echo started"], { env, stdio: ["ignore", "pipe", "ignore"] });
  await new Promise((resolve) =>
    manager.stdout.on("data", (words) => String(words).includes("started") && resolve(null)),
  );
  const programs = [manager, server];
  return {
    environment: env,
    run: async (program, ...values) => (await promisify(execFile)(program, values, { env })).stdout.trim(),
    start: (program, ...values) => void programs.unshift(spawn(program, values, { env, stdio: "ignore" })),
    end() {
      for (const program of programs) program.kill();
    },
  };
}
