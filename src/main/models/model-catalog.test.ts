/*
 * Exercises ModelCatalog from the outside: through its public methods, the JSON files it leaves in
 * a temporary agent folder, and the requests that reach HTTP servers on 127.0.0.1. A case writes
 * its starting files first, because the catalog takes them in while it is created, and then calls
 * it and compares the files or the recorded headers. The thread through most cases is where a
 * provider's key may go: which server gets it, and which change of address drops it. Hosts under
 * .invalid never resolve, so a case that names one needs no network.
 */
import { once } from "node:events";
import { writeFileSync } from "node:fs";
import { createServer, type IncomingHttpHeaders, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { tempFolder } from "../../testing/folders";
import { stubEnv } from "../../testing/git";
import { accountProvider, storedJson } from "../../testing/providers";
import { ModelCatalog, type ModelCatalogOptions } from "./model-catalog";
import { ModelSettings } from "./model-settings";

const API = "openai-completions";
/**
 * The repeated "a" is deliberate: a result of a, b shows that duplicates are dropped and the order
 * of first appearance is kept.
 */
const LIST = '{"data": [{"id": "a"}, {"id": "b"}, {"id": "a"}]}';

/**
 * Each key of `files` is a file name and its value the content. Settings and catalog share the
 * folder, so a change made through the returned settings is one the catalog sees at its next
 * update.
 */
async function openCatalog(
  files: Record<string, object> = {},
  registerProviders?: ModelCatalogOptions["registerProviders"],
) {
  const agentDir = tempFolder(
    Object.fromEntries(Object.entries(files).map(([name, data]) => [name, JSON.stringify(data)])),
  );
  const settings = new ModelSettings(agentDir);
  return { agentDir, settings, catalog: await ModelCatalog.create({ agentDir, settings, registerProviders }) };
}

async function endpoint(
  answer: (response: ServerResponse, path: string) => unknown = (response) => response.end(LIST),
) {
  // Filled before the answer is given, so a request counts even if its answer never ends. `path`
  // is spread last and wins over a header of that name.
  const asked: (IncomingHttpHeaders & { path: string })[] = [];
  const server = createServer(({ url: path = "", headers }, response) => {
    asked.push({ ...headers, path });
    answer(response, path);
  });
  // Port 0 lets the system pick a free one, which can be read only once the server listens.
  await once(server.listen(0, "127.0.0.1"), "listening");
  // `close` alone waits for open connections, and a kept-alive or endless answer would hold it up.
  onTestFinished(() => void server.close().closeAllConnections());
  return { asked, origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

test("says where each provider's credentials come from, and when the extra-usage warning applies", async () => {
  stubEnv("GROQ_API_KEY", "from-outside");
  const account = { type: "oauth", access: "a", refresh: "r", expires: 0 };
  const { catalog, settings } = await openCatalog(
    {
      "auth.json": { anthropic: account, northwind: account, mistral: { type: "api_key", key: "sk-stored" } },
      "models.json": {
        providers: { beta: { baseUrl: "https://beta.invalid", apiKey: "sk-written", models: [{ id: "m" }] } },
      },
      "settings.json": { defaultProvider: "gone", defaultModel: "m" },
    },
    (runtime) => {
      for (const id of ["anthropic", "northwind"])
        runtime.registerProvider(accountProvider(async () => "", { id, name: id }));
    },
  );
  const snapshot = catalog.stream.read();
  const subscribed = { kind: "signed-in", subscription: true };
  // toMatchObject compares arrays by length and order. The built-in providers must therefore be
  // filtered out, and the rest stand sorted by name as the snapshot has them. Both accounts are
  // subscriptions, yet only one provider id carries the extra-usage warning.
  expect(snapshot.providers.filter(({ id }) => /anthropic|northwind|mistral|beta|groq/.test(id))).toMatchObject([
    { id: "anthropic", status: subscribed, extraUsage: true },
    { id: "beta", status: { kind: "models-json" } },
    { id: "groq", status: { kind: "environment", label: "GROQ_API_KEY" } },
    { id: "mistral", status: { kind: "stored-key" } },
    { id: "northwind", status: subscribed, extraUsage: false },
  ]);
  expect(JSON.stringify(snapshot)).not.toMatch(/sk-stored|sk-written|from-outside/);
  // The default is model m of provider "gone". Provider beta has an m too, but provider and id
  // must both match, so a default is still needed.
  expect(catalog.outcome("anthropic", { kind: "done" })).toMatchObject({ extraUsage: true, needsDefault: true });

  await settings.hideExtraUsageWarning();
  await settings.setDefaultModel({ provider: "beta", id: "m" });
  // `outcome` reads the built snapshot, so neither setting shows before this rebuilds it.
  await catalog.update();
  expect(catalog.outcome("anthropic", { kind: "done" })).toMatchObject({ extraUsage: false, needsDefault: false });
});

test("neither takes over a built-in provider nor removes its key, and removes a custom one's", async () => {
  const auth = { openai: { type: "api_key", key: "sk-mine" } };
  const { catalog, agentDir } = await openCatalog({ "auth.json": auth });
  const entry = { api: API, baseUrl: "https://own.invalid", models: ["m"] } as const;
  await expect(catalog.saveCustom({ id: "openai", ...entry }, null)).rejects.toThrow("openai is already a provider.");
  // The entry is looked up before the sign-out; the other way round this call would fail and still
  // cost the openai key.
  await expect(catalog.removeCustom("openai")).rejects.toThrow("models.json has no provider openai.");
  await catalog.saveCustom({ id: "own", ...entry }, "sk-own");
  expect(storedJson(agentDir, "models.json")).toEqual({ providers: { own: { ...entry, models: [{ id: "m" }] } } });
  // The entry gives no cost, and a price of 0 for both input and output is shown as null.
  expect(catalog.models().at(-1)).toMatchObject({ provider: "own", id: "m", price: null });
  await catalog.removeCustom("own");
  expect(storedJson(agentDir, "auth.json")).toEqual(auth);
});

// The entry has no baseUrl, which marks it as an addition to a provider that exists without it, so
// removal skips the sign-out.
test("removing what models.json adds to a built-in provider leaves it its key", async () => {
  const auth = { openai: { type: "api_key", key: "sk-mine" } };
  const providers = { openai: { models: [{ id: "gpt-6.2-sol", contextWindow: 200_000 }] } };
  const { catalog, agentDir } = await openCatalog({ "auth.json": auth, "models.json": { providers } });
  await catalog.removeCustom("openai");
  expect([storedJson(agentDir, "models.json"), storedJson(agentDir, "auth.json")]).toEqual([{ providers: {} }, auth]);
});

test("lists models with a stored key only where a save would keep it", async () => {
  const [own, other, proxy] = [await endpoint(), await endpoint(), await endpoint()];
  const { catalog } = await openCatalog({
    "auth.json": { openai: { type: "api_key", key: "sk-mine" } },
    "settings.json": { httpProxy: proxy.origin },
  });
  await catalog.saveCustom({ id: "own", api: API, baseUrl: `${own.origin}/v1`, models: [] }, "sk-own");
  expect(await catalog.fetchModels("own", API, `${own.origin}/v1//`, null)).toEqual(["a", "b"]);
  // Another port, but still this computer, so the stored key goes along.
  await catalog.fetchModels("own", API, `${other.origin}/v2`, null);
  // A typed key wins over the stored one, and this API sends it in a header of its own.
  await catalog.fetchModels("own", "anthropic-messages", `${other.origin}/v1`, "sk-typed");
  await catalog.fetchModels("own", API, "http://far.invalid/v1", null);
  // The key for openai is stored, but models.json has no entry that ties it to an address, so it
  // is not sent.
  await catalog.fetchModels("openai", API, "http://far.invalid/v2", null);
  const asked = [own, other, proxy].flatMap((each) => each.asked);
  // Grouped by server, not by time: one request at `own`, two at `other`, two at the proxy. A
  // proxy is asked for the whole URL, which is why the last two paths are absolute; the loopback
  // requests went past it.
  expect(asked.map((seen) => [seen.path, seen.authorization, seen["x-api-key"]])).toEqual([
    ["/v1/models", "Bearer sk-own", undefined],
    ["/v2/models", "Bearer sk-own", undefined],
    ["/v1/models?limit=1000", undefined, "sk-typed"],
    ["http://far.invalid/v1/models", undefined, undefined],
    ["http://far.invalid/v2/models", undefined, undefined],
  ]);
});

test("follows a redirect within the origin only, and names no password when listing fails", async () => {
  const other = await endpoint();
  // "/loop" points to itself: after five redirects the sixth 307 is taken as the answer and
  // reported like any other status.
  const redirects: Record<string, string> = {
    "/moved/models": "/here",
    "/away/models": other.origin,
    "/loop/models": "/loop/models",
  };
  const bodies: Record<string, string> = {
    "/here": LIST,
    "/page/models": "<html>",
    "/odd/models": '{"data": [{}]}',
    "/bare/models": '[{"id": "c"}]',
  };
  const { origin } = await endpoint((response, path) => {
    const location = redirects[path];
    if (location) response.writeHead(307, { location });
    response.end(bodies[path]);
  });
  const { catalog } = await openCatalog();
  // The address carries a user name and password, yet the expected messages hold only origin and
  // path. Failures become strings so that one rejection does not hide the other five results.
  const list = (name: string) =>
    catalog.fetchModels(null, API, `${origin.replace("//", "//me:secret@")}/${name}`, "sk-typed").catch(String);
  expect(await Promise.all(["moved", "away", "loop", "page", "odd", "bare"].map(list))).toEqual([
    ["a", "b"],
    `Error: ${origin}/away/models answered 307 Temporary Redirect`,
    `Error: ${origin}/loop/models answered 307 Temporary Redirect`,
    `Error: ${origin}/page/models did not answer with JSON.`,
    `Error: ${origin}/odd/models did not answer with a model list.`,
    ["c"],
  ]);
  // Not even a request without the key was made to the other origin.
  expect(other.asked).toEqual([]);
  // Without a path the list is asked at "/models", which has no body here. The empty answer is not
  // JSON, and that exact path adds the advice.
  await expect(catalog.fetchModels(null, API, origin, null)).rejects.toThrow("Most such addresses end in /v1.");
});

test("an answer without end is no model list", async () => {
  const { origin } = await endpoint((response) => {
    const piece = "x".repeat(1_000_000);
    // The next piece waits for the last to be written, and an error ends the chain once the client
    // hangs up. Twenty pieces reach the limit of 20,000,000 bytes; running into the time limit
    // instead would give a different error.
    const send = () => response.write(piece, (error) => error || send());
    send();
  });
  const { catalog } = await openCatalog();
  await expect(catalog.fetchModels(null, API, `${origin}/v1`, null)).rejects.toThrow("did not answer with JSON.");
});

test("a stored key does not follow its provider to another server", async () => {
  const { catalog, agentDir } = await openCatalog();
  const save = (baseUrl: string, key: string | null) =>
    catalog.saveCustom({ id: "own", api: API, baseUrl, models: null }, key);
  await save("https://one.invalid/v1", "sk-for-one");
  await save("https://one.invalid/v2", null);
  await expect(save("ftp://two.invalid", null)).rejects.toThrow("not an http or https URL");
  // The address is checked before the sign-out, so a refused save leaves the key in place.
  expect(storedJson(agentDir, "auth.json")).toMatchObject({ own: { key: "sk-for-one" } });
  await save("https://two.invalid/v2", null);
  expect(storedJson(agentDir, "auth.json")).toEqual({});

  await save("https://two.invalid/v2", "sk-for-two");
  // Removes the entry behind the catalog's back while its key stays in auth.json. Saving under the
  // same id then counts as a move, and the leftover key is dropped.
  writeFileSync(join(agentDir, "models.json"), '{"providers": {}}');
  await save("https://three.invalid", null);
  expect(storedJson(agentDir, "auth.json")).toEqual({});
});

test("a provider with a written key moves with a new one, anywhere on this computer, and from a mistyped address", async () => {
  const written = { api: API, baseUrl: "localhost:1/v1", apiKey: "none", models: [] };
  const { catalog, agentDir } = await openCatalog({ "models.json": { providers: { own: written } } });
  const save = (baseUrl: string, key: string | null) =>
    catalog.saveCustom({ id: "own", api: API, baseUrl, models: null }, key);
  const stored = () => storedJson(agentDir, "models.json");
  // The first step repairs an address without a scheme, the second changes host name and port on
  // the same computer. Neither counts as a move, so the written key stays.
  for (const baseUrl of ["http://localhost:1/v1", "http://127.0.0.1:2/v1"]) {
    await save(baseUrl, null);
    expect(stored()).toEqual({ providers: { own: { ...written, baseUrl } } });
  }
  const before = stored();
  // A key starting with "$" names an environment variable. It is resolved before anything is
  // written, hence the unchanged file.
  await expect(save("https://one.invalid/v1", "$NO_SUCH_KEY")).rejects.toThrow("NO_SUCH_KEY is not set.");
  expect(stored()).toEqual(before);
  // This is a move, but a new key is given, so the written one is deleted instead of blocking the
  // save.
  await save("https://one.invalid/v1", "sk-new");
  expect(stored()).toEqual({
    providers: { own: { api: API, baseUrl: "https://one.invalid/v1", models: [] } },
  });
});

// The three places where a key can be written: the provider's own field, its headers, and a
// model's headers.
test.each([
  { apiKey: "$MY_KEY" },
  { headers: { Authorization: "Bearer sk-written" } },
  { models: [{ id: "m", headers: { "x-api-key": "sk-written" } }] },
])("a provider with %j written into it stays at its server", async (written) => {
  const files = {
    "models.json": { providers: { own: { api: API, baseUrl: "https://one.invalid/v1", ...written } } },
    "auth.json": { own: { type: "api_key", key: "sk-stored" } },
  };
  const { catalog, agentDir } = await openCatalog(files);
  const save = (baseUrl: string) => catalog.saveCustom({ id: "own", api: API, baseUrl, models: null }, null);
  await expect(save("https://two.invalid/v1")).rejects.toThrow("own has a key in models.json");
  // The refusal comes before the sign-out, so the stored key survives along with models.json.
  expect(Object.keys(files).map((name) => storedJson(agentDir, name))).toEqual(Object.values(files));
  await save("https://one.invalid/v2");
});

test("a key in the environment gives models also where none is known beforehand", async () => {
  const { origin, asked } = await endpoint();
  stubEnv("TOLVAN_KORRIN_GATEWAY", origin);
  stubEnv("KORRIN_API_KEY", "from-outside");
  stubEnv("GROQ_API_KEY", "from-outside");
  // Groq points at the same server, so asking it as well would show up as a second request. It has
  // models already and is passed over.
  const { catalog } = await openCatalog({ "models.json": { providers: { groq: { baseUrl: origin } } } });
  expect(await catalog.listEmptyProviders()).toEqual(["korrin"]);
  // `models` asks the runtime directly, so the new list shows without an update.
  expect(catalog.models()).toContainEqual(expect.objectContaining({ provider: "korrin", id: "a" }));
  expect(asked).toHaveLength(1);
});
