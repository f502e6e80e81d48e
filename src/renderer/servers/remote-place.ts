// Where a remote workspace is, as the pages about workspaces say it.
import type { ConnectionState, ServersView } from "../../shared/servers";
import type { WorkspaceView } from "../../shared/workspaces";
import { useServers } from "../streams";

export type Remote = NonNullable<WorkspaceView["remote"]>;

/** A folder that the user picked on the server of this name. */
export interface RemotePick extends Remote {
  readonly name: string;
}

export interface RemoteMachine {
  readonly name: string;
  readonly state: ConnectionState;
  /** Without the port. */
  readonly address: string;
}

/** Undefined for a server that was removed, and until the view has come. */
export function remoteMachine(view: ServersView | null, remote: Remote | null): RemoteMachine | undefined {
  const server = view?.servers.find(({ id }) => id === remote?.machineId);
  if (!server) return undefined;
  const { name, state, spec, address } = server;
  return { name, state, address: address?.replace(/:\d+$/, "") ?? (spec.kind === "alias" ? spec.alias : name) };
}

export function useRemoteMachine(remote: Remote | null): RemoteMachine | undefined {
  return remoteMachine(useServers(), remote);
}

/** Whether the workspace's files can be read without connecting, for which a server may ask the user for a password. */
export function useWithinReach(remote: Remote | null): boolean {
  const machine = useRemoteMachine(remote);
  return remote === null || machine?.state.kind === "connected";
}

export function remoteLabel(remote: Remote, machine: RemoteMachine | undefined): string {
  return `${machine?.address ?? remote.machineId}:${remote.path}`;
}

/** The folder that the user knows: never the one that stands in for a remote folder. */
export function workspaceFolder({ remote, folder }: WorkspaceView): string {
  return remote?.path ?? folder;
}
