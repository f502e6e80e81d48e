// The agent's file and shell tools, working on a machine.
export { remoteToolDefinitions } from "./definitions";
