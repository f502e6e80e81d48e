// The one SSH connection of a server.
export { SshConnection, type SshConnectionOptions } from "./connection";
export type { Endpoint, Route } from "./endpoint";
export { afterAwake } from "./late";
export type { Link } from "./link";
