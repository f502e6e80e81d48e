import { allowErrors, discardLater } from "@tolvan-ai/base/testing";
import { onTestFinished } from "vitest";
import type { RequestName } from "../shared/ipc";
import { type AppOptions, RunningApp } from "./app";

export type { RunningApp };

/** The application for the running test, for which an error of any of its pages counts as a logged error. */
export async function openApp(options: AppOptions = {}): Promise<RunningApp> {
  const app = await RunningApp.launch({ lean: true, ...options });
  discardLater(app.home);
  onTestFinished(async ({ task }) => {
    try {
      if (task.result?.state === "fail" && app.shell.windows().length > 0) await app.screenshot("failure");
      // The test has met these already, as errors thrown at it.
      for (const { name, message } of app.refusals) allowRefusal(name, message);
      for (const error of await app.pageErrors()) console.error("In a page:", error);
    } finally {
      await app.stop();
    }
  });
  return app;
}

/** Names a request that the running test makes fail on purpose, with a part of its error's message. */
export function allowRefusal(name: RequestName, words: string): void {
  const literal = (text: string) => text.replace(/[^\w\s]/g, "\\$&");
  allowErrors(new RegExp(`^Request ${literal(name)} failed .*${literal(words)}`, "s"));
}
