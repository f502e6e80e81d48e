// Runs the system's own small programs; never through a shell.
import { Socket } from "node:net";
import { errorCode, programOutput, startIndependentProgram } from "@tolvan-ai/base";

/** An opener may stay in the foreground for as long as the opened program runs. */
const OPENED_AFTER_MS = 2000;
/** Moving a large folder to the trash takes its time, and the system may ask the user something. */
const LONGEST_RUN_MS = 600_000;

/** Runs a program to its end. Fails with the program's own words. */
export async function run(program: string, values: readonly string[], env: NodeJS.ProcessEnv): Promise<void> {
  await programOutput(program, values, { env, timeoutMs: LONGEST_RUN_MS });
}

/** Starts a program that opens something, and may outlive the app. */
export function runOpener(program: string, values: readonly string[], env: NodeJS.ProcessEnv): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = startIndependentProgram(program, values, { env, stderr: "pipe" });
    let words = "";
    const hear = (chunk: Buffer) => {
      words += chunk;
    };
    const letGo = () => {
      clearTimeout(timer);
      child.stderr?.off("data", hear);
      if (child.stderr instanceof Socket) child.stderr.unref();
      resolve();
    };
    const timer = setTimeout(letGo, OPENED_AFTER_MS);
    const fail = (message: string) => {
      clearTimeout(timer);
      reject(new Error(message));
    };
    child.stderr?.on("data", hear);
    child.on("error", (error) => fail(errorCode(error) === "ENOENT" ? `${program} is not installed.` : error.message));
    child.on("exit", (code) => code === 0 && letGo());
    child.on("close", (code) => code !== 0 && fail(words.trim() || "No program opens this kind of file."));
  });
}
