// Runs before every test file. A worker takes one file after the other, so each leaves the process as it found it.
import { failOnLoggedErrors } from "@tolvan-ai/base/testing";
import { afterAll, expect, vi } from "vitest";
import { replaceEnvironment } from "./home";

const environment = { ...process.env };

afterAll(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
  replaceEnvironment(environment);
  // The whole application is started many times in a process anyway, and is dear to import.
  if (!/[\\/]test[\\/][^\\/]+$/.test(expect.getState().testPath ?? "")) vi.resetModules();
});

failOnLoggedErrors();
