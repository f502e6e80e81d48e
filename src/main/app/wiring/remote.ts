// The servers, and how a workspace on one of them gets its machine, its mirror folder and its sessions' folder.
import { join } from "node:path";
import { SessionManager } from "@tolvan-ai/cli";
import type { ServersView } from "../../../shared/servers";
import { Stream } from "../../base/streams";
import type { FileIndex, FileLister } from "../../files/file-index";
import type { Workspace } from "../../frame/store";
import type { GitService } from "../../git/git-service";
import type { RemoteFolders } from "../../projects/sessions";
import { requireWorkspace } from "../../projects/workspaces";
import { PROMPT_TIMEOUT_MS } from "../../remote/machine-prompts";
import { listRemoteFiles } from "../../remote/remote-files";
import { firstMirror, makeLocalFolder, RemotePaths } from "../../remote/remote-paths";
import { machineGit, remoteTarget } from "../../remote/remote-session";
import { defaultAgent, Servers } from "../../remote/servers";
import type { RemoteTarget } from "../../session/session-host";
import type { Frame } from "../frame";

/**
 * Wires the servers and hands back what a workspace on one of them needs. `target`, `fileLister`
 * and `mirrorOf` look a server up by its id, so one that connects again later needs no new wiring
 * here.
 */
export function wireRemote({ shell, store, agentDir, t }: Frame, fileIndex: FileIndex) {
  const home = shell.folder("home");
  const servers: Servers = new Servers({
    store,
    home,
    sshDir: join(home, ".ssh"),
    agent: defaultAgent(process.platform),
    promptTimeoutMs: PROMPT_TIMEOUT_MS,
    t,
    // `stream` is declared below, so this may only run once wiring is past that line; a call from
    // inside the `Servers` constructor would throw.
    onChange: () => stream.publish(servers.view()),
  });
  const stream = new Stream<ServersView>("servers", null, () => servers.view());
  shell.on("about-to-quit", () => servers.stopConnecting());
  /** Shared by the sessions of a server, whose writes to one repository must take turns. */
  const gits = new Map<string, GitService>();

  // For server `s1` this is `<data folder>/remote/s1`. `standIn` and the `RemotePaths` in `target`
  // must be built on the same root, or they would disagree about where a remote path lies locally.
  const machineRoot = (serverId: string) => join(shell.dataFolder, "remote", serverId);
  /** Apart from the agent's own folders of sessions: only this application can run their tools. */
  const sessionDir = (serverId: string) => join(agentDir, "sessions", "remote", serverId);

  function standIn(serverId: string, path: string): Promise<string> {
    return makeLocalFolder(machineRoot(serverId), path, process.platform);
  }

  // Makes the local folder first, then lists the server's stored sessions. `firstMirror` gets
  // both, and its answer is the result.
  async function mirrorOf(serverId: string, path: string): Promise<string> {
    const mirror = await standIn(serverId, path);
    return firstMirror(mirror, shell.dataFolder, await SessionManager.listAll(sessionDir(serverId)));
  }

  function target(workspaceId: string): RemoteTarget | undefined {
    const { remote } = requireWorkspace(store, workspaceId);
    if (!remote) return undefined;
    const { serverId } = remote.machine;
    const place = {
      machine: servers.handle(serverId),
      name: servers.name(serverId),
      paths: new RemotePaths(machineRoot(serverId), remote.path),
      sessionDir: sessionDir(serverId),
    };
    // The name is part of the key, so a renamed server gets a new `GitService`: `s1 box` and `s1
    // lab` are two entries. Workspaces of one server under one name share an entry.
    const key = `${serverId} ${place.name}`;
    const git = gits.get(key) ?? machineGit(place);
    gits.set(key, git);
    return remoteTarget(place, git, fileIndex, t);
  }

  /** Nothing for a workspace on this computer. */
  function fileLister({ remote }: Workspace): FileLister | undefined {
    // The handle is fetched at each listing, not when the lister is made.
    return remote && (() => listRemoteFiles(servers.handle(remote.machine.serverId), remote.path));
  }

  const folders: RemoteFolders = { sessionDir, standIn };
  return { servers, stream, folders, mirrorOf, target, fileLister };
}
