// OpenRouter's sign-in: the browser brings back a code, and the code with our secret (PKCE) gives an ordinary key.
import { createHash, randomBytes } from "node:crypto";
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { UserError } from "@tolvan-ai/base";
import { presentable } from "../failure";
import { errorWords } from "../provider-errors";
import type { LoginCallbacks, OAuthDefinition, OAuthTokens } from "../types";
import { type AccountPlace, post } from "./post";

/**
 * Trades a code from the browser for a key. login makes one secret, puts only its hash into the
 * page address, and gets the code either from returnedCode, which runs a short-lived local server
 * and also accepts a pasted answer, or from shownCode, which relies on pasting alone. The code and
 * the secret are then posted together. A 403 lets the user choose a way for another round with the
 * same secret; other failures end the sign-in.
 */
const CODE_METHOD = "S256";
const BACK_PAGE =
  '<!doctype html><meta charset="utf-8"><title>Tolvan</title><meta name="color-scheme" content="light dark"><p style="font: 16px system-ui; margin: 20vh auto; text-align: center">';

/** The address of the sign-in page, with these fields. */
type Page = (fields: Record<string, string>) => string;

export function openRouterAccount(place: AccountPlace): OAuthDefinition {
  return {
    name: { key: "signIn.accountOf", values: { name: "OpenRouter" } },
    login: (callbacks) => login(place, callbacks),
    // Never asked for: the key does not expire.
    refresh: async (stored) => stored,
  };
}

async function login(place: AccountPlace, callbacks: LoginCallbacks): Promise<OAuthTokens> {
  const { signal, notify, prompt, inWords } = callbacks;
  // 32 bytes give 43 characters of base64url. The value stays here until the exchange, where it
  // must match the hash that the page was given.
  const code_verifier = randomBytes(32).toString("base64url");
  const code_challenge = createHash("sha256").update(code_verifier).digest("base64url");
  // The leading slash replaces the path of the place's address, whereas post appends to it: with a
  // path of /api/v1, the page is /auth but the key comes from /api/v1/auth/keys.
  const page: Page = (fields) =>
    new URL(
      `/auth?${new URLSearchParams({ ...fields, code_challenge, code_challenge_method: CODE_METHOD })}`,
      place.address,
    ).href;
  notify({
    type: "info",
    message: inWords([{ key: "signIn.ownKey" }]),
    links: [{ url: new URL("/settings/keys", place.address).href, label: inWords([{ key: "signIn.ownKeys" }]) }],
  });

  // Has no condition of its own: a key returns, and a status other than 403 throws.
  for (let way = "return"; ; ) {
    const code = await (way === "return" ? returnedCode : shownCode)(page, callbacks);
    notify({ type: "progress", message: inWords([{ key: "signIn.gettingKey" }]) });
    const { status, fields } = await post(
      place,
      "/auth/keys",
      { code, code_verifier, code_challenge_method: CODE_METHOD },
      signal,
    );
    const { key } = fields;
    if (status === 200 && typeof key === "string" && key)
      return { access: key, refresh: "", expires: Number.MAX_SAFE_INTEGER };
    // A 200 without a usable key ends here too. The code and the secret are hidden in case the
    // provider's words quote them.
    if (status !== 403)
      throw new UserError(
        { key: "signIn.noKey", values: { status } },
        presentable(errorWords(fields), [code, code_verifier]),
      );
    way = await prompt({
      type: "select",
      message: inWords([{ key: "signIn.codeRefused" }]),
      options: [
        {
          id: "return",
          label: inWords([{ key: "signIn.tryAgain" }]),
          description: inWords([{ key: "signIn.tryAgainHelp" }]),
        },
        {
          id: "show",
          label: inWords([{ key: "signIn.showCode" }]),
          description: inWords([{ key: "signIn.showCodeHelp" }]),
        },
      ],
      signal,
    });
  }
}

/** Takes the code alone, or the whole address at which the browser ended. */
async function pastedCode({ prompt, inWords }: LoginCallbacks, signal: AbortSignal): Promise<string> {
  const text = (await prompt({ type: "manual_code", message: inWords([{ key: "signIn.code" }]), signal })).trim();
  // An address ending in ?code=abc gives abc. A bare abc is no URL, so parse gives null and the
  // text itself is returned.
  return URL.parse(text)?.searchParams.get("code") ?? text;
}

/** Without an address to return to, the page shows the code. */
function shownCode(page: Page, callbacks: LoginCallbacks): Promise<string> {
  const instructions = callbacks.inWords([{ key: "signIn.pasteCode" }]);
  callbacks.notify({ type: "auth_url", url: page({ key_label: "Tolvan" }), instructions });
  return pastedCode(callbacks, callbacks.signal);
}

/** Whichever comes first: the browser's return, or a pasted code. */
async function returnedCode(page: Page, callbacks: LoginCallbacks): Promise<string> {
  const { createServer } = await import("node:http");
  // The provider hands back no state, so the path is what a stranger's page cannot guess.
  const path = `/${randomBytes(16).toString("hex")}`;
  const server = createServer();
  const returned = new Promise<string>((resolve, reject) => {
    server.on("request", (request, response) => {
      const url = URL.parse(request.url ?? "", "http://127.0.0.1");
      // Browsers also ask for things such as an icon; those requests must not settle the promise.
      if (url?.pathname !== path) return void response.writeHead(404).end();
      const code = url.searchParams.get("code");
      response.writeHead(200, { "content-type": "text/html", connection: "close" });
      // Settles only once the page has been handed over, because the cleanup that follows cuts
      // every open connection.
      response.end(BACK_PAGE + callbacks.inWords([{ key: "signIn.closeTab" }]), () =>
        code ? resolve(code) : reject(new UserError({ key: "signIn.noCode" })),
      );
    });
  });
  // Closing alone would wait for connections that are still open.
  const close = () => server.close().closeAllConnections();
  // Ends the paste prompt when the browser wins the race.
  const waiting = new AbortController();
  // Port 0 lets the system pick a free one, which is known only after "listening".
  await once(server.listen(0, "127.0.0.1"), "listening");
  callbacks.signal.addEventListener("abort", close);
  try {
    // An abort during the start of the server fires no event for a listener added later. Thrown
    // inside the try, it still closes the server.
    callbacks.signal.throwIfAborted();
    const callback_url = `http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`;
    callbacks.notify({
      type: "auth_url",
      url: page({ callback_url }),
      instructions: callbacks.inWords([{ key: "signIn.pasteAddress" }]),
    });
    // The await is needed: without it, the finally block would close the server before a code
    // could arrive.
    return await Promise.race([returned, pastedCode(callbacks, waiting.signal)]);
  } finally {
    callbacks.signal.removeEventListener("abort", close);
    waiting.abort();
    close();
  }
}
