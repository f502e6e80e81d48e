/*
 * Both forms of retrying run through one table, with work that fails a set number of times and the
 * platform passed in, so that Windows' rule is tested on any system.
 */
import { expect, test } from "vitest";
import { whenFree, whenFreeSync } from "./when-free";

test.each<[string, typeof whenFree]>([
  ["waiting", whenFree],
  ["at once", async (work, platform) => whenFreeSync(work, platform)],
])("on Windows a file that another program has open is tried again, %s", async (_, run) => {
  const failing = (code: string, times: number) => () => {
    if (times-- > 0) throw Object.assign(new Error(code), { code });
    return "done" as never;
  };
  expect(await run(failing("EPERM", 3), "win32")).toBe("done");
  await expect(run(failing("ENOENT", 1), "win32")).rejects.toThrow("ENOENT");
  await expect(run(failing("EPERM", 1), "linux")).rejects.toThrow("EPERM");
  // This work never succeeds, so each form uses up its 2000 ms of patience.
  await expect(run(failing("EBUSY", Number.POSITIVE_INFINITY), "win32")).rejects.toThrow("EBUSY");
});
