// Everything by which one session works on a machine.
import { posix } from "node:path";
import { isInside } from "@tolvan-ai/base";
import { CONTEXT_FILE_NAMES, type ContextFile, type ExtensionDescriptor, MAX_CONTEXT_FILE_BYTES } from "@tolvan-ai/cli";
import type { Translate } from "../../shared/strings";
import type { FileIndex } from "../files/file-index";
import { GitService } from "../git/git-service";
import type { RemoteTarget } from "../session/session-host";
import { FileTooLarge, type Machine, NotFound, runCollected, shellQuote } from "./machine";
import { machineGitFiles, machineToolRunner, remoteDesignFolder } from "./machine-tools";
import { listRemoteFiles, RemoteFiles } from "./remote-files";
import type { RemotePaths } from "./remote-paths";
import { remoteSpawn } from "./remote-terminal";
import { remoteToolDefinitions } from "./remote-tools";

/** By the rules that hold on this computer: a stranger's file above the folder, as in "/tmp", gives no instructions. */
function findContextFiles(folder: string): string {
  return `
    project=${shellQuote(folder === "/" ? "" : folder)}
    owner() { set -- $(ls -dn "$@"); echo "$3"; }
    known=" 0 $(id -u) $(owner "$project/.") "
    is_known() { case "$known" in *" $1 "*) ;; *) false ;; esac; }
    case "$(ls -dn "$project/.")" in d???????w*) closed= ;; *) closed=$project ;; esac
    folder=$project
    while :; do
      for name in ${CONTEXT_FILE_NAMES.map(shellQuote).join(" ")}; do
        file=$folder/$name
        [ -f "$file" ] || continue
        if [ "$folder" = "$closed" ] || { is_known "$(owner "$file")" && is_known "$(owner -L "$file")"; }; then
          printf '%s\\0' "$file"
          break
        fi
      done
      [ -n "$folder" ] || break
      folder=\${folder%/*}
    done`;
}

/** The instruction files of the folder and those above it, the outermost first. */
async function remoteContextFiles(machine: Machine, folder: string): Promise<ContextFile[]> {
  const { end, stdout } = await runCollected(machine, findContextFiles(folder), { cwd: "/" });
  if (end.kind === "aborted") throw new Error("The search for them did not end.");
  const paths = stdout.toString().split("\0", folder.split("/").length).filter(Boolean).reverse();
  const files = paths.map(async (path) => {
    try {
      // They go to the provider unseen, so a link in a clone must not bring in the user's keys.
      const [own, target] = await Promise.all([machine.realPath(posix.dirname(path)), machine.realPath(path)]);
      if (!isInside(own, target, posix)) return [];
      return [{ path, content: new TextDecoder().decode(await machine.readFile(target, MAX_CONTEXT_FILE_BYTES)) }];
    } catch (error) {
      if (error instanceof NotFound || error instanceof FileTooLarge) return [];
      throw error;
    }
  });
  return (await Promise.all(files)).flat();
}

/** Tells the model where it works; it never hears of the mirror folder. */
function remoteFolderExtension(cwd: string, platform: () => string): ExtensionDescriptor {
  return {
    name: "remote-folder",
    hidden: true,
    factory(api) {
      api.on("before_agent_start", ({ systemPromptOptions }) => {
        Object.assign(systemPromptOptions, { cwd, platform: platform() });
      });
    },
  };
}

export interface RemotePlace {
  readonly machine: Machine;
  /** The server's, for failures that the model reads. */
  readonly name: string;
  readonly paths: RemotePaths;
  readonly sessionDir: string;
}

/** Connects to nothing. Each session needs its own, since its files end with it. */
export function remoteTarget(place: RemotePlace, git: GitService, fileIndex: FileIndex, t: Translate): RemoteTarget {
  const { machine, name, paths, sessionDir } = place;
  const folder = paths.remoteCwd;
  let os = "unknown";
  return {
    name,
    folder,
    sessionDir,
    git,
    tools: remoteToolDefinitions(place),
    extension: remoteFolderExtension(folder, () => os),
    files: new RemoteFiles({
      machine,
      folder,
      treeStatus: () => git.treeStatus(folder),
      search: (query, limit) => fileIndex.search(paths.localCwd, query, limit, () => listRemoteFiles(machine, folder)),
    }),
    designFolder: remoteDesignFolder(machine, folder),
    isConnected: () => machine.isConnected(),
    spawn: remoteSpawn(machine, t),
    async loginShell() {
      const facts = await machine.facts();
      os = facts.os;
      return facts.shell;
    },
    contextFiles: () => remoteContextFiles(machine, folder),
  };
}

/** A remote folder can never be trusted, but the user chose it: the programs that its repository names may run. */
export function machineGit({ machine, name }: RemotePlace): GitService {
  return new GitService(machineToolRunner(machine, name), machineGitFiles(machine), () => "all");
}
