/*
 * Runs the tool check with PATH cut down to a temporary folder of scripts, so the results do not
 * depend on what the computer has installed.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { tempFolder } from "../../testing/folders";
import { checkTools } from "./tool-check";

/** The states by tool, on a computer that has only these programs. */
async function statesWith(programs: Record<string, string>, timeoutMs: number) {
  const folder = tempFolder();
  for (const [name, script] of Object.entries(programs)) {
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  }
  // The probes copy the environment as they start, so this must come before the check.
  vi.stubEnv("PATH", folder);
  onTestFinished(() => void vi.unstubAllEnvs());
  const checks = await checkTools(undefined, timeoutMs);
  return Object.fromEntries(checks.map(({ tool, state }) => [tool, state]));
}

test("tells a missing program from one that complains, and finds the packaged ripgrep off the path", async () => {
  // Trimming drops the blank first line, which leaves "pdftotext 4.0" despite exit code 99; a gh
  // that fails yields only its own name.
  const programs = { pdftotext: "printf '\\n pdftotext 4.0 \\nCopyright' >&2; exit 99", gh: "echo bad config; exit 1" };
  expect(await statesWith(programs, 60_000)).toMatchObject({
    git: { kind: "missing" },
    ripgrep: { kind: "found", detail: expect.stringMatching(/^ripgrep \d/), managed: true },
    pdftotext: { kind: "found", detail: "pdftotext 4.0", managed: false },
    gh: { kind: "found", detail: "gh" },
  });
});

test("gives up on a program that hangs", async () => {
  // The script ignores TERM, and sleep needs its full path because PATH holds only the folder.
  expect(await statesWith({ git: "trap '' TERM; /bin/sleep 600" }, 300)).toMatchObject({ git: { kind: "silent" } });
});
