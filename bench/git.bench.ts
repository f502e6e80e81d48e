// Reading the changes of a large repository, against the git commands that give the same facts.
import { execFile } from "node:child_process";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { promisify } from "node:util";
import { GitService } from "../src/main/git/git-service";
import { runTool } from "../src/main/git/tool-runner";
import { withLargeFolder } from "./large-folder";
import { type Benchmark, median, ratioRow, timeMs } from "./measure";

/**
 * An odd number, so that the median is a time that was measured: the fifth of nine.
 */
const RUNS = 9;

const benchmark: Benchmark = () =>
  withLargeFolder(50_000, async (root, paths) => {
    // Without this, git status may write the index it refreshed back to disk, and one run would
    // change the work of the next.
    const env = { ...process.env, GIT_OPTIONAL_LOCKS: "0" };
    const git = (...args: string[]) => promisify(execFile)("git", args, { cwd: root, env });
    await git("init", "-q", "-b", "main");
    await git("add", "-A");
    // With gc.auto at 0 the commit starts no clean-up that would go on in the background during
    // the timing.
    await git("-c", "gc.auto=0", "-c", "user.name=Ada", "-c", "user.email=ada@example.com", "commit", "-qm", "Start");
    for (const [index, path] of paths.entries()) {
      // Every 25th of 50,000 paths makes 2,000 changes: 200 are new, untracked files and 1,800 are
      // edits of tracked ones.
      if (index % 25 === 0) writeFileSync(join(root, index % 250 === 0 ? `${path}.new` : path), "changed\nagain\n");
    }
    // Brings the index's file times up to date before the clock starts; with -q the edited files
    // are no error.
    await git("update-index", "-q", "--refresh");

    const service = new GitService(runTool);
    const ours: number[] = [];
    const theirs: number[] = [];
    // In turns, so that a busy machine weighs on both alike.
    for (let run = 0; run < RUNS; run++) {
      ours.push(await timeMs(() => service.read(root, { kind: "uncommitted" }, [])));
      theirs.push(
        await timeMs(async () => {
          await git("status", "--porcelain=v2", "--branch", "--untracked-files=all", "--no-renames");
          await git("diff", "--numstat", "--no-renames", "HEAD");
        }),
      );
    }
    return [ratioRow("2,000 changes among 50,000 files, against git's own", median(ours), median(theirs), 1.3)];
  });

export default benchmark;
