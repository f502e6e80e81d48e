import { expect, onTestFinished } from "vitest";
import { type AppOptions, RunningApp } from "./app";

export type { RunningApp };

/** The application for the running test, which also fails when an open window's page has logged or thrown an error. */
export async function openApp(options: AppOptions & { readonly expectedErrors?: RegExp } = {}): Promise<RunningApp> {
  const app = await RunningApp.launch(options);
  onTestFinished(async ({ task }) => {
    try {
      if (task.result?.state === "fail" && app.shell.windows().length > 0) await app.screenshot("failure");
      const errors = await Promise.all(app.shell.windows().map((window) => app.driver.page(window).errors()));
      expect(errors.flat().filter((error) => !options.expectedErrors?.test(error))).toEqual([]);
    } finally {
      await app.close();
    }
  });
  return app;
}
