// The requests about packages, resources, MCP servers and the files that the settings pages list.
import { readMcpServers } from "@tolvan-ai/cli";
import type { McpScope, McpServer } from "../../../shared/extensions";
import { readHooks } from "../../extensions/hooks";
import { readInstructionFiles } from "../../extensions/instructions";
import {
  type McpPatch,
  mcpFile,
  mcpLogFile,
  mcpView,
  patchMcpServer,
  readServerLog,
  removeMcpServer,
  saveMcpServer,
} from "../../extensions/mcp-config";
import { readSubagentFiles } from "../../extensions/subagent-files";
import type { RequestHandlers } from "../../frame/requests";
import type { Services } from "../wiring";

/**
 * Two tables serve the pages about extensions and MCP servers, and both turn the page's folder
 * into a project before they call anything that works by project. Package requests go straight to
 * the `extensions` service, while hooks, instructions and subagents are read from their files. An
 * MCP change finds its scope's file, writes it and then has the sessions reload, so the order
 * within `edit` matters. No parsed MCP configuration is kept here between requests.
 */
export function extensionHandlers({ agentDir, extensions, trust, places: { projectOf, requireLocation } }: Services) {
  return {
    "extensions.read": ({ folder }) => extensions.read(projectOf(folder)),
    "extensions.plan": ({ source, scope, folder }) => extensions.plan(source, scope, projectOf(folder)),
    "extensions.install": ({ source, scope, folder }) => extensions.install(source, scope, projectOf(folder)),
    "extensions.update": ({ source, scope, folder }) => extensions.update(source, scope, projectOf(folder)),
    "extensions.remove": ({ source, scope, folder }) => extensions.remove(source, scope, projectOf(folder)),
    "extensions.stopTask": () => extensions.stopTask(),
    "extensions.dismissTask": () => extensions.dismissTask(),
    "extensions.checkUpdates": ({ folder }) => extensions.checkUpdates(projectOf(folder)),
    "extensions.toggle": ({ change, scope, folder }) => extensions.toggle(change, scope, projectOf(folder)),
    "extensions.choose": ({ source, scope, choices, folder }) =>
      extensions.choose(source, scope, choices, projectOf(folder)),
    "hooks.read": ({ folder }) => readHooks(agentDir, projectOf(folder)),
    "settings.instructions": ({ folder }) => {
      // Instructions need a real folder, which goes to the reader as the page sent it and not
      // through `projectOf`; it is checked before anything is read.
      requireLocation(folder);
      return readInstructionFiles(folder, agentDir, trust.trusted(folder));
    },
    "settings.subagents": ({ folder }) => readSubagentFiles(agentDir, projectOf(folder)),
  } satisfies RequestHandlers;
}

/**
 * Reading joins the configured servers with the live state of one session. Every change ends in
 * `edit`; those to a server that exists pass through `patch` first, which picks the file.
 */
export function mcpHandlers({ agentDir, trust, places: { projectOf }, sessions: { host } }: Services) {
  /** The named session while it is open, else the one that was active last in the folder. */
  function chosenSession(folder: string | null, sessionId: string | null) {
    const named = host.list().find(({ id }) => id === sessionId);
    // A null `sessionId` matches no session, so the folder decides. With both null, or no session
    // in the folder, the answer is null and the view is made without live state.
    const chosen = named ?? (folder === null ? undefined : host.sessionsIn(folder)[0]);
    return chosen ? { id: chosen.id, title: chosen.title, ...host.session(chosen.id).extensions.mcpState() } : null;
  }

  function mcpServer(folder: string | null, name: string): McpServer {
    const server = readMcpServers(agentDir, projectOf(folder)).servers.find((found) => found.name === name);
    if (!server) throw new Error(`No MCP server ${name} here.`);
    return server;
  }

  /** Edits a scope's file, and has the sessions that read it connect anew. */
  async function edit(scope: McpScope, folder: string | null, change: (file: string) => void): Promise<void> {
    const file = mcpFile(agentDir, scope, projectOf(folder));
    // Scope "global" gives null here even when a folder was sent: no project's trust is touched,
    // and the reload is not narrowed to that folder.
    const project = scope === "project" ? folder : null;
    if (project !== null) await trust.keepThroughWrite(project);
    // Runs to its end before the reload. If it throws, the request fails and the sessions are not
    // asked to reconnect.
    change(file);
    await host.reloadResources(project);
  }

  /** What a project overrides is changed in the project's file, since a change of the global one would not show. */
  function patch(folder: string | null, server: McpServer, change: McpPatch, override = server.override !== null) {
    // A global server that the project already overrides is patched in the project's file; without
    // an override the same server is patched in the global one.
    const scope = override ? "project" : server.scope;
    return edit(scope, folder, (file) => patchMcpServer(file, server.name, change, override));
  }

  return {
    "mcp.read": ({ folder, sessionId }) => mcpView(agentDir, projectOf(folder), chosenSession(folder, sessionId)),
    "mcp.save": ({ folder, scope, name, spec }) => edit(scope, folder, (file) => saveMcpServer(file, name, spec)),
    "mcp.remove": ({ folder, scope, name }) => edit(scope, folder, (file) => removeMcpServer(file, name)),
    "mcp.setEnabled": ({ folder, name, enabled, where }) => {
      const server = mcpServer(folder, name);
      if (where === "server") return patch(folder, server, { enabled });
      // From here on the switch is meant for this project alone, which makes sense only for a
      // global server. The explicit `true` creates the override where there is none yet, since the
      // default would pick the global file.
      if (server.scope !== "global") throw new Error(`${name} is the project's own server.`);
      return patch(folder, server, { enabled }, true);
    },
    "mcp.setExposure": ({ folder, name, exposure }) => patch(folder, mcpServer(folder, name), { exposure }),
    "mcp.log": async ({ name }) => {
      const file = mcpLogFile(agentDir);
      return { file, lines: await readServerLog(file, name) };
    },
  } satisfies RequestHandlers;
}
