// Which provider and model a search runs on.
import type { Provider } from "@tolvan-ai/ai";
import type { ExtensionContext } from "../../api/extension-context";

const DEFAULT_MODEL = "qwen3.8-max";
/**
 * Matches either a host under aliyuncs.com or any address that ends in `/compatible-mode/v1`, so a
 * gateway on another host counts as well.
 */
const DASHSCOPE = /^https?:\/\/[^/]+\.aliyuncs\.com\/|\/compatible-mode\/v1$/;

function canSearch(provider: Provider | undefined): provider is Provider {
  return provider !== undefined && (provider.id === "alibaba" || DASHSCOPE.test(provider.baseUrl ?? ""));
}

export function isSearchOn({ settingsManager, modelRuntime, model }: ExtensionContext): boolean {
  // A switch set to false wins over a provider that can search; only an unset one leaves the
  // choice to the provider.
  return settingsManager.getSettings().webSearch?.enabled ?? canSearch(modelRuntime.getProvider(model?.provider ?? ""));
}

/** A model written as "provider/id" is taken at its word; else the session's provider comes before the others. */
export function searchEndpoint({ settingsManager, modelRuntime, model }: ExtensionContext) {
  const named = settingsManager.getSettings().webSearch?.model?.trim() || DEFAULT_MODEL;
  const [first = "", ...rest] = named.split("/");
  // `alibaba/other` gives that provider and the model `other`. If the first part names no known
  // provider, the whole string is kept as the model's id below.
  const chosen = rest.length > 0 && modelRuntime.getProvider(first);
  if (chosen) return { provider: chosen, modelId: rest.join("/") };
  // The session's provider may occur twice in this list, which does no harm, as the first with a
  // key is taken.
  const provider = [modelRuntime.getProvider(model?.provider ?? ""), ...modelRuntime.getProviders()]
    .filter(canSearch)
    .find(({ id }) => modelRuntime.getProviderAuthStatus(id).configured);
  if (!provider) throw new Error("Web search needs a key for Alibaba, or for another DashScope-compatible provider.");
  return { provider, modelId: named };
}
