// The one browsing profile that the tabs of all sessions share: what its pages may do, and what it has stored.
import { basename, join } from "node:path";
import type { Profile } from "desktop-shell";
import type { BrowsingDataSummary } from "../../shared/browser";

export const BROWSER_PARTITION = "persist:browser";

export function setUpBrowserProfile(profile: Profile, downloadsFolder: () => string): void {
  profile.allowPermissions(["clipboard-sanitized-write"]);
  profile.askWhereToSave((name) => join(downloadsFolder(), basename(name)));
}

export async function browsingData(profile: Profile): Promise<BrowsingDataSummary> {
  const [cookies, cacheBytes] = await Promise.all([profile.cookies(), profile.cacheSize()]);
  return { sites: new Set(cookies.map(({ domain }) => domain.replace(/^\.?(www\.)?/, ""))).size, cacheBytes };
}

/** Ends every sign-in, in every session. */
export async function clearBrowsingData(profile: Profile): Promise<void> {
  await profile.clearStorage();
  await profile.clearCache();
}
