export type * from "./agent-session";
export { controlsOf, type SubagentEnd } from "./controls";
export {
  type AgentSessionServices,
  createAgentSession,
  createAgentSessionFromServices,
  createAgentSessionServices,
} from "./create";
export { type AgentSessionRuntime, createAgentSessionRuntime, type SessionFactory } from "./runtime";
export { totalUsage } from "./subagent";
