// What the agent may run on: the providers, their credentials and models, and the user's defaults, as one record.
import { join } from "node:path";
import {
  getSupportedThinkingLevels,
  type Model,
  ModelRuntime,
  type Provider,
  type ProviderDefinition,
  resolveTypedKey,
} from "@tolvan-ai/ai";
import { UserError } from "@tolvan-ai/base";
import type {
  CatalogRefresh,
  CustomApi,
  CustomModelEntry,
  ModelCatalogSnapshot,
  ModelView,
  ProviderStatus,
  ProviderView,
} from "../../shared/models";
import { keepsKey } from "../../shared/models";
import type { SignInOutcome } from "../../shared/sign-in";
import { Stream } from "../base/streams";
import {
  editableFile,
  fetchEndpointModels,
  findProvider,
  holdsKey,
  type ProviderChange,
  readCustomProviders,
  removeCustomModel,
  removeCustomProvider,
  requireProvider,
  requireWebUrl,
  saveCustomModel,
  saveCustomProvider,
} from "./custom-providers";
import type { ModelSettings } from "./model-settings";

const MODEL_TIMEOUT_MS = 15_000;
const EXTRA_USAGE_PROVIDER = "anthropic";

export interface ModelCatalogOptions {
  readonly agentDir: string;
  readonly settings: ModelSettings;
  readonly registerProviders?: ((runtime: ModelRuntime) => void) | undefined;
}

export class ModelCatalog {
  readonly stream = new Stream<ModelCatalogSnapshot>("models", null, () => this.current);
  private current: ModelCatalogSnapshot;
  private local: { provider: ProviderDefinition; remove(): void } | undefined;

  private constructor(
    readonly runtime: ModelRuntime,
    private readonly settings: ModelSettings,
    private readonly modelsPath: string,
  ) {
    this.current = this.build();
  }

  /** From local files only: the start never waits for the network. */
  static async create({ agentDir, settings, registerProviders }: ModelCatalogOptions): Promise<ModelCatalog> {
    const modelsPath = join(agentDir, "models.json");
    const runtime = await ModelRuntime.create({
      authPath: join(agentDir, "auth.json"),
      modelsPath,
      signal: timeLimit(),
      requestSettings: () => settings.requestSettings(),
    });
    registerProviders?.(runtime);
    await settings.reload();
    return new ModelCatalog(runtime, settings, modelsPath);
  }

  async update(): Promise<void> {
    await this.settings.reload();
    this.current = this.build();
    this.stream.publish(this.current);
  }

  /** Takes in what was changed by hand or by the agent's terminal program. */
  async reload(): Promise<void> {
    await this.readFiles();
    await this.update();
  }

  /** The model server that answers on this computer now, or none. */
  async setLocalProvider(provider: ProviderDefinition | undefined): Promise<void> {
    if (provider === this.local?.provider) return;
    this.local?.remove();
    this.local = provider && { provider, remove: this.runtime.registerProvider(provider) };
    await this.update();
  }

  /** Reads the lists of the providers that have a key, yet no model until they are asked. Gives those that answered. */
  async listEmptyProviders(): Promise<string[]> {
    const { providers, models } = this.current;
    const empty = providers.filter(
      ({ id, status }) => status.kind !== "none" && !models.some(({ provider }) => provider === id),
    );
    const listed = await Promise.all(empty.map(async ({ id }) => ((await this.runtime.ensureListed(id)) ? id : [])));
    return listed.flat();
  }

  models(): ModelView[] {
    return this.runtime.getAvailableSnapshot().map((model) => describeModel(model, this.runtime));
  }

  signOut(providerId: string): Promise<void> {
    return this.runtime.logout(providerId, { signal: timeLimit() });
  }

  refreshProvider(providerId: string): Promise<CatalogRefresh> {
    return refreshCatalogs(this.runtime, [providerId]);
  }

  /** Reads the published snapshot, so it comes after the `update` that follows a sign-in. */
  outcome(providerId: string, catalog: CatalogRefresh): SignInOutcome {
    const { providers, models, defaults } = this.current;
    return {
      catalog,
      extraUsage: providers.find(({ id }) => id === providerId)?.extraUsage ?? false,
      needsDefault: !models.some(
        ({ provider, id }) => provider === defaults.model?.provider && id === defaults.model.id,
      ),
    };
  }

  /** A null key keeps the stored one, unless the provider moves to another server. */
  async saveCustom(entry: ProviderChange, apiKey: string | null): Promise<void> {
    await this.readFiles();
    const written = findProvider(editableFile(this.modelsPath), entry.id);
    const values = { id: entry.id };
    if (!written && this.runtime.getProvider(entry.id)) throw new UserError({ key: "custom.taken", values });
    requireWebUrl(entry.baseUrl);
    if (apiKey !== null) await resolveTypedKey(apiKey, entry.id);
    // A key goes only to the server that it was given for: none of an entry that was removed by hand goes to this one.
    // First, so that no failure leaves it beside the new address.
    const held = this.runtime.getProvider(entry.id)?.baseUrl ?? written?.baseUrl ?? "";
    const moves = !written || !keepsKey(held, entry.baseUrl);
    if (moves) {
      // What the user wrote by hand is not ours to delete, but a new key replaces it.
      if (written && holdsKey(written, apiKey === null)) throw new UserError({ key: "custom.writtenKey", values });
      await this.signOut(entry.id);
    }
    saveCustomProvider(this.modelsPath, entry, moves);
    await this.readFiles();
    if (apiKey !== null) await this.runtime.storeKey(entry.id, apiKey);
  }

  async removeCustom(id: string): Promise<void> {
    // First, or naming a built-in provider would cost its key and remove nothing.
    const { baseUrl } = requireProvider(editableFile(this.modelsPath), id);
    // An entry without an address only adds to a built-in provider, which stays and needs its key.
    if (baseUrl !== undefined) await this.signOut(id);
    removeCustomProvider(this.modelsPath, id);
    await this.readFiles();
  }

  async saveCustomModel(providerId: string, originalId: string | null, model: CustomModelEntry): Promise<void> {
    saveCustomModel(this.modelsPath, providerId, originalId, model);
    await this.readFiles();
  }

  async removeCustomModel(providerId: string, modelId: string): Promise<void> {
    removeCustomModel(this.modelsPath, providerId, modelId);
    await this.readFiles();
  }

  async fetchModels(id: string | null, api: CustomApi, baseUrl: string, apiKey: string | null): Promise<string[]> {
    const key = apiKey ?? (id === null ? null : await this.keyFor(id, baseUrl));
    return fetchEndpointModels(api, baseUrl, key, {
      signal: timeLimit(),
      proxy: this.settings.requestSettings().proxy,
    });
  }

  /** A provider's key goes only where a save would keep it. */
  private async keyFor(id: string, baseUrl: string): Promise<string | null> {
    const held = findProvider(editableFile(this.modelsPath), id)?.baseUrl;
    if (held === undefined || !keepsKey(held, baseUrl)) return null;
    return (await this.runtime.getAuth(id))?.auth.apiKey ?? null;
  }

  private async readFiles(): Promise<void> {
    await this.runtime.refresh({ allowNetwork: false });
  }

  private build(): ModelCatalogSnapshot {
    const { runtime, settings } = this;
    const providers = runtime.getProviders().map((provider) => this.describeProvider(provider));
    return {
      providers: providers.sort((a, b) => a.name.localeCompare(b.name)),
      models: this.models(),
      defaults: settings.defaults(),
      custom: readCustomProviders(this.modelsPath, (id) => runtime.getProviderAuthStatus(id).configured),
      error: runtime.getError() ?? null,
    };
  }

  private describeProvider({ id, name, auth: { oauth, apiKey } }: Provider): ProviderView {
    return {
      id,
      name,
      account: oauth ? { name: oauth.name, subscription: oauth.isSubscription === true } : null,
      apiKey: apiKey ? { kind: apiKey.login ? "login" : "ambient", name: apiKey.name } : null,
      status: this.status(id),
      extraUsage:
        id === EXTRA_USAGE_PROVIDER && this.runtime.isUsingSubscription(id) && this.settings.extraUsageWarning(),
    };
  }

  private status(id: string): ProviderStatus {
    const { runtime } = this;
    const { configured, source, label = null } = runtime.getProviderAuthStatus(id);
    if (!configured) {
      return { kind: runtime.getAvailableSnapshot().some(({ provider }) => provider === id) ? "keyless" : "none" };
    }
    if (source === "environment") return { kind: "environment", label };
    if (source !== "stored" && source !== "runtime") return { kind: "models-json" };
    if (!runtime.isUsingOAuth(id)) return { kind: "stored-key" };
    return { kind: "signed-in", subscription: runtime.isUsingSubscription(id) };
  }
}

export function describeModel(model: Model, runtime: ModelRuntime): ModelView {
  const { input, output } = model.cost;
  return {
    provider: model.provider,
    providerName: runtime.getProvider(model.provider)?.name ?? model.provider,
    id: model.id,
    name: model.name,
    contextWindow: model.contextWindow,
    price: input === 0 && output === 0 ? null : { input, output },
    thinkingLevels: getSupportedThinkingLevels(model),
    image: model.input.includes("image"),
  };
}

/** Fetches the providers' model lists, of all when none are named. One that fails keeps its cached models. */
export async function refreshCatalogs(runtime: ModelRuntime, providers?: readonly string[]): Promise<CatalogRefresh> {
  const { aborted, errors } = await runtime.refresh({ providers, signal: timeLimit() });
  if (aborted) return { kind: "timed-out" };
  return errors.size > 0 ? { kind: "failed", providers: [...errors.keys()] } : { kind: "done" };
}

function timeLimit(): AbortSignal {
  return AbortSignal.timeout(MODEL_TIMEOUT_MS);
}
