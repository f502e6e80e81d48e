// The tool "web_search", for sessions whose provider can search or whose user has switched it on.
import { Type } from "@sinclair/typebox";
import type { ExtensionFactory } from "../../api/extension-api";
import { defineTool } from "../../api/tool-definition";
import { boundedText } from "../../tools";
import { offerWhile } from "../offered-tool";
import { isSearchOn } from "./endpoint";

/** One for each search that was sent, so that the count holds for subagents, and through a reopening. */
const SEARCH_ENTRY = "tolvan.web-search";

const Arguments = Type.Object({ query: Type.String({ minLength: 1, maxLength: 2000 }) });

export const webSearchExtension: ExtensionFactory = (api) => {
  const tool = defineTool({
    name: "web_search",
    label: "Web search",
    description:
      "Has a search agent look something up on the web and report with its sources. For what is newer than your knowledge, or not in the project. Each search is billed: ask a whole question.",
    parameters: Arguments,
    annotations: { readOnlyHint: true },
    // It changes nothing, but the query leaves this computer.
    approvalSubject: () => ({ kind: "tool" }),
    async execute(_callId, { query }, signal, _onUpdate, ctx) {
      const { search } = await import("./search");
      const limit = ctx.settingsManager.getSettings().webSearch?.maxPerSession || Number.POSITIVE_INFINITY;
      const entries = ctx.sessionManager.getEntries();
      if (entries.filter((entry) => entry.type === "custom" && entry.customType === SEARCH_ENTRY).length >= limit) {
        throw new Error(`This session has reached its limit of searches (${limit}). Go on with what you have.`);
      }
      api.appendEntry(SEARCH_ENTRY);
      return boundedText("web-search", await search(query, signal, ctx));
    },
  });
  offerWhile(api, tool, isSearchOn);
};
