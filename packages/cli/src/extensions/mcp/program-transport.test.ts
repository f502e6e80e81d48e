/*
 * Runs real shell programs to check that a server's child processes end with it, and that an
 * overlong error line is shortened while the line after it still arrives.
 */
import { expect, test } from "vitest";
import { isAlive, startParent } from "../../../../../src/testing/processes";
import { ProgramTransport } from "./program-transport";

test.each(["a kill", "closing"])("a server that never answered ends with its children at %s", async (way) => {
  const { parent, pids } = await startParent(
    "packages/cli/src/extensions/mcp/program-transport.ts",
    `const args = ["-c", "sleep 600 & echo $$ $! >&2; wait"];
    const transport = new source.ProgramTransport({ command: "sh", args, env: {}, cwd: "/", onErrorLine: console.log });
    await transport.start();
    process.stdin.on("data", () => transport.close());`,
  );
  // Both must be running first, or the final check would prove nothing.
  expect(pids.map(isAlive)).toEqual([true, true]);
  // SIGKILL leaves the parent no chance to call `close()`.
  if (way === "a kill") parent.kill("SIGKILL");
  else parent.stdin?.write("\n");
  await expect.poll(() => pids.map(isAlive)).toEqual([false, false]);
});

test("a line without an end on a server's error output is not kept whole", async () => {
  const lines: string[] = [];
  // The newline before "last words" ends the 40 MB line, so the two arrive as separate entries.
  const args = ["-c", "head -c 40000000 /dev/zero >&2; printf '\\nlast words' >&2"];
  const onErrorLine = (line: string) => void lines.push(line);
  await new ProgramTransport({ command: "sh", args, env: {}, cwd: "/", onErrorLine }).start();
  await expect.poll(() => lines[1]).toBe("last words");
  expect(lines[0]?.length).toBeLessThan(10_000_000);
});
