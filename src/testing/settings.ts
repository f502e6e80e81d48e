import type { RunningApp } from "./open-app";

const NAV = ".settings-nav";

/** Goes to the settings page that has this name in the navigation. */
export async function showSettings({ page }: RunningApp, name: string): Promise<void> {
  if ((await page.texts(NAV)).length === 0) await page.press("CmdOrCtrl+,");
  await page.click({ text: name, within: NAV });
  // One page's title leaves out what follows "&".
  await page.see({ text: new RegExp(`^${name.replace(/ & .*/, "")}`), selector: "h1" });
}
