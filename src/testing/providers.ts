// Providers with a sign-in of their own, and the agent's files as they stand on disk.
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { LoginCallbacks, ProviderDefinition } from "@tolvan-ai/ai";
import type { PageDriver } from "desktop-shell/testing";

/** An account at "Northwind" whose sign-in is `converse`; what that answers becomes the access token. */
export function accountProvider(
  converse: (user: LoginCallbacks) => Promise<string>,
  definition: Partial<ProviderDefinition> = {},
): ProviderDefinition {
  return {
    id: "northwind",
    name: "Northwind",
    baseUrl: "https://northwind.invalid/v1",
    models: [{ id: "brook-2", reasoning: true, input: ["text", "image"] }, { id: "brook-2-mini" }],
    auth: {
      oauth: {
        name: "Northwind account",
        isSubscription: true,
        login: async (user) => ({ access: await converse(user), refresh: "again", expires: Number.MAX_SAFE_INTEGER }),
        refresh: async (stored) => stored,
      },
      apiKey: { name: "Northwind key" },
    },
    ...definition,
  };
}

/** From the new-session page of a user without models, as far as asking the provider for its list. */
export async function beginCustomProvider(page: PageDriver, name: string, address: string, key: string): Promise<void> {
  await page.click({ label: /Sign in to a provider/ });
  await page.click({ label: "Add a custom provider" });
  await page.see({ label: "Name", selector: ":focus" });
  await page.type(name);
  await page.fill({ label: "Base URL" }, address);
  await page.fill({ label: "API key" }, key);
  await page.click({ label: "Fetch models" });
}

export function storedJson(folder: string, name: string): unknown {
  return JSON.parse(readFileSync(join(folder, name), "utf8"));
}
