// The tool "lsp": asks the project's language servers, where the user has switched that on and trusts the project.
import { Type } from "@sinclair/typebox";
import type { ExtensionFactory } from "../../api/extension-api";
import type { ExtensionContext } from "../../api/extension-context";
import { defineTool } from "../../api/tool-definition";
import { boundedText } from "../../tools";
import { offerWhile } from "../offered-tool";
import type { ServerConfig } from "./config";
import type { LanguageServers } from "./servers";

const Arguments = Type.Object({
  operation: Type.Union([
    Type.Literal("definition"),
    Type.Literal("references"),
    Type.Literal("hover"),
    Type.Literal("symbols"),
    Type.Literal("diagnostics"),
  ]),
  query: Type.Optional(Type.String({ minLength: 1, maxLength: 200, description: "A symbol's name" })),
  filePath: Type.Optional(Type.String({ description: "Without it, the name is looked for in the whole project" })),
  line: Type.Optional(Type.Integer({ minimum: 1, description: "The line in which the name stands" })),
  character: Type.Optional(Type.Integer({ minimum: 1, description: "The column, from 1, in place of a name" })),
});

/**
 * An absent setting counts as off. Both conditions are looked at anew on each call, since either
 * can change during a session.
 */
function isOn({ settingsManager }: ExtensionContext): boolean {
  return settingsManager.getSettings().tools?.lspEnabled === true && settingsManager.isProjectTrusted();
}

/** One line, as the user would type it. */
function commandLine({ command, args }: ServerConfig): string {
  return [command, ...args].map((word) => (/^[^\s"'\\]+$/.test(word) ? word : JSON.stringify(word))).join(" ");
}

export const lspExtension: ExtensionFactory = (api) => {
  // Undefined until the first question that needs servers, and again after stop.
  let servers: Promise<LanguageServers> | undefined;

  // Keeps the promise and not its result, so that calls which overlap share one LanguageServers.
  // The module is loaded only when it is first needed.
  function started(): Promise<LanguageServers> {
    servers ??= import("./servers").then(({ LanguageServers }) => new LanguageServers());
    return servers;
  }

  // The variable is cleared before the wait, so a question that comes while the old servers are
  // ending gets a new set and not the one being closed. Without servers it does nothing.
  async function stop(): Promise<void> {
    const last = servers;
    servers = undefined;
    await (await last)?.end();
  }

  const tool = defineTool({
    name: "lsp",
    label: "Code",
    description:
      "Asks the project's language server for a symbol's definition, references or type (hover), for the symbols of a file or the project, or for a file's errors (diagnostics). Unlike a text search, it tells symbols of one name apart.",
    parameters: Arguments,
    annotations: { readOnlyHint: true },
    // Of several questions, only the first then asks for the server's start.
    executionMode: "sequential",
    // With what it may start: the agent may have written the program a moment ago.
    async settle(question, ctx) {
      // Adds the servers that this question would have to start. The field is left out when there
      // are none, which is what makes approvalSubject return nothing to ask about.
      const starts = isOn(ctx) ? await (await started()).toStart(question, ctx) : [];
      return { ...question, ...(starts.length > 0 && { starts }) };
    },
    // Two servers to start give one subject with two lines, so the user decides on both at once.
    approvalSubject: ({ starts }) => starts && { kind: "command", command: starts.map(commandLine).join("\n") },
    async execute(_callId, { starts = [], ...question }, signal, _onUpdate, ctx) {
      // Checked again because the setting or the trust may have changed since settle, for instance
      // while the user was being asked.
      if (!isOn(ctx)) throw new Error("Language servers are switched off, or this project is no longer trusted.");
      // The approved starts go along with the question, so that ask can hold what it is about to
      // start against what the user saw.
      const answer = await (await started()).ask(question, starts, signal, ctx);
      // An empty answer would tell the model nothing, so it becomes a sentence that fits the
      // operation.
      return boundedText("lsp", answer || (question.operation === "diagnostics" ? "No problems." : "Nothing found."));
    },
  });

  offerWhile(api, tool, isOn);
  // Servers that run when the user switches the tool off are ended before the agent's next turn,
  // not at the moment of the switch.
  api.on("before_agent_start", (_event, ctx) => (servers && !isOn(ctx) ? stop() : undefined));
  api.on("session_shutdown", stop);
};
