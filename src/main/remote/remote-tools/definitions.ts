// The seven tools. They keep the agent's own handling of arguments and results, and get the model's paths translated.
import { posix } from "node:path";
import { errorMessage } from "@tolvan-ai/base";
import {
  approvalDiffWith,
  createBashToolDefinition,
  createEditToolDefinition,
  createFindToolDefinition,
  createGrepToolDefinition,
  createLsToolDefinition,
  createReadToolDefinition,
  createWriteToolDefinition,
  defineTool,
  GrepArguments,
  placeOfFile,
  repositoryNamesPrograms,
  SeenFiles,
  shownPath,
  type ToolDefinition,
} from "@tolvan-ai/cli";
import { follow, remoteCall } from "../machine";
import { machineRepositories } from "../machine-tools";
import { withFileLock, writeTarget } from "../remote-files";
import { remoteGrep } from "./grep";
import { bashOperations, fileOperations, type RemoteToolOptions } from "./operations";

/**
 * What `RemotePaths` needs to read a path of the model. The composer marks a path with a leading "@", and models copy
 * it; but a folder may really be called "@types".
 */
async function readPath(input: string, { machine, paths }: RemoteToolOptions): Promise<[named: string, home: string]> {
  const [marked] = /^@[^/]*/.exec(input) ?? [];
  const isMark = marked !== undefined && !(await machine.stat(posix.join(paths.remoteCwd, marked)));
  const named = isMark ? input.slice(1) : input;
  return [named, /^~(\/|$)/.test(named) ? await machine.home() : ""];
}

/** Only where it stands alone: "a.txt" is also the end of "/srv/a.txt", and "." that of every sentence. */
function replacePath(text: string, path: string, shown: string): string {
  const alone = new RegExp(`(?<=^|[\\s"'\`(])${path.replace(/\W/g, "\\$&")}(?=$|[\\s"'\`)]|[.,:;](?:\\s|$))`, "g");
  return text.replace(alone, () => shown);
}

function withRemotePath(tool: ToolDefinition, options: RemoteToolOptions, saysPaths = false): ToolDefinition {
  return {
    ...tool,
    async execute(callId, params, ...rest) {
      const given = params["path"];
      if (typeof given !== "string") return tool.execute(callId, params, ...rest);
      return remoteCall(options.name, async () => {
        const path = options.paths.toolPath(...(await readPath(given, options)));
        const shown = (text: string) => replacePath(text, path, given);
        const result = await tool.execute(callId, { ...params, path }, ...rest).catch((error: unknown) => {
          throw path === given ? error : new Error(shown(errorMessage(error)), { cause: error });
        });
        if (!saysPaths) return result;
        const content = result.content.map((part) =>
          part.type === "text" ? { ...part, text: shown(part.text) } : part,
        );
        return { ...result, content };
      });
    },
  };
}

/** A tool that changes a file: in turn with the user's saves, and approved by where it lands on the machine. */
function changingTool(tool: ToolDefinition, options: RemoteToolOptions): ToolDefinition {
  const { machine, paths, name } = options;
  const onMachine = (path: string) => posix.resolve(paths.remoteCwd, path);
  const locked: ToolDefinition = {
    ...tool,
    execute: (callId, params, ...rest) =>
      remoteCall(name, () =>
        withFileLock(machine, onMachine(String(params["path"])), () => tool.execute(callId, params, ...rest)),
      ),
  };
  async function locate(given: string) {
    const path = onMachine(paths.toolPath(...(await readPath(given, options))));
    return { path, target: await writeTarget(machine, path) };
  }
  return {
    ...withRemotePath(locked, options, true),
    async approvalSubject(args) {
      const { path, target } = await remoteCall(name, () => locate(String(args["path"])));
      return { kind: "edit", path: shownPath(path, paths.remoteCwd, posix), ...(target !== path && { target }) };
    },
    approvalDiff: (args) =>
      approvalDiffWith(tool.name, args, async (given, maxBytes) => {
        const found = await follow(machine, (await locate(given)).path);
        return found && machine.readFile(found.path, maxBytes);
      }),
    placeOfFile: (args, { agentDir }) =>
      remoteCall(name, async () => {
        const [{ path, target }, home] = await Promise.all([locate(String(args["path"])), machine.home()]);
        const setting = {
          cwd: paths.localCwd,
          agentDir,
          homeDir: paths.toLocal(home),
          tempDir: paths.toLocal("/tmp"),
        };
        // A guarded folder may itself be a link.
        const isGuarded = placeOfFile(paths.toLocal(path), setting) === "guarded";
        return isGuarded ? "guarded" : placeOfFile(paths.toLocal(target), setting);
      }),
  };
}

function grepTool(options: RemoteToolOptions): ToolDefinition {
  const { machine, paths, name } = options;
  const { name: toolName, label, description, annotations = {} } = createGrepToolDefinition(paths.localCwd);
  return defineTool({
    name: toolName,
    label,
    description,
    annotations,
    parameters: GrepArguments,
    execute: (_callId, args, signal) =>
      remoteCall(name, async () =>
        remoteGrep(machine, paths.absolute(...(await readPath(args.path ?? ".", options))), args, signal),
      ),
  });
}

function bashTool(options: RemoteToolOptions): ToolDefinition {
  const { machine, paths, name } = options;
  const repositories = machineRepositories(machine, name);
  return {
    ...createBashToolDefinition(paths.localCwd, { operations: bashOperations(options) }),
    repositoryNamesPrograms: (opensSubmodules, { cwd }) =>
      repositoryNamesPrograms(paths.toRemote(cwd), opensSubmodules, repositories),
  };
}

/** As on this computer, the agent writes over nothing that the user has saved in a file since it read that. */
function mindfulTools({ machine, paths }: RemoteToolOptions): (tool: ToolDefinition) => ToolDefinition {
  const seen = new SeenFiles((file) =>
    follow(machine, file).then(
      (found) => found && `${found.mtimeMs} ${found.size}`,
      // The tool meets a lost link by itself, and one that is lost after a change must not pass for its failure.
      () => undefined,
    ),
  );
  return (tool) => ({
    ...tool,
    execute(callId, params, ...rest) {
      const path = String(params["path"]);
      const run = () => tool.execute(callId, params, ...rest);
      return seen.during(tool.name, path, posix.resolve(paths.remoteCwd, path), run);
    },
  });
}

/** They bear the names of the built-in tools, and so take their places. */
export function remoteToolDefinitions(options: RemoteToolOptions): ToolDefinition[] {
  const cwd = options.paths.localCwd;
  const files = { operations: fileOperations(options) };
  const mindful = mindfulTools(options);
  return [
    withRemotePath(mindful(createReadToolDefinition(cwd, files)), options),
    changingTool(mindful(createWriteToolDefinition(cwd, files)), options),
    changingTool(mindful(createEditToolDefinition(cwd, files)), options),
    withRemotePath(createLsToolDefinition(cwd, files), options),
    withRemotePath(createFindToolDefinition(cwd, files), options),
    grepTool(options),
    bashTool(options),
  ];
}
