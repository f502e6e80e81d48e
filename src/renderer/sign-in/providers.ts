// Which providers the sign-in dialog lists, and where picking one leads.
import type { ProviderView } from "../../shared/models";
import type { SignInMethod } from "../../shared/sign-in";

export function matchesProvider({ name, id }: ProviderView, query: string): boolean {
  return `${name} ${id}`.toLowerCase().includes(query.trim().toLowerCase());
}

/** Whether a provider has this way to sign in. A key set up outside counts: picking it leads to the word about that. */
export function offers({ account, apiKey }: ProviderView, method: SignInMethod | null): boolean {
  return method === null || (method === "oauth" ? account : apiKey) !== null;
}

/** The sign-in to start; else "method" to ask which, or "ambient" when there is none. */
export function wayIn(
  { account, apiKey }: ProviderView,
  method: SignInMethod | null,
): SignInMethod | "method" | "ambient" {
  const byAccount = account !== null && method !== "api_key";
  const byKey = apiKey?.kind === "login" && method !== "oauth";
  if (byAccount) return byKey ? "method" : "oauth";
  return byKey ? "api_key" : "ambient";
}
