// Getting about a page as a user without a mouse does.
import type { PageDriver } from "desktop-shell/testing";
import { focused } from "./sidebar";

const MAX_STOPS = 40;

/** Presses Tab until the control of that name has the focus. */
export async function tabTo(page: PageDriver, name: string): Promise<void> {
  const passed: string[] = [];
  while (passed.length < MAX_STOPS) {
    const here = await focused({ page });
    if (here === name) return;
    passed.push(here);
    await page.press("Tab");
  }
  throw new Error(`Tab does not reach "${name}", only: ${passed.join(", ")}`);
}

/** Presses the button of that name, once it can be pressed. */
export async function pressButton(page: PageDriver, name: string): Promise<void> {
  await page.see({ label: name, selector: 'button:enabled:not([aria-disabled="true"])' });
  await tabTo(page, name);
  await page.press("Enter");
}
