import { rejectOnAbort } from "@tolvan-ai/base";
import type { Credential } from "./credentials";
import type { ProviderRecord } from "./providers";
import type { LoginCallbacks, LoginOptions } from "./types";

/** The credentials are stored, but the provider's models could not be updated afterwards. */
export class CredentialSynchronizationError extends Error {
  override readonly name = "CredentialSynchronizationError";
}

/** The conversation with the user up to the credentials, which the caller stores. */
export async function signIn(
  record: ProviderRecord,
  method: "oauth" | "api_key",
  callbacks: LoginCallbacks,
  options: LoginOptions | undefined,
): Promise<Credential> {
  const { signal } = callbacks;
  const { id, auth } = record.provider;
  const { oauth } = record;
  if (method === "oauth" && oauth) {
    return { ...(await unlessCancelled(signal, () => oauth.login(callbacks, options))), type: "oauth" };
  }
  if (method === "oauth" || !auth.apiKey) throw new Error(`${id} has no ${method} sign-in.`);
  const message = `Enter your ${auth.apiKey.name}`;
  const key = (await unlessCancelled(signal, () => callbacks.prompt({ type: "secret", message, signal }))).trim();
  if (!key) throw new Error("The key is empty.");
  return { type: "api_key", key };
}

async function unlessCancelled<Result>(signal: AbortSignal, work: () => Promise<Result>): Promise<Result> {
  try {
    return await rejectOnAbort(signal, work);
  } catch (error) {
    throw signal.aborted ? new Error("Login cancelled") : error;
  }
}
