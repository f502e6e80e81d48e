// The browser sign-in to an HTTP server, and requests that carry and renew its token.
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { auth, extractWWWAuthenticateParams, type OAuthClientProvider } from "@modelcontextprotocol/sdk/client/auth.js";
import type { FetchLike } from "@modelcontextprotocol/sdk/shared/transport.js";
import { UserError } from "@tolvan-ai/base";
import type { UIContext } from "../../api/ui-context";
import type { Account, AccountStore } from "./accounts";
import type { Launch } from "./launch";

const REQUEST_TIMEOUT_MS = 15_000;
const SIGN_IN_TIMEOUT_MS = 600_000;

/**
 * Replaces a signal already in `init` with its own, so each call gets a fresh 15 seconds. Only
 * sign-in and renewal requests pass through here; `fetchWithToken` sends ordinary ones without
 * this limit.
 */
function timeLimited(fetch: FetchLike): FetchLike {
  return (url, init) => fetch(url, { ...init, signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS) });
}

/** The library's flow works on `draft`; nothing is stored until it has succeeded. */
function providerFor(draft: Partial<Account>, state: string, onPage: (page: URL) => void): OAuthClientProvider {
  const { redirectUrl = "" } = draft;
  // The verifier lives only in this closure, so both `auth` calls of a sign-in must share one
  // provider. A second provider could not prove that it began the flow.
  let verifier = "";
  return {
    redirectUrl,
    clientMetadata: {
      client_name: "Tolvan",
      redirect_uris: [redirectUrl],
      grant_types: ["authorization_code", "refresh_token"],
      response_types: ["code"],
      token_endpoint_auth_method: "none",
    },
    // The caller supplies the state because `waitForCode` must compare the returned address with
    // it.
    state: () => state,
    clientInformation: () => draft.client,
    // Writes into the caller's `draft` in place; that is how `signIn` and the renewal get their
    // results from `auth`.
    saveClientInformation: (client) => void Object.assign(draft, { client }),
    tokens: () => draft.tokens,
    saveTokens: (tokens) => void Object.assign(draft, { tokens }),
    redirectToAuthorization: onPage,
    saveCodeVerifier: (made) => {
      verifier = made;
    },
    codeVerifier: () => verifier,
  };
}

function flowOptions(serverUrl: string, refusal: Response, fetch: FetchLike, wantedScope?: string) {
  const fetchFn = timeLimited(fetch);
  const { resourceMetadataUrl, scope: namedScope } = extractWWWAuthenticateParams(refusal);
  // A scope the caller wants wins over the one named in the refusal. With neither, the key is left
  // out.
  const scope = wantedScope ?? namedScope;
  return { serverUrl, fetchFn, ...(resourceMetadataUrl && { resourceMetadataUrl }), ...(scope && { scope }) };
}

/** A server names only what the refused call needs, and a new token holds only what was asked for. */
function needing(account: Account, scope: string): Account {
  // Before any 403, the rights last asked for are the starting point. With `askedScope` "read" and
  // a refusal naming "read write", the set yields "read write", without the duplicate.
  const { askedScope = "", neededScope = askedScope } = account;
  const rights = new Set(`${neededScope} ${scope}`.split(" ").filter(Boolean));
  return { ...account, neededScope: [...rights].join(" ") };
}

/**
 * Makes requests carry the server's access token. Renews under the file's lock: every session connects by itself, and a
 * refresh token may work only once.
 */
export function fetchWithToken(serverUrl: string, store: AccountStore, secrets: string[], fetch: FetchLike): FetchLike {
  const send = (url: string | URL, init: RequestInit | undefined, token: string | undefined) => {
    const headers = new Headers(init?.headers);
    if (token) headers.set("authorization", `Bearer ${token}`);
    // `secrets` is the caller's array and grows here, once per distinct token, before the token is
    // sent.
    if (token && !secrets.includes(token)) secrets.push(token);
    return fetch(url, { ...init, headers });
  };
  return async (url, init) => {
    // Read anew for each request, so a token renewed by another session is picked up.
    const token = store.read()?.tokens.access_token;
    const response = await send(url, init, token);
    const { scope } = response.status === 403 ? extractWWWAuthenticateParams(response) : {};
    // Only notes the missing rights for the next `signIn`; the 403 itself still goes back to the
    // caller. An account removed meanwhile stays removed.
    if (token && scope) await store.update((account) => account && needing(account, scope));
    if (response.status !== 401 || !token) return response;
    await store.update(async (account) => {
      // Another session may have renewed while this one waited for the lock. Its token then
      // differs from the refused one and is kept, and the read below finds it.
      if (account?.tokens.access_token !== token || !account.tokens.refresh_token) return account;
      // The copy leaves the account passed in unchanged. The page handler given below does
      // nothing, so a failed renewal opens no browser.
      const draft = { ...account };
      // When renewing fails the refusal stands, which asks for a new sign-in.
      await auth(
        providerFor(draft, "", () => {}),
        flowOptions(serverUrl, response, fetch),
      ).catch(() => {});
      return draft;
    });
    const renewed = store.read()?.tokens.access_token;
    // An unchanged token means nothing was renewed, so the first refusal is returned with its body
    // still unread.
    if (renewed === token) return response;
    await response.body?.cancel();
    // Repeats once; a second 401 goes to the caller. `init` is used twice, so its body must be one
    // that can be sent again, such as a string.
    return send(url, init, renewed);
  };
}

export interface SignIn {
  name: string;
  url: string;
  oauth: Launch["oauth"];
  store: AccountStore;
  ui: UIContext;
  fetch: FetchLike;
  openUrl(url: string): void;
  signal: AbortSignal;
}

/** Takes the user through an MCP server's sign-in. False when the user gave up. */
export async function signIn(request: SignIn): Promise<boolean> {
  const { url, oauth, store, fetch } = request;
  const callback = createServer();
  // The port must be bound before `redirectUrl` is built, since the system may choose it. A port
  // already in use rejects here.
  await once(callback.listen(oauth.callbackPort, "127.0.0.1"), "listening");
  try {
    const redirectUrl = `http://127.0.0.1:${(callback.address() as AddressInfo).port}/callback`;
    const { clientId, clientSecret } = oauth;
    // A configured client spares the flow from registering one; otherwise `saveClientInformation`
    // fills `draft.client`.
    const ownClient = clientId && {
      client: { client_id: clientId, ...(clientSecret && { client_secret: clientSecret }) },
    };
    const draft: Partial<Account> = { redirectUrl, ...ownClient };
    const state = randomUUID();
    const pages: URL[] = [];
    const provider = providerFor(draft, state, (page) => pages.push(page));
    // Configured scope comes first, then rights noted after a 403; failing both, `flowOptions`
    // takes what the refusal names.
    const scope = oauth.scope ?? store.read()?.neededScope;
    const options = flowOptions(url, await askWithoutToken(url, fetch), fetch, scope);
    // The draft holds no tokens, so this first pass stops once it has put the sign-in page into
    // `pages`. The second, below, trades the code for tokens.
    await auth(provider, options);

    const authorizationCode = await waitForCode(request, pages[0], callback, state);
    if (authorizationCode === undefined) return false;
    await auth(provider, { ...options, authorizationCode });
    const { client, tokens } = draft;
    if (!client || !tokens) throw new UserError({ key: "mcp.noToken" });
    // Asked for none, a server gives its usual rights and names them.
    const askedScope = pages[0]?.searchParams.get("scope") ?? tokens.scope;
    // Replaces the whole account, which drops the old `neededScope`; `needing` then starts from
    // `askedScope`.
    await store.update(() => ({ redirectUrl, client, tokens, ...(askedScope && { askedScope }) }));
    return true;
  } finally {
    callback.close();
    // `close` only stops new connections; one the browser keeps open would otherwise hold the
    // server.
    callback.closeAllConnections();
  }
}

/** The refusal says where to sign in. */
async function askWithoutToken(url: string, fetch: FetchLike): Promise<Response> {
  const response = await timeLimited(fetch)(url, {
    method: "POST",
    headers: { "content-type": "application/json", accept: "application/json, text/event-stream" },
    body: JSON.stringify({ jsonrpc: "2.0", id: 0, method: "ping" }),
  });
  // Only the headers matter to `flowOptions`, so the body is dropped to release the connection.
  await response.body?.cancel();
  return response;
}

/** The browser comes back to this computer, or, where it cannot, the user pastes the address that it was sent to. */
async function waitForCode(
  request: SignIn,
  page: URL | undefined,
  callback: Server,
  state: string,
): Promise<string | undefined> {
  // The page's address stems from what the server announces, so anything but a web address, such
  // as `file:`, is stopped before `openUrl`.
  if (!page || !/^https?:$/.test(page.protocol)) throw new UserError({ key: "mcp.noPage" });
  const { ui } = request;
  const returned = new Promise<string>((resolve) => {
    callback.on("request", ({ url = "" }, response) => {
      const address = `http://127.0.0.1${url}`;
      const isOurs = URL.parse(address)?.searchParams.get("state") === state;
      response.writeHead(isOurs ? 200 : 404, { "content-type": "text/plain; charset=utf-8" });
      // Resolves only after the reply is written, because `signIn` then cuts all connections.
      // Other requests, such as for an icon, get a 404 and the wait goes on.
      response.end(isOurs ? ui.inWords([{ key: "signIn.closeTab" }]) : "", () => isOurs && resolve(address));
    });
  });
  const answered = new AbortController();
  request.openUrl(page.href);
  const pasted = ui.input(
    ui.inWords([{ key: "mcp.browserSignIn", values: { name: request.name, address: page.href } }]),
    "http://127.0.0.1…/callback?code=…",
    { signal: AbortSignal.any([request.signal, answered.signal]), timeout: SIGN_IN_TIMEOUT_MS },
  );
  // Whichever answer comes first wins, and the abort takes down a prompt that is still open.
  const address = await Promise.race([returned, pasted]).finally(() => answered.abort());
  if (address === undefined) return undefined;
  const answer = URL.parse(address.trim())?.searchParams;
  // A pasted address has not been checked yet. Text that is no address has no state and fails here
  // too.
  if (answer?.get("state") !== state) throw new UserError({ key: "mcp.otherSignIn" });
  const code = answer.get("code");
  if (code) return code;
  const reason = answer.get("error_description") ?? answer.get("error");
  throw new UserError(reason ? { key: "mcp.refused", values: { reason } } : { key: "mcp.noCode" });
}
