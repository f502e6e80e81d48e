// Runs before every test file. Those that start the browser share their process, so each leaves it as it found it.
import { failOnLoggedErrors } from "@tolvan-ai/base/testing";
import { afterAll, vi } from "vitest";
import { replaceEnvironment } from "./home";

const environment = { ...process.env };

afterAll(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
  replaceEnvironment(environment);
});

failOnLoggedErrors();
