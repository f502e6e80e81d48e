// The sessions that are open in the application, each bound to its agent runtime.
export { SessionHost } from "./host";
export type { HostedSession } from "./hosted-session";
export type { FolderFiles, RemoteTarget, SessionHostOptions } from "./options";
