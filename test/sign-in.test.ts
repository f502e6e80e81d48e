// The built-in providers' sign-ins, and what the Models page says when a key or a file is of no use.
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { playKorrin, playOpenRouter } from "@tolvan-ai/ai/testing";
import { writeFileAtomicSync } from "@tolvan-ai/base";
import { allowErrors } from "@tolvan-ai/base/testing";
import { expect, test } from "vitest";
import { startSession } from "../src/testing/composer";
import { stubEnv } from "../src/testing/git";
import { openApp, type RunningApp } from "../src/testing/open-app";
import { storedJson } from "../src/testing/providers";
import { DIALOG, inDialog } from "../src/testing/sidebar";

const title = (text: string | RegExp) => ({ text, selector: `${DIALOG} h2` });
const tab = (text: string) => ({ text, selector: "[role=tab]" });

/** Has a built-in provider served by the scripted server. */
async function serve(app: RunningApp, id: string, baseUrl = app.server.baseUrl()): Promise<void> {
  // Replaces the whole models.json with an entry that has just the address, so the provider's
  // other details stay the built-in ones. The reload is needed because the file changes behind the
  // running app's back.
  writeFileAtomicSync(join(app.agentDir, "models.json"), JSON.stringify({ providers: { [id]: { baseUrl } } }));
  await app.request("models.reload", {});
}

async function pick({ page }: RunningApp, search: string): Promise<void> {
  await page.see(title("Sign in"));
  await page.fill(inDialog("Search providers"), search);
  // Enter takes the provider that the search leaves on top, so the text has to be narrow enough
  // for the wanted one to come first.
  await page.press("Enter");
}

async function openedPage({ driver }: RunningApp, index: number): Promise<string> {
  // Addresses are counted from the app's start, so the index rises with each sign-in of a test.
  // The poll waits until there are more than index of them, which means that the entry read
  // afterwards exists.
  await expect.poll(async () => (await driver.openedAddresses()).length).toBeGreaterThan(index);
  return (await driver.openedAddresses())[index] ?? "";
}

test("signs in to OpenRouter by the browser's return, and by a pasted code after a wrong one", async () => {
  // Without a provider the app starts signed out and offers the sign-in on its first page.
  const app = await openApp({ provider: false });
  const { page, server } = app;
  playOpenRouter(server);
  await serve(app, "openrouter");
  await page.click({ label: /Sign in to a provider/ });
  await pick(app, "openrouter");
  await page.see(title("How do you want to sign in to OpenRouter?"));
  await app.screenshots("openrouter-method");
  await page.press("Enter");
  await page.see(inDialog("Code or address"));
  await app.screenshots("openrouter-browser");
  await page.type("wrong");
  await page.press("Enter");
  await page.see(title("OpenRouter did not accept the code"));
  // The second choice starts the sign-in over with a new code field. That opens another page in
  // the browser, which is why the address read next has index 1 and not 0.
  await page.press("ArrowDown");
  await app.screenshots("openrouter-choice");
  await page.press("Enter");
  await page.see(inDialog("Code or address"));
  // The page that the address leads to answers with the code as its text, and this is typed in as
  // a user would paste it.
  await page.type(await (await fetch(await openedPage(app, 1))).text());
  await page.press("Enter");
  await page.see(title("✓ Signed in to OpenRouter"));
  await page.press("Enter");
  await page.gone(DIALOG);
  await startSession(app);

  await page.press("Control+,");
  await page.click({ text: "Models & providers", within: "nav" });
  await page.click({ label: "Sign out" });
  await page.click({ label: /Sign in to a provider/ });
  await page.click(inDialog("With an account"));
  await pick(app, "");
  // This time nothing is typed: calling the address is what the browser's return amounts to, and
  // that alone has to finish the sign-in.
  await fetch(await openedPage(app, 2));
  await page.see({ text: "Model catalog refreshed." });
  await app.screenshots("openrouter-done");
  // Used again for the last check of the test. toMatchObject allows further fields in the file, so
  // just the kind of the sign-in and its token are compared.
  const signedIn = { openrouter: { type: "oauth", access: server.apiKey } };
  expect(storedJson(app.agentDir, "auth.json")).toMatchObject(signedIn);

  // It waits in the browser, also when something else takes the dialog's place.
  await page.press("Enter");
  // Signs out again, so that the entry found at the end has to come from the third sign-in and not
  // from the one before.
  await page.click({ label: "Sign out" });
  await page.click({ label: /Sign in to a provider/ });
  await page.click(inDialog("With an account"));
  await pick(app, "");
  // The address has to be taken before the search replaces the dialog, and called only after that,
  // so the return arrives when the sign-in is no longer on show.
  const address = await openedPage(app, 3);
  await page.see(inDialog("Code or address"));
  await page.press("Control+K");
  await page.see({ label: "Search sessions and files" });
  await fetch(address);
  // Nothing on the page tells when this sign-in is done, so the file is polled.
  await expect.poll(() => storedJson(app.agentDir, "auth.json")).toMatchObject(signedIn);
});

test("signs in to Korrin with a device code, after one that was declined", async () => {
  const app = await openApp({ provider: false });
  const { page, server } = app;
  const account = playKorrin(server);
  // The address comes from the environment and takes effect with the reload, so both have to
  // happen before the provider is picked.
  stubEnv("TOLVAN_KORRIN_GATEWAY", server.baseUrl("anthropic-messages"));
  await app.request("models.reload", {});
  await page.click({ label: /Sign in to a provider/ });
  await page.click(inDialog("With an account"));
  await app.screenshots("accounts");
  await pick(app, "korrin");
  await page.see({ text: "KX4F-92QT" });
  await app.screenshots("korrin-device");
  // The app is already waiting with the code on show. Changing the verdict now plays a user who
  // declines in the browser, and the app learns of it the next time it asks.
  account.verdict = "access_denied";
  await page.see({ text: "Failed to sign in to Korrin: The sign-in was declined." });
  await app.screenshots("korrin-failed");

  // Set before the new attempt, so that the second device code is approved as soon as the app asks
  // for it.
  account.verdict = "approved";
  await page.press("Enter");
  await page.click(inDialog("With an account"));
  await pick(app, "korrin");
  await page.see(title("✓ Signed in to Korrin"));
  // The model chosen here, at the end of the sign-in, becomes the default. The request checked
  // last has to name it without any further choice.
  await page.click({ text: "scripted-fast", within: DIALOG });
  await page.see({ text: "Selected korrin/scripted-fast as your default model." });
  await page.press("Escape");
  await startSession(app);
  expect(server.requests[0]?.model).toBe("scripted-fast");
});

test("says that a key was refused, and starts with the listed model when the key is the environment's", async () => {
  const app = await openApp({ provider: false });
  const { page, server } = app;
  // This provider speaks another protocol than the server's default, so it needs the address that
  // belongs to anthropic-messages.
  await serve(app, "anthropic", server.baseUrl("anthropic-messages"));
  await page.click({ label: /Sign in to a provider/ });
  await pick(app, "anthropic");
  await page.see(title("Save API key"));
  await page.type("sk-mistyped");
  await page.press("Enter");
  // The key is tried out when it is entered, so a mistake shows in the dialog and not at the first
  // message.
  await page.see({ text: /^Failed to sign in to Anthropic: The key was refused/ });
  await app.screenshots("key-refused");
  await page.click(inDialog("Close"));

  stubEnv("ANTHROPIC_API_KEY", server.apiKey);
  // The key from the environment is picked up by the reload. No sign-in follows, and the notice
  // about missing models has to go by itself.
  await app.request("models.reload", {});
  await page.gone({ text: "No models yet." });
  await app.screenshot("environment-key");
  await startSession(app);
  // The button may show the model by its id or by its name, so both are accepted. The request
  // below settles which model was really used.
  await page.see({ text: /^(scripted-1|Scripted One)/, selector: "button *, button" });
  expect(server.requests[0]?.model).toBe("scripted-1");
});

test("fetches a custom provider's models after its key has been saved", async () => {
  // One of the addresses below leads nowhere, and the 404 that it gives would otherwise count as
  // an error of the app.
  allowErrors(/answered 404/);
  const app = await openApp({ provider: false });
  const { page, server } = app;
  await page.click({ label: /Sign in to a provider/ });
  await page.click({ label: "Add a custom provider" });
  await page.fill({ label: "Name" }, "own");
  await page.fill({ label: "Base URL" }, server.baseUrl());
  await page.fill({ label: "API key" }, server.apiKey);
  await page.press("Enter");
  // The provider is kept although no models are known yet. Fetching them then works with the saved
  // key, which the form shows only as a hint in the empty field.
  await page.see({ text: /^Saved, but without models/, within: "form" });
  await page.click({ label: "Fetch models" });
  await page.see({ text: "2 models found" });
  await page.see('[placeholder^="A key is set"]');
  await page.click({ label: "Save" });
  await page.see({ text: "Saved", within: "form" });

  // The same host with a wrong path makes the fetch fail. After the address is put right, Enter
  // saves without fetching again.
  await page.fill({ label: "Base URL" }, `${server.baseUrl()}/nothing`);
  await page.click({ label: "Fetch models" });
  await page.see({ text: /404/, within: "form" });
  await page.fill({ label: "Base URL" }, server.baseUrl());
  await page.press("Enter");
  // It keeps the models that it has.
  await page.see({ text: "Saved", within: "form" });
  // With the address of another host the saved key no longer counts as set, so the hint has to
  // vanish while the address is still being edited.
  await page.fill({ label: "Base URL" }, "https://elsewhere.invalid");
  await page.gone('[placeholder^="A key is set"]');
});

test("names a broken auth.json or settings.json where their values seem unset", async () => {
  const app = await openApp();
  const { page, agentDir } = app;
  // A lone brace is JSON that breaks off. The files are spoiled after the start, so the pages have
  // to notice it when they are opened.
  for (const name of ["auth.json", "settings.json"]) writeFileSync(join(agentDir, name), "{");
  await page.press("Control+,");
  await page.click({ text: "Models & providers", within: "nav" });
  await page.see({ text: /auth\.json is not valid JSON/ });
  await app.screenshots("broken-auth");
  await page.click(tab("Defaults"));
  await page.see({ text: /settings\.json.* JSON/ });
  await app.screenshots("broken-defaults");
  await page.click({ text: "Permissions & sandbox", within: "nav" });
  // The same complaint about settings.json stands on the page before. Waiting for its tab to go
  // keeps the next check from finding the old text.
  await page.gone(tab("Defaults"));
  await page.see({ text: /settings\.json.* JSON/ });
  await app.screenshots("broken-permissions");
});
