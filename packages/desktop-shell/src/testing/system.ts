// The system around the shell's own tests.
import { type ChildProcess, execFile, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { hostname, tmpdir } from "node:os";
import { join } from "node:path";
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
  /** As "#rrggbb"; only on a display that is `watched`. */
  colorAt(x: number, y: number): string;
  end(): void;
}

/** Lets in only those who know its secret, as a desktop's server does. */
function writeAuthority(file: string): void {
  const fields = [hostname(), "", "MIT-MAGIC-COOKIE-1", "sixteen letters."];
  const entry = fields.flatMap((field) => [0, Buffer.byteLength(field), ...Buffer.from(field)]);
  writeFileSync(file, Buffer.from([1, 0, ...entry]));
}

/** An X display with a window manager. It needs Xvfb and openbox. */
export async function startDisplay(width: number, height: number, { watched = false } = {}): Promise<Display> {
  const screen = `${width}x${height}x24`;
  const folder = mkdtempSync(join(tmpdir(), "display-"));
  const authority = join(folder, "authority");
  writeAuthority(authority);
  const flags = ["-noreset", "-screen", "0", screen, "-auth", authority, ...(watched ? ["-fbdir", folder] : [])];
  const [number, server] = await startServer("Xvfb", ["-displayfd", "1", ...flags]);
  const env = { PATH: process.env["PATH"], DISPLAY: `:${number}`, XAUTHORITY: authority };
  const manager = spawn("openbox", ["--startup", "echo started"], { env, stdio: ["ignore", "pipe", "ignore"] });
  await new Promise((resolve) =>
    manager.stdout.on("data", (words) => String(words).includes("started") && resolve(null)),
  );
  const programs = [manager, server];
  return {
    environment: env,
    run: async (program, ...values) => (await promisify(execFile)(program, values, { env })).stdout.trim(),
    start: (program, ...values) => void programs.unshift(spawn(program, values, { env, stdio: "ignore" })),
    colorAt(x, y) {
      const pixels = readFileSync(join(folder, "Xvfb_screen0")).subarray(-4 * width * height);
      const color = pixels.readUIntLE(4 * (y * width + x), 3);
      return `#${color.toString(16).padStart(6, "0")}`;
    },
    end() {
      for (const program of programs) program.kill();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
