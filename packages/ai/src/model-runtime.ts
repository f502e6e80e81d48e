// The providers, their models and credentials, and requests to them. Several runtimes may share the same files.
import { dirname, join } from "node:path";
import { errorMessage, rejectOnAbort, sentencesOf, UserError } from "@tolvan-ai/base";
import { CredentialStore, forgetCommandOutput, keyText, resolveKey } from "./credentials";
import { presentableSentences } from "./failure";
import type { AssistantMessage } from "./messages";
import {
  composeProviders,
  type ModelEntry,
  type ModelsFile,
  type ProviderRecord,
  readCatalogs,
  readModelsFile,
  storeCatalog,
  withIds,
  withPrices,
} from "./providers";
import { type Endpoint, listModels, type ReplyRequest, requestReply, streamReply } from "./requests";
import { CredentialSynchronizationError, signIn } from "./sign-in";
import type {
  LoginCallbacks,
  LoginOptions,
  Model,
  ModelContext,
  Provider,
  ProviderAuth,
  ProviderAuthStatus,
  ProviderDefinition,
  ReplyStream,
  RequestOptions,
  RequestSettings,
} from "./types";

export interface ModelRuntimeOptions {
  authPath: string;
  modelsPath: string;
  signal?: AbortSignal | undefined;
  /** Asked before each request and each refresh over the network. */
  requestSettings?: (() => RequestSettings) | undefined;
}

export interface RefreshOptions {
  allowNetwork?: boolean | undefined;
  providers?: readonly string[] | undefined;
  signal?: AbortSignal | undefined;
}

export interface RefreshResult {
  aborted: boolean;
  errors: Map<string, Error>;
}

/** A token must outlast the way to the provider. */
const MIN_VALIDITY_MS = 60_000;

/** How long a first message waits for a list that it can do without. */
const FIRST_LIST_MS = 5000;

type KeySource = ProviderAuthStatus & { key?: string | undefined };

export class ModelRuntime {
  private readonly credentials: CredentialStore;
  private readonly cachePath: string;
  private readonly registered: ProviderDefinition[] = [];
  private readonly firstLists = new Map<string, Promise<unknown>>();
  private file: ModelsFile = { providers: new Map(), problems: [] };
  private catalogs = new Map<string, unknown>();
  private records = new Map<string, ProviderRecord>();
  private providerProblems: string[] = [];

  private constructor(private readonly options: ModelRuntimeOptions) {
    this.credentials = new CredentialStore(options.authPath);
    this.cachePath = join(dirname(options.modelsPath), "models-cache.json");
    this.readFiles();
  }

  /** Reads local files only; what is wrong with them stands in `getError`. */
  static async create(options: ModelRuntimeOptions): Promise<ModelRuntime> {
    options.signal?.throwIfAborted();
    return new ModelRuntime(options);
  }

  /** Reads the files again and, unless `allowNetwork` is false, asks the providers with credentials for their models. */
  async refresh({ allowNetwork = true, providers, signal }: RefreshOptions = {}): Promise<RefreshResult> {
    this.readFiles();
    const asked = [...this.records.values()].filter(
      ({ provider: { id } }) => allowNetwork && (providers?.includes(id) ?? true) && this.isUsable(id),
    );
    const failures = await Promise.all(
      asked.map((record) =>
        rejectOnAbort(signal, () => this.refreshCatalog(record, signal)).then(
          () => [],
          (error) => [[record.provider.id, new Error(errorMessage(error))] as const],
        ),
      ),
    );
    return { aborted: signal?.aborted ?? false, errors: new Map(failures.flat()) };
  }

  /**
   * To be awaited before a provider's model is first used: the models that we know of may be gone by now. Asks once, and
   * only where no list is cached; a failure is left for the request to tell. True when the list has come now.
   */
  async ensureListed(id: string): Promise<boolean> {
    if (!this.records.get(id)?.isUnlisted()) return false;
    const asked =
      this.firstLists.get(id) ?? this.refresh({ providers: [id], signal: AbortSignal.timeout(FIRST_LIST_MS) });
    this.firstLists.set(id, asked);
    await asked;
    return !this.records.get(id)?.isUnlisted();
  }

  getProviders(): Provider[] {
    return [...this.records.values()].map(({ provider }) => provider);
  }

  getProvider(id: string): Provider | undefined {
    return this.records.get(id)?.provider;
  }

  getModels(): Model[] {
    return [...this.records.values()].flatMap((record) => record.models());
  }

  getModel(provider: string, id: string): Model | undefined {
    return this.records
      .get(provider)
      ?.models()
      .find((model) => model.id === id);
  }

  /** The models of the providers that have credentials or need none. */
  getAvailableSnapshot(): Model[] {
    return [...this.records].flatMap(([id, record]) => (this.isUsable(id) ? record.models() : []));
  }

  getProviderAuthStatus(id: string): ProviderAuthStatus {
    const { key: _key, ...status } = this.keySource(id);
    return status;
  }

  isUsingOAuth(id: string): boolean {
    return this.keySource(id).source === "stored" && this.credentials.get(id)?.type === "oauth";
  }

  isUsingSubscription(id: string): boolean {
    return this.isUsingOAuth(id) && this.records.get(id)?.oauth?.isSubscription === true;
  }

  getError(): string | undefined {
    return (
      [...this.file.problems, this.credentials.problem, ...this.providerProblems].filter(Boolean).join("\n") ||
      undefined
    );
  }

  /** An account's token is renewed when it would end within `minValidityMs`, and comes as a header, not as a key. */
  async getAuth(id: string, minValidityMs = MIN_VALIDITY_MS): Promise<{ auth: ProviderAuth } | undefined> {
    if (this.isUsingOAuth(id)) {
      const token = await this.accessToken(id, Date.now() + minValidityMs);
      return token === undefined ? undefined : { auth: { headers: { authorization: `Bearer ${token}` } } };
    }
    const { key, source } = this.keySource(id);
    const isWrittenByUser = source === "stored" || source === "models-json";
    const apiKey = key && isWrittenByUser ? await resolveKey(key, this.nameOf(id)) : key;
    return apiKey ? { auth: { apiKey } } : undefined;
  }

  async login(
    id: string,
    method: "oauth" | "api_key",
    callbacks: LoginCallbacks,
    options?: LoginOptions,
  ): Promise<void> {
    const record = this.records.get(id);
    if (!record) throw new Error(`${id} has no ${method} sign-in.`);
    await this.credentials.set(
      id,
      await signIn(record, method, callbacks, { options, settings: this.options.requestSettings?.() }),
    );
    this.compose();
    if (typeof record.lister !== "function") return;
    try {
      await rejectOnAbort(callbacks.signal, () => this.refreshCatalog(record, callbacks.signal));
    } catch (error) {
      throw new CredentialSynchronizationError(
        `Signed in to ${record.provider.name}, but its models could not be updated: ${errorMessage(error)}`,
      );
    }
  }

  /** For a key that `resolveTypedKey` took. */
  async storeKey(id: string, key: string): Promise<void> {
    await this.credentials.set(id, { type: "api_key", key });
    this.compose();
  }

  async logout(id: string, { signal }: { signal?: AbortSignal | undefined } = {}): Promise<void> {
    await rejectOnAbort(signal, () => this.credentials.remove(id, signal));
    this.compose();
  }

  /** Gives the function that takes the provider away again. Of two with one id, the later counts. */
  registerProvider(definition: ProviderDefinition): () => void {
    const registration = { ...definition };
    this.registered.push(registration);
    this.compose();
    return () => {
      const index = this.registered.indexOf(registration);
      if (index >= 0) this.registered.splice(index, 1);
      this.compose();
    };
  }

  /** A failure or an abort resolves too, with that `stopReason`. */
  complete(model: Model, context: ModelContext, options: RequestOptions = {}): Promise<AssistantMessage> {
    return requestReply(this.replyRequest(model, context, options));
  }

  /** The request starts at once, whether or not its events are read. */
  stream(model: Model, context: ModelContext, options: RequestOptions = {}): ReplyStream {
    return streamReply(this.replyRequest(model, context, options));
  }

  private replyRequest(model: Model, context: ModelContext, options: RequestOptions): ReplyRequest {
    const withSettings = { ...this.options.requestSettings?.(), ...options };
    return {
      model,
      context,
      options: withSettings,
      endpoint: () => this.endpoint(model.provider),
      renewKey: () => forgetCommandOutput(this.keySource(model.provider).key),
    };
  }

  /** The address comes from the provider as it is now: an older `Model` must not send a newer key to its address. */
  private async endpoint(id: string): Promise<Endpoint> {
    const record = this.records.get(id);
    if (!record) throw new Error(`There is no provider ${id}.`);
    const { name, headers } = record.provider;
    if (!record.address) throw new Error(`${name} has no http or https address.`);
    const auth = (await this.getAuth(id))?.auth;
    if (!auth && !record.keyOptional) throw new UserError({ key: "failure.noCredentials", values: { name } });
    return { name, address: record.address, apiKey: auth?.apiKey, headers: { ...headers, ...auth?.headers } };
  }

  private isUsable(id: string): boolean {
    return this.records.get(id)?.keyOptional === true || this.keySource(id).configured;
  }

  private keySource(id: string): KeySource {
    const record = this.records.get(id);
    const stored = this.credentials.get(id);
    if (stored?.type === "oauth") return { configured: true, source: "stored" };
    if (keyText(stored?.key)) return { configured: true, source: "stored", key: stored?.key };
    if (keyText(record?.configuredKey)) return { configured: true, source: "models-json", key: record?.configuredKey };
    const variables = record?.variables.filter((name) => process.env[name]) ?? [];
    if (!variables[0]) return { configured: false };
    return { configured: true, source: "environment", label: variables.join(", "), key: process.env[variables[0]] };
  }

  private async accessToken(id: string, validUntil: number): Promise<string | undefined> {
    const stored = this.credentials.get(id);
    if (stored?.type !== "oauth") return undefined;
    if (stored.expires > validUntil) return stored.access;
    const oauth = this.records.get(id)?.oauth;
    if (!oauth) throw new UserError({ key: "failure.signInExpired", values: { name: this.nameOf(id) } });
    await this.credentials.renew(id, oauth, validUntil).catch((error) => {
      const reason = presentableSentences(sentencesOf(error), [stored.access, stored.refresh]);
      throw new UserError({ key: "failure.signInNotRenewed", values: { name: this.nameOf(id) } }, ...reason);
    });
    const renewed = this.credentials.get(id);
    return renewed?.type === "oauth" ? renewed.access : undefined;
  }

  private async refreshCatalog(
    { provider, api, address, lister }: ProviderRecord,
    signal = new AbortController().signal,
  ) {
    if (!lister) return;
    const models: ModelEntry[] =
      lister === "endpoint"
        ? await withPrices(
            provider.id,
            await listModels(api, await this.endpoint(provider.id), { ...this.options.requestSettings?.(), signal }),
          )
        : withIds(await lister(signal));
    await storeCatalog(this.cachePath, provider.id, { address, models });
    this.catalogs.set(provider.id, { address, models });
    this.compose();
  }

  private nameOf(id: string): string {
    return this.getProvider(id)?.name ?? id;
  }

  private readFiles(): void {
    this.credentials.reload();
    this.file = readModelsFile(this.options.modelsPath);
    this.catalogs = readCatalogs(this.cachePath);
    this.compose();
  }

  private compose(): void {
    const sources = {
      file: this.file.providers,
      registered: this.registered,
      catalogs: this.catalogs,
      keyAddress: (id: string) => {
        const stored = this.credentials.get(id);
        return stored?.type === "api_key" ? stored.address : undefined;
      },
      proxy: () => this.options.requestSettings?.().proxy,
    };
    ({ records: this.records, problems: this.providerProblems } = composeProviders(sources));
  }
}
