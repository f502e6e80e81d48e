// The built program in a process of its own, with no display.
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import type { PageDriver, ShellDriver } from "desktop-shell/testing";
import { onTestFinished } from "vitest";
import { homeEnvironment } from "./home";

export interface Program {
  readonly child: ChildProcess;
  /** What it has printed so far. */
  readonly output: string;
  /** Settles with the exit code. */
  readonly ended: Promise<number | null>;
}

/** The drivers work on its oldest open window. */
export interface DrivenProgram extends Program {
  readonly page: PageDriver;
  choose(label: string): Promise<void>;
  answer(value: Parameters<ShellDriver["answer"]>[1]): Promise<void>;
  countWindows(): Promise<number>;
}

/**
 * One request over the process channel. The answer carries the same `id`, which is how `call`
 * finds its own among several under way.
 */
export interface Call {
  readonly id: number;
  readonly receiver: "page" | "driver" | "windows";
  readonly method: string;
  readonly values: readonly unknown[];
}

/** Runs a script as the user of that home folder, at most until the running test ends. */
export function runProgram(script: string, home: string, environment: NodeJS.ProcessEnv = {}): Program {
  // The channel "ipc" is what makes `child.send` and the "message" event work, and "advanced" lets
  // values such as a RegExp cross it, which JSON would lose. Variables in `environment` win over
  // those of the home folder.
  const child = spawn(process.execPath, [script], {
    env: { ...homeEnvironment(home), ...environment },
    stdio: ["ignore", "pipe", "pipe", "ipc"],
    serialization: "advanced",
  });
  // "close" comes after the output streams have ended, unlike "exit", so `output` is complete once
  // `ended` settles. The code is null when a signal ended the program.
  const program = { child, output: "", ended: once(child, "close").then(([code]) => code) };
  for (const stream of [child.stdout, child.stderr]) {
    stream?.on("data", (piece) => {
      program.output += piece;
    });
  }
  // Waiting for the end keeps the process from outliving its test.
  onTestFinished(async () => {
    child.kill("SIGKILL");
    await program.ended;
  });
  return program;
}

/** Starts as `npm start` does, building what has changed. */
export async function startDriven(home: string, environment?: NodeJS.ProcessEnv): Promise<DrivenProgram> {
  const program = runProgram(join(import.meta.dirname, "driven-start.js"), home, environment);
  const { child, ended } = program;
  // Never fulfils, only rejects, so it can be raced against anything that needs a living program.
  // The race below also handles its rejection, so the kill at the end of a test is not reported as
  // unhandled.
  const gone = ended.then((code) => {
    throw new Error(`The program ended with code ${code}:\n${program.output}`);
  });
  await Promise.race([once(child, "message"), gone]);

  let calls = 0;
  function call<Value>(receiver: Call["receiver"], method: string, ...values: unknown[]): Promise<Value> {
    const id = ++calls;
    const answered = new Promise<Value>((resolve, reject) => {
      // Each call has a listener of its own and passes over other ids, so answers may come in any
      // order. It listens before sending, and stops once answered.
      child.on("message", function hear(answer: { id: number; value: Value; error?: Error }) {
        if (answer.id !== id) return;
        child.off("message", hear);
        if (answer.error) reject(answer.error);
        else resolve(answer.value);
      });
      child.send({ id, receiver, method, values } satisfies Call);
    });
    // Without `gone`, a program that dies during a call would leave the test hanging instead of
    // showing its output.
    return Promise.race([answered, gone]);
  }

  // Any property becomes a remote method: `page.click(target)` sends receiver "page", method
  // "click" and values `[target]`. That includes `then`, so `page` itself must not be awaited.
  const forward = (_: PageDriver, method: string) => call.bind(null, "page", method);
  // Extends the same object instead of copying it, because the stream listeners go on appending to
  // its `output`.
  return Object.assign(program, {
    page: new Proxy<PageDriver>(Object.create(null), { get: forward }),
    choose: (label: string) => call<void>("driver", "choose", label),
    answer: (value: unknown) => call<void>("driver", "answer", value),
    countWindows: () => call<number>("windows", "length"),
  });
}
