// The user's SSH servers.
export { Servers } from "./registry";
export { defaultAgent } from "./route";
