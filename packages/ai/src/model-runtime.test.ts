import { readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { inEnglish } from "@tolvan-ai/base";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { tempFolder } from "../../../src/testing/folders";
import {
  CredentialSynchronizationError,
  fitThinkingLevel,
  type LoginCallbacks,
  ModelRuntime,
  type ProviderDefinition,
  resolveFastModel,
  uuidv7,
} from ".";
import { signIn } from "./sign-in";
import { startModelServer } from "./testing";
import { APIS, scriptedRuntime, textOf } from "./testing/fixture";

afterEach(() => vi.unstubAllEnvs());

function answering(key: string, signal = new AbortController().signal): LoginCallbacks {
  return { signal, prompt: async () => key, notify: () => {}, inWords: inEnglish };
}

function runtimeOn(files: Record<string, string>) {
  const folder = tempFolder(files);
  return ModelRuntime.create({ authPath: join(folder, "auth.json"), modelsPath: join(folder, "models.json") });
}

const idsOf = (runtime: ModelRuntime, provider: string) =>
  runtime.getAvailableSnapshot().flatMap((model) => (model.provider === provider ? [model.id] : []));

test("a key is stored privately, reaches other runtimes at their refresh, and goes with the logout", async () => {
  const { server, runtime, paths, ask } = await scriptedRuntime({ signedIn: false });
  const other = await ModelRuntime.create(paths);
  expect((await ask()).errorMessage).toBe("scripted has no credentials: sign in or add an API key.");

  await Promise.all([
    runtime.login("scripted", "api_key", answering(` ${server.apiKey}\n`)),
    other.login("groq", "api_key", answering("other-key")),
  ]);
  server.reply("In.");
  expect(textOf(await ask())).toBe("In.");
  expect(statSync(paths.authPath).mode & 0o777).toBe(0o600);

  await runtime.logout("scripted");
  await other.refresh({ allowNetwork: false });
  expect(idsOf(other, "scripted")).toEqual([]);
  expect(JSON.parse(readFileSync(paths.authPath, "utf8"))).toEqual({ groq: { type: "api_key", key: "other-key" } });
});

test.each([
  ["$NOT_SET", "The variable NOT_SET is not set."],
  ["!exit 3", "exited with code 3"],
  ["sk-mistyped", "The key was refused"],
])("the key %s fails the sign-in, and the working one stays", async (key, sentence) => {
  const { server, runtime } = await scriptedRuntime();
  const login = () => runtime.login("scripted", "api_key", answering(key), { getDeviceId: () => "", checkKey: true });
  await expect(login()).rejects.toThrow(sentence);
  expect(await runtime.getAuth("scripted")).toEqual({ auth: { apiKey: server.apiKey } });
});

test("a key of another region is sent there, and nowhere that is not one of the provider's addresses", async () => {
  const [home, away] = [await startModelServer({ apiKey: "sk-home" }), await startModelServer({ apiKey: "sk-away" })];
  onTestFinished(() => Promise.all([home.close(), away.close()]).then(() => {}));
  const runtime = await runtimeOn({
    "auth.json": JSON.stringify({
      moonshotai: { type: "api_key", key: "k", address: "https://api.moonshot.cn/v1" },
      zai: { type: "api_key", key: "k", address: "https://elsewhere.invalid" },
    }),
  });
  expect(["moonshotai", "zai"].map((id) => runtime.getProvider(id)?.baseUrl)).toEqual([
    "https://api.moonshot.cn/v1",
    "https://api.z.ai/api/paas/v4",
  ]);
  await runtime.logout("moonshotai");
  const provider = runtime.getProvider("moonshotai");
  expect(provider?.baseUrl).toBe("https://api.moonshot.ai/v1");

  expect.assert(provider);
  const record = { provider, api: APIS[0], address: home.baseUrl(), elsewhere: [away.baseUrl()], oauth: undefined };
  const options = { options: { getDeviceId: () => "", checkKey: true }, settings: undefined };
  const store = (key: string) => signIn(record, "api_key", answering(key), options);
  expect(await store("sk-home")).toEqual({ type: "api_key", key: "sk-home", address: home.baseUrl() });
  expect(await store("sk-away")).toEqual({ type: "api_key", key: "sk-away", address: away.baseUrl() });
  await expect(store("sk-none")).rejects.toThrow("The key was refused");
  await home.close();
  expect(await store("sk-away")).toMatchObject({ address: away.baseUrl() });
  expect(await store("sk-none")).toMatchObject({ address: home.baseUrl() });
});

test("a key that cannot be checked is stored", async () => {
  const { server, runtime } = await scriptedRuntime();
  await server.close();
  await runtime.login("scripted", "api_key", answering("sk-new"), { getDeviceId: () => "", checkKey: true });
  expect(await runtime.getAuth("scripted")).toEqual({ auth: { apiKey: "sk-new" } });
});

test("a cancelled sign-in says so, even when the question is never answered", async () => {
  const runtime = await runtimeOn({});
  const controller = new AbortController();
  const login = runtime.login("openai", "api_key", {
    ...answering("", controller.signal),
    prompt: () => new Promise(() => {}),
  });
  controller.abort();
  await expect(login).rejects.toThrow(/^Login cancelled$/);
});

test.each([
  [{ stored: "s", file: "f" }, "stored", "s"],
  [{ stored: "!echo from-command" }, "stored", "from-command"],
  [{ stored: "$MY_KEY" }, "stored", "from-variable"],
  [{ stored: "$NOT_SET", file: "f" }, "models-json", "f"],
  [{}, "environment", "!not a command"],
])("the key of %j comes from %s", async (keys: { stored?: string; file?: string }, source, apiKey) => {
  vi.stubEnv("GROQ_API_KEY", "!not a command");
  vi.stubEnv("MY_KEY", "from-variable");
  const runtime = await runtimeOn({
    "auth.json": JSON.stringify({ groq: keys.stored && { type: "api_key", key: keys.stored } }),
    "models.json": JSON.stringify({ providers: { groq: { apiKey: keys.file } } }),
  });
  const label = source === "environment" ? "GROQ_API_KEY" : undefined;
  expect(runtime.getProviderAuthStatus("groq")).toEqual({ configured: true, source, label });
  expect(await runtime.getAuth("groq")).toEqual({ auth: { apiKey } });
});

test("a key's command runs again when what it gave is refused", async () => {
  const { server, agentDir, runtime, paths, ask } = await scriptedRuntime();
  const keyFile = join(agentDir, "key");
  writeFileSync(keyFile, "sk-expired");
  writeFileSync(paths.authPath, JSON.stringify({ scripted: { type: "api_key", key: `!cat "${keyFile}"` } }));
  await runtime.refresh({ allowNetwork: false });
  expect((await ask()).errorMessage).toContain("answered 401");
  writeFileSync(keyFile, server.apiKey);
  server.reply("In.", "Still in.");
  expect(textOf(await ask())).toBe("In.");
  // A slip in the file takes nobody's key away.
  writeFileSync(paths.authPath, "{");
  await runtime.refresh({ allowNetwork: false });
  expect(textOf(await ask())).toBe("Still in.");
});

test("broken files are reported without their content, and auth.json is not overwritten", async () => {
  const runtime = await runtimeOn({
    "auth.json": '{"openai": sk-secret}',
    "models.json": "[]",
    "models-cache.json": "{",
  });
  expect(runtime.getError()).toMatch(/models\.json is not a JSON object\.\n.*auth\.json is not valid JSON\.$/);
  await expect(runtime.login("groq", "api_key", answering("key"))).rejects.toThrow("not valid JSON");
});

test("models.json: defaults, odd names, and faults that cost only their own provider", async () => {
  const runtime = await runtimeOn({
    "models.json": `\ufeff{"providers": {
      "__proto__": {"baseUrl": "http://me:secret@host/v1/", "apiKey": "k", "models": [{"id": "m"}, {"id": "meta/small"}],
        "compat": {"emptyText": "yes", "usageUnasked": true, "later": 1}},
      "nowhere": {"baseUrl": "ftp://host", "models": [{"id": "m"}]},
      "faulty": {"baseUrl": "http://host", "models": [{"id": "m", "maxTokens": "many"}]},
      "openai": {"baseUrl": "http://gateway", "models": [{"id": "gpt-6.2-sol", "name": "Mine"}]}}}`,
  });
  expect(runtime.getModel("__proto__", "m")).toMatchObject({
    name: "m",
    api: "openai-completions",
    baseUrl: "http://host/v1",
    contextWindow: 128_000,
    compat: { usageUnasked: true, later: 1 },
  });
  expect(runtime.getModel("openai", "gpt-6.2-sol")).toMatchObject({
    name: "Mine",
    baseUrl: "http://gateway",
    cost: { input: 2 },
  });
  expect(runtime.getError()).toMatch(
    /"__proto__": \/compat\/emptyText is left out: expected boolean\.\n.*"faulty" is left out: expected number at \/models\/0\/maxTokens\.\n.*"nowhere"/,
  );
  expect(runtime.getProviderAuthStatus("constructor").configured).toBe(false);
  expect(resolveFastModel({ fastModel: " m " }, runtime, undefined)?.provider).toBe("__proto__");
  expect(resolveFastModel({ fastModel: "openai/gpt-6.2-sol" }, runtime, undefined)?.name).toBe("Mine");
  expect(resolveFastModel({ fastModel: "meta/small" }, runtime, undefined)?.provider).toBe("__proto__");
  expect(resolveFastModel({ fastModel: "nowhere/m" }, runtime, undefined)).toBeUndefined();
});

test.each(APIS)("%s: listed models are cached, and stay when a later refresh fails", async (api) => {
  const { server, runtime, paths } = await scriptedRuntime({ api });
  const writeAddress = (baseUrl: string) =>
    writeFileSync(paths.modelsPath, JSON.stringify({ providers: { scripted: { api, baseUrl } } }));
  writeAddress(server.baseUrl(api));
  expect(await runtime.refresh({ providers: ["scripted"] })).toEqual({ aborted: false, errors: new Map() });
  await server.close();

  const later = await ModelRuntime.create(paths);
  expect([...(await later.refresh({ providers: ["scripted"] })).errors.keys()]).toEqual(["scripted"]);
  expect(idsOf(later, "scripted")).toEqual(["scripted-1", "scripted-fast"]);
  writeAddress("http://elsewhere");
  await later.refresh({ allowNetwork: false });
  expect(idsOf(later, "scripted")).toEqual([]);
});

test("runtimes that find a token expired at once renew it once", async () => {
  const { server, runtime, paths, model } = await scriptedRuntime();
  const refresh = vi.fn(async () => ({ access: server.apiKey, refresh: "second", expires: Date.now() + 3_600_000 }));
  const login = async () => ({ access: "old", refresh: "first", expires: 0 });
  const definition: ProviderDefinition = {
    id: "club",
    name: "Club",
    baseUrl: server.baseUrl(),
    auth: { oauth: { name: "Club account", isSubscription: true, login, refresh } },
    models: [{ id: "m" }],
  };
  const unregister = runtime.registerProvider(definition);
  await runtime.login("club", "oauth", answering(""));
  const other = await ModelRuntime.create(paths);
  other.registerProvider(definition);

  server.respond(() => "In.");
  const context = { messages: [{ role: "user" as const, content: "Hi", timestamp: 1 }] };
  const replies = await Promise.all(
    [runtime, other].map((each) => each.complete({ ...model, provider: "club" }, context)),
  );
  expect(replies.map(textOf)).toEqual(["In.", "In."]);
  expect(refresh).toHaveBeenCalledOnce();
  expect(runtime.isUsingSubscription("club")).toBe(true);
  unregister();
  expect(runtime.getProvider("club")).toBeUndefined();
});

test("a provider's own model function: its failure after a sign-in, and a refresh that is given up", async () => {
  const runtime = await runtimeOn({});
  const models = vi
    .fn()
    .mockRejectedValueOnce(new Error("Down."))
    .mockReturnValue(new Promise(() => {}));
  runtime.registerProvider({ id: "own", name: "Own", baseUrl: "http://host", models });
  await expect(runtime.login("own", "api_key", answering("key"))).rejects.toBeInstanceOf(
    CredentialSynchronizationError,
  );
  expect(runtime.getProviderAuthStatus("own").source).toBe("stored");
  expect((await runtime.refresh({ providers: ["own"], signal: AbortSignal.timeout(10) })).aborted).toBe(true);
});

test("a level is fitted to the nearest, the lower of two", () => {
  const model = { reasoning: true, thinkingLevelMap: { medium: null, max: "max" } };
  expect((["medium", "xhigh", "max"] as const).map((level) => fitThinkingLevel(model, level))).toEqual([
    "low",
    "high",
    "max",
  ]);
});

test("ids sort in the order they were made", () => {
  const ids = Array.from({ length: 10_000 }, uuidv7);
  expect(ids.toSorted()).toEqual(ids);
  expect(ids[0]).toMatch(/^[\da-f]{8}-[\da-f]{4}-7[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/);
});

test.each([
  [{ baseUrl: "http://localhost:11434/v1" }, ["m"]],
  [{ baseUrl: "http://192.168.1.20:8000/v1" }, ["m"]],
  [{ baseUrl: "http://localhost/v1", apiKey: "$NOT_SET" }, []],
  [{ baseUrl: "https://10.example.com/v1" }, []],
])("without a key, the provider %j offers %j", async (entry, ids) => {
  const providers = { own: { ...entry, models: [{ id: "m" }] } };
  expect(idsOf(await runtimeOn({ "models.json": JSON.stringify({ providers }) }), "own")).toEqual(ids);
});
