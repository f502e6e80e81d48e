// The development servers that a project's launch file names.
export { DevServers, SERVER_TIMEOUT_SECONDS } from "./dev-servers";
