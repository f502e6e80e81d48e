// Subagents: the tool that starts them, and the care for those in the background.

import type { ExtensionFactory } from "../../api/extension-api";
import { forgetSubagents, type Subagents, subagentsOf } from "./background";
import { BUILT_IN_AGENTS, loadAgentDefinitions } from "./definitions";
import { agentTool } from "./tool";

export {
  AGENT_ENDED_ENTRY,
  AGENT_NOTIFICATION,
  awaitsSubagent,
  backgroundSubagentsEnded,
  reportedAnswer,
} from "./background";
export { DEFAULT_AGENT_TYPE } from "./definitions";

export const agentsExtension: ExtensionFactory = (api) => {
  let subagents: Subagents | undefined;
  api.registerTool(agentTool(api, BUILT_IN_AGENTS));
  // Looks `subagents` up when called, so it follows the current session and answers undefined
  // before the first one starts.
  api.registerTaskStopper((taskId) => subagents?.stop(taskId));

  api.on("session_start", ({ reason }, ctx) => {
    subagents = subagentsOf(api, ctx);
    // Through a reload the subagents work on, so none of them is abandoned.
    if (reason !== "reload") subagents.endAbandoned();
    if (subagents.working > 0) subagents.showStatus();
    for (const problem of loadAgentDefinitions(ctx).problems)
      ctx.ui.notify([...problem, { key: "notice.fileAdvice" }], "warning");
  });
  api.on("before_agent_start", (_event, ctx) => {
    subagents = subagentsOf(api, ctx);
    // Replaces the built-in types registered above. The files are read again before each run, so
    // an edited definition counts without a reload.
    api.registerTool(agentTool(api, loadAgentDefinitions(ctx).definitions));
  });
  api.on("session_shutdown", async ({ reason }, ctx) => {
    if (reason === "reload") return;
    // Waits until each end is reported; forgetting first would let a later lookup create a second,
    // empty record.
    await subagents?.stopAll();
    forgetSubagents(ctx);
  });
};
export { readAgentFiles } from "./definitions";
