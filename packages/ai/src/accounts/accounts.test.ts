/*
 * Tests signing in to OAuth accounts through a `ModelRuntime`, and renewing their tokens, against
 * a local server that plays the provider. `start` begins a login without waiting for it, so that a
 * test can act as the browser, change the provider's mind or cancel while the login is pending.
 * Each group has a function that makes a runtime pointed at that server, one through the models
 * file and one through an environment variable. In the second group the `account` object is shared
 * with the server: tests steer its answers by it and read there which forms arrived.
 */
import { writeFileSync } from "node:fs";
import { inEnglish } from "@tolvan-ai/base";
import { afterEach, describe, expect, test, vi } from "vitest";
import { type LoginCallbacks, type LoginNotice, ModelRuntime } from "..";
import { playKorrin, playOpenRouter } from "../testing";
import { scriptedRuntime, textOf, user } from "../testing/fixture";

// A gateway left in the environment would reach the next test, whose first check is that the
// provider does not exist without it.
afterEach(() => vi.unstubAllEnvs());

/**
 * The default prompt never answers, so a login that ends has ended by another way than pasted
 * text.
 */
const never = () => new Promise<string>(() => {});

function start(runtime: ModelRuntime, id: string, prompt: LoginCallbacks["prompt"] = never) {
  const notices: LoginNotice[] = [];
  const controller = new AbortController();
  const callbacks = {
    signal: controller.signal,
    prompt,
    notify: (notice: LoginNotice) => notices.push(notice),
    inWords: inEnglish,
  };
  const login = runtime.login(id, "oauth", callbacks, { getDeviceId: () => "this-device" });
  // Waits up to ten seconds for the notice with the address to open, which comes some time after
  // `login` was called.
  const page = () => vi.waitUntil(() => notices.findLast((notice) => notice.type === "auth_url")?.url, 10_000);
  return { login, controller, page };
}

describe("OpenRouter", () => {
  async function openRouter() {
    const { server, runtime, paths } = await scriptedRuntime();
    playOpenRouter(server);
    writeFileSync(paths.modelsPath, JSON.stringify({ providers: { openrouter: { baseUrl: server.baseUrl() } } }));
    await runtime.refresh({ allowNetwork: false });
    return { server, runtime };
  }
  const callbackOf = (page: string) => new URL(page).searchParams.get("callback_url") ?? "";

  test("the browser's return signs in; a stranger's knock does not, and the port is closed after", async () => {
    const { server, runtime } = await openRouter();
    const { login, page } = start(runtime, "openrouter");
    const callback = callbackOf(await page());
    // A request with a code but at another path than the callback's is turned away, and the login
    // must still be pending for the real return below.
    expect((await fetch(new URL("/?code=mine", callback))).status).toBe(404);
    // Fetching the page follows the provider's redirect to the callback, just as a browser would.
    expect(await (await fetch(await page())).text()).toContain("return to Tolvan");
    await login;
    expect(await runtime.getAuth("openrouter")).toEqual({
      auth: { headers: { authorization: `Bearer ${server.apiKey}` } },
    });
    await expect(fetch(callback)).rejects.toThrow();
  });

  test("the address at which the browser ended can be pasted", async () => {
    const { runtime } = await openRouter();
    const { login, page } = start(runtime, "openrouter", async (): Promise<string> => {
      // The redirect is read but not followed, so the callback never gets a request and only the
      // pasted address can finish the login.
      const { headers } = await fetch(await page(), { redirect: "manual" });
      return headers.get("location") ?? "";
    });
    await login;
    expect(runtime.isUsingOAuth("openrouter")).toBe(true);
  });

  test("cancelling closes the port", async () => {
    const { login, page, controller } = start((await openRouter()).runtime, "openrouter");
    // Waiting for the page first makes sure that the port is open at the moment of the abort;
    // otherwise its being closed afterwards would prove nothing.
    const callback = callbackOf(await page());
    controller.abort();
    await expect(login).rejects.toThrow(/^Login cancelled$/);
    await expect(fetch(callback)).rejects.toThrow();
  });
});

describe("Korrin", () => {
  async function korrin() {
    const { server, paths, runtime: without } = await scriptedRuntime();
    expect(without.getProvider("korrin")).toBeUndefined();
    // Set before the second runtime is created, as the first was made without it and lacks the
    // provider. The slash at the end checks that paths are joined to such an address properly.
    vi.stubEnv("TOLVAN_KORRIN_GATEWAY", `${server.baseUrl("anthropic-messages")}/`);
    return { server, paths, account: playKorrin(server), runtime: await ModelRuntime.create(paths) };
  }

  test("waits for the approval through a fault of the server, renews its token, and tells when that is over", async () => {
    const { server, runtime, account } = await korrin();
    Object.assign(account, { verdict: 503, tokenSeconds: 1 });
    const { login } = start(runtime, "korrin");
    // The first form asks for the code and the second meets the 503, so a third shows that the
    // login kept asking.
    await expect.poll(() => account.forms.length).toBeGreaterThan(2);
    account.verdict = "approved";
    await login;
    expect(account.forms[0]).toEqual({ client_id: "tolvan", device_id: "this-device" });

    // Each use finds the token too old, and each refresh token works once.
    await runtime.refresh({ providers: ["korrin"] });
    const model = runtime.getModel("korrin", "scripted-1");
    expect.assert(model);
    server.reply("In.");
    const ask = () => runtime.complete(model, { messages: [user("Hi")] });
    expect(textOf(await ask())).toBe("In.");
    // The server now expects another token than the stored one, so the next renewal is refused.
    // The fault arrives in the answer's `errorMessage`, not as a rejection.
    account.refreshToken = "revoked";
    expect((await ask()).errorMessage).toMatch(/could not be renewed: .*sign in again\.$/);
  });

  test("requests of several runtimes at once use a refresh token only once", async () => {
    const { paths, account } = await korrin();
    account.refreshToken = "once";
    const expired = { type: "oauth", access: "old", refresh: "once", expires: 0 };
    writeFileSync(paths.authPath, JSON.stringify({ korrin: expired }));
    const runtimes = [await ModelRuntime.create(paths), await ModelRuntime.create(paths)];
    // Two runtimes share one file with an expired token, and each is asked twice at once. Four
    // requests must lead to a single form, as the token is good for one renewal.
    const answers = await Promise.all([...runtimes, ...runtimes].map((runtime) => runtime.getAuth("korrin")));
    expect(JSON.stringify(answers)).not.toContain("Bearer old");
    expect(account.forms).toHaveLength(1);
  });

  test.each([
    [{ verdict: "access_denied" }, "The sign-in was declined."],
    [{ codeSeconds: 0.05 }, "The code has expired. Start again."],
  ])("with %j it fails and stores nothing", async (state, sentence) => {
    const { runtime, account } = await korrin();
    Object.assign(account, state);
    await expect(start(runtime, "korrin").login).rejects.toThrow(sentence);
    expect(runtime.getProviderAuthStatus("korrin").configured).toBe(false);
  });
});
