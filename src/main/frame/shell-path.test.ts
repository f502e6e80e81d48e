/*
 * Runs loginShellPath against small scripts in place of a login shell: one that answers, one that
 * does not, one that fails and one that hangs.
 */
import { chmodSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { tempFolder } from "../../testing/folders";
import { loginShellPath } from "./shell-path";

/**
 * The empty entry goes in a merge but stays when the inherited path is returned.
 */
const INHERITED = "/usr/bin::/bin";

// The shell gets `-ilc` as `$1`, so `$2` is the probe.
test.each([
  ["prints a banner", 'echo hello; PATH=/opt/bin:/usr/bin /bin/sh -c "$2"; echo bye', 30_000, "/opt/bin:/usr/bin:/bin"],
  ["prints no path", "echo hello", 30_000, INHERITED],
  ["fails", '/bin/sh -c "$2"; exit 1', 30_000, INHERITED],
  ["hangs", "trap '' TERM; exec sleep 600", 100, INHERITED],
])("a login shell that %s", async (_, script, timeoutMs, path) => {
  const shell = join(tempFolder({ shell: `#!/bin/sh\n${script}\n` }), "shell");
  chmodSync(shell, 0o755);
  expect(await loginShellPath(shell, INHERITED, timeoutMs)).toBe(path);
});
