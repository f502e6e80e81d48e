export { DevServers, type DevServersOptions, SERVER_TIMEOUT_SECONDS } from "./dev-servers";
