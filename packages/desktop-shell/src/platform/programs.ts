// Runs the system's own small programs; never through a shell.
import { execFile, spawn } from "node:child_process";
import { Socket } from "node:net";
import { codeOf } from "../failures";

/** An opener may stay in the foreground for as long as the opened program runs. */
const OPENED_AFTER_MS = 2000;

/** Fails with the program's own words. */
export function run(program: string, values: readonly string[], env: NodeJS.ProcessEnv): Promise<void> {
  return new Promise((resolve, reject) => {
    execFile(program, values, { env, windowsHide: true }, (error, _output, words) => {
      if (error) reject(new Error(words.trim() || error.message, { cause: error }));
      else resolve();
    });
  });
}

/** Starts a program that opens something, and may outlive the app. */
export function runOpener(program: string, values: readonly string[], env: NodeJS.ProcessEnv): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, values, { env, detached: true, stdio: ["ignore", "ignore", "pipe"] });
    let words = "";
    const hear = (chunk: Buffer) => {
      words += chunk;
    };
    const letGo = () => {
      clearTimeout(timer);
      child.stderr.off("data", hear);
      if (child.stderr instanceof Socket) child.stderr.unref();
      child.unref();
      resolve();
    };
    const timer = setTimeout(letGo, OPENED_AFTER_MS);
    const fail = (message: string) => {
      clearTimeout(timer);
      reject(new Error(message));
    };
    child.stderr.on("data", hear);
    child.on("error", (error) => fail(codeOf(error) === "ENOENT" ? `${program} is not installed.` : error.message));
    child.on("exit", (code) => code === 0 && letGo());
    child.on("close", (code) => code !== 0 && fail(words.trim() || "No program opens this kind of file."));
  });
}
