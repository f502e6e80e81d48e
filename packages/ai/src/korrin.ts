// The address of the maker's gateway, which serves models and takes problem reports.

import { MAKER } from "@tolvan-ai/base";

export const DEFAULT_KORRIN_GATEWAY = MAKER.gateway ?? "https://gateway.korrin.invalid";

/** An absolute address without a final slash. A bare host name stands for https. */
export function normalizeKorrinGatewayUrl(text: string): string {
  const address = text.trim();
  const url = URL.parse(address.includes("://") ? address : `https://${address}`);
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password) {
    throw new Error("The Korrin gateway must be an http or https address without a user name or password.");
  }
  return url.origin + url.pathname.replace(/\/+$/, "");
}

/** Undefined while the gateway has no address that can exist: names under ".invalid" never resolve. */
export function korrinGateway(): string | undefined {
  const address = normalizeKorrinGatewayUrl(process.env["TOLVAN_KORRIN_GATEWAY"] || DEFAULT_KORRIN_GATEWAY);
  return new URL(address).hostname.endsWith(".invalid") ? undefined : address;
}
