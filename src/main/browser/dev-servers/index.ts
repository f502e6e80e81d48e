// The development servers that a project's launch file names.
export { DevServers, type DevServersOptions, SERVER_TIMEOUT_SECONDS } from "./dev-servers";
