// The agent's packages and resources, and the sessions that load them.
import { builtInExtensions } from "@tolvan-ai/cli";
import { Extensions } from "../../extensions/extensions";
import { runTool } from "../../git/tool-runner";
import type { ProjectTrust } from "../../settings/project-trust";
import type { Frame } from "../frame";
import type { Sessions } from "./sessions";

/**
 * Builds the service for the agent's packages and resources, and links it to the sessions and to
 * project trust through callbacks. The host reports issues and reloads resources per folder, and
 * trust is kept through writes by the trust service.
 */
interface ExtensionLinks {
  readonly sessions: Sessions;
  readonly trust: ProjectTrust;
}

export function wireExtensions({ agentDir, t }: Frame, { sessions: { host }, trust }: ExtensionLinks): Extensions {
  return new Extensions({
    t,
    agentDir,
    builtins: builtInExtensions.filter(({ builtin }) => builtin).map(({ name }) => name),
    issues: (folder) => host.issues(folder),
    reload: (folder) => host.reloadResources(folder),
    keepTrust: (folder) => trust.keepThroughWrite(folder),
    async commit(cwd) {
      const run = await runTool("git", { cwd, args: ["rev-parse", "--short", "HEAD"] });
      // A failed git run and an empty output both end as null, so a folder without a commit is no
      // error here.
      return (run.kind === "ok" && run.stdout.trim()) || null;
    },
  });
}
