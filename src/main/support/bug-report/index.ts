// What a problem report holds, and how it reaches the maker.
export { type CrashRecord, clearCrashes, readCrashes } from "./crashes";
export { reportFiles } from "./files";
export { ownSecrets } from "./own-secrets";
export { gatewayToken, uploadReport } from "./upload";
