// A sign-in up to its credentials: with an account, or with a typed key.
import { rejectOnAbort, UserError } from "@tolvan-ai/base";
import { type Credential, resolveTypedKey } from "./credentials";
import { RequestError } from "./failure";
import type { ProviderRecord } from "./providers";
import { listModels } from "./requests";
import type { LoginCallbacks, LoginOptions, RequestSettings } from "./types";

/** The credentials are stored, but the provider's models could not be updated afterwards. */
export class CredentialSynchronizationError extends Error {
  override readonly name = "CredentialSynchronizationError";
}

type SignInPlace = Pick<ProviderRecord, "provider" | "api" | "address" | "elsewhere" | "oauth">;

/** The conversation with the user up to the credentials, which the caller stores. */
export async function signIn(
  record: SignInPlace,
  method: "oauth" | "api_key",
  callbacks: LoginCallbacks,
  { options, settings }: { options: LoginOptions | undefined; settings: RequestSettings | undefined },
): Promise<Credential> {
  const { signal } = callbacks;
  const { id, name, auth } = record.provider;
  const { oauth } = record;
  if (method === "oauth" && oauth) {
    return { ...(await unlessCancelled(signal, () => oauth.login(callbacks, options))), type: "oauth" };
  }
  if (method === "oauth" || !auth.apiKey) throw new Error(`${id} has no ${method} sign-in.`);
  const keyName = callbacks.inWords([auth.apiKey.name]);
  const message = callbacks.inWords([{ key: "signIn.enterKey", values: { name: keyName } }]);
  const key = (await unlessCancelled(signal, () => callbacks.prompt({ type: "secret", message, signal }))).trim();
  const apiKey = await unlessCancelled(signal, () => resolveTypedKey(key, name));
  if (!options?.checkKey || !record.address) return { type: "api_key", key };
  callbacks.notify({ type: "progress", message: callbacks.inWords([{ key: "signIn.checkingKey" }]) });
  const address = await unlessCancelled(signal, () =>
    addressFor(record, apiKey, { ...settings, signal, idleTimeoutMs: CHECK_TIME_MS }),
  );
  return { type: "api_key", key, ...(record.elsewhere.length > 0 && { address }) };
}

const CHECK_TIME_MS = 5000;
/** Google and xAI answer a wrong key with 400. */
const WRONG_KEY = /(invalid|incorrect|valid) api.?key|api.?key (is )?(not valid|invalid)/i;
/** A key may be good for replies and still not be allowed to read the list. */
const NARROW_KEY = /scope|permission/i;

type Options = Parameters<typeof listModels>[2];

/** Where the key holds. Only a plain refusal counts: a provider that cannot be reached says nothing about the key. */
async function addressFor(record: SignInPlace, apiKey: string, options: Options): Promise<string> {
  const first = await tryKey(record, record.address, apiKey, options);
  if (first === "taken") return record.address;
  // Where the one site is at home, the other may be out of reach.
  for (const address of record.elsewhere) {
    if ((await tryKey(record, address, apiKey, options)) === "taken") return address;
  }
  if (first === "refused") throw new UserError({ key: "failure.keyRefused" });
  return record.address;
}

async function tryKey(
  { provider, api }: SignInPlace,
  address: string,
  apiKey: string,
  options: Options,
): Promise<"taken" | "refused" | "unknown"> {
  try {
    await listModels(api, { name: provider.name, address, apiKey, headers: provider.headers ?? {} }, options);
    return "taken";
  } catch (error) {
    if (!(error instanceof RequestError)) return "unknown";
    const { status } = error.failure;
    const isRefused =
      status === 401 ? !NARROW_KEY.test(error.message) : status === 400 && WRONG_KEY.test(error.message);
    return isRefused ? "refused" : "unknown";
  }
}

async function unlessCancelled<Result>(signal: AbortSignal, work: () => Promise<Result>): Promise<Result> {
  try {
    return await rejectOnAbort(signal, work);
  } catch (error) {
    throw signal.aborted ? new Error("Login cancelled") : error;
  }
}
