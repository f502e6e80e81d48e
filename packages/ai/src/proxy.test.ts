import { once } from "node:events";
import { writeFileSync } from "node:fs";
import { request } from "node:http";
import { findProgram, programOutput } from "@tolvan-ai/base";
import { afterEach, expect, test, vi } from "vitest";
import { environmentProxy, proxiedFetch, proxyVariables } from "./proxy";
import { listen, scriptedRuntime, textOf } from "./testing/fixture";

afterEach(() => vi.unstubAllEnvs());

/** A proxy that knows the way to one server under any name, and refuses tunnels. */
async function proxyTo(target: string) {
  const asked: string[] = [];
  const { server, url } = await listen(async (incoming, response) => {
    asked.push(incoming.url ?? "");
    const { pathname } = new URL(incoming.url ?? "");
    const onward = request(new URL(pathname, target), { method: incoming.method, headers: incoming.headers });
    const [answer] = await once(incoming.pipe(onward), "response");
    answer.pipe(response.writeHead(answer.statusCode, answer.headers));
  });
  server.on("connect", ({ url = "" }, client) => {
    asked.push(`tunnel to ${url}`);
    client.end("HTTP/1.1 403 Forbidden\r\n\r\n");
  });
  return { asked, url };
}

test("a model server on this computer is asked directly, any other through the proxy", async () => {
  const { server, runtime, paths, ask } = await scriptedRuntime();
  const proxy = await proxyTo(server.baseUrl());
  server.respond(() => "Here.");
  expect(textOf(await ask({ proxy: proxy.url }))).toBe("Here.");
  expect(proxy.asked).toEqual([]);

  writeFileSync(paths.modelsPath, JSON.stringify({ providers: { scripted: { baseUrl: "http://far.test/v1" } } }));
  await runtime.refresh({ allowNetwork: false });
  expect(textOf(await ask({ proxy: proxy.url }))).toBe("Here.");
  expect(proxy.asked).toEqual(["http://far.test/v1/chat/completions"]);
});

test("a proxy that does not answer is not taken for the provider", async () => {
  const { runtime, paths, ask } = await scriptedRuntime();
  writeFileSync(paths.modelsPath, JSON.stringify({ providers: { scripted: { baseUrl: "https://far.test/v1" } } }));
  await runtime.refresh({ allowNetwork: false });
  const { errorMessage } = await ask({ proxy: "http://me:secret@127.0.0.1:1" });
  expect(errorMessage).toMatch(/^The connection to scripted failed: your HTTP proxy 127\.0\.0\.1:1 cannot/);
});

test("the environment may name the proxy, and what to ask without it", async () => {
  const site = await listen((_request, response) => response.end("."));
  const proxy = await proxyTo(site.url);
  vi.stubEnv("https_proxy", "socks5://127.0.0.1:1");
  const { host } = new URL(proxy.url);
  vi.stubEnv("HTTP_PROXY", host);
  vi.stubEnv("NO_PROXY", "other.test, .inner.test:80");
  const get = proxiedFetch(environmentProxy());
  await get("http://far.test/");
  for (const host of ["a.inner.test", "model-server.lan"]) await expect(get(`http://${host}/`)).rejects.toThrow();
  expect(proxy.asked).toEqual(["http://far.test/"]);
  // Programs get what the user gave them, with this computer left out.
  const variables = {
    HTTP_PROXY: host,
    https_proxy: "socks5://127.0.0.1:1",
    NO_PROXY: expect.stringMatching("localhost"),
  };
  expect(proxyVariables(environmentProxy())).toMatchObject(variables);
});

test("a proxy that the environment names for https alone gets no other requests", async () => {
  const site = await listen((_request, response) => response.end("."));
  const proxy = await proxyTo(site.url);
  for (const name of ["HTTP_PROXY", "http_proxy", "NO_PROXY", "no_proxy"]) vi.stubEnv(name, "");
  vi.stubEnv("https_proxy", proxy.url);
  const get = proxiedFetch(environmentProxy());
  for (const scheme of ["http", "https"]) await expect(get(`${scheme}://far.test/`)).rejects.toThrow();
  expect(proxy.asked).toEqual(["tunnel to far.test:443"]);
});

test("fetch chooses its way anew at a redirect, and tunnels https", async () => {
  const site = await listen(({ url }, response) => {
    if (url === "/away") response.writeHead(302, { location: "http://far.test/page" });
    response.end(url);
  });
  const proxy = await proxyTo(site.url);
  const get = proxiedFetch(new URL(proxy.url).host);
  expect(await (await get(`${site.url}/away`)).text()).toBe("/page");
  await expect(get("https://far.test/")).rejects.toThrow();
  expect(proxy.asked).toEqual(["http://far.test/page", "tunnel to far.test:443"]);
});

test.skipIf(!findProgram("curl"))("a program follows the variables", async () => {
  const site = await listen((_request, response) => response.end("."));
  const proxy = await proxyTo(site.url);
  const env = { ...process.env, ...proxyVariables(proxy.url) };
  await programOutput("curl", ["-s", `${site.url}/near`, "http://far.test/far"], { env });
  expect(proxy.asked).toEqual(["http://far.test/far"]);
});
