/*
 * Drives the app through getting, choosing and editing models: a provider with a typed key, a
 * provider with its own sign-in, the model menu of a session and the settings page. Each test
 * opens an app of its own, acts on it mostly as a user would, and then compares the page with what
 * was stored or requested. Inside a test the steps build on each other, since a dialog, menu or
 * form left open by one is used by the next. Replies that have to come at a chosen moment are held
 * back by a promise that the test itself resolves.
 */
import { createHold } from "@tolvan-ai/ai/testing";
import { expect, test } from "vitest";
import type { WorkspacesSnapshot } from "../src/shared/workspaces";
import { startSession } from "../src/testing/composer";
import { allowRefusal, openApp, type RunningApp } from "../src/testing/open-app";
import { accountProvider, beginCustomProvider, storedJson } from "../src/testing/providers";
import { DIALOG, focused, inDialog } from "../src/testing/sidebar";

const MENU = '[aria-label="Model menu"]';
/**
 * The name in the highlighted row. The child combinator keeps out any .cut text nested deeper in
 * the same row, so that reading it gives the name alone.
 */
const ACTIVE = `${MENU} [aria-selected=true] > .cut`;
const inMenu = (label: string | RegExp) => ({ label, within: MENU });
const tab = (text: string) => ({ text, selector: "[role=tab]" });
const title = (text: string) => ({ text, selector: `${DIALOG} h2` });

async function openModelsPage(app: RunningApp): Promise<void> {
  await app.page.press("Control+,");
  await app.page.click({ text: "Models & providers", within: "nav" });
  // Waiting for the table lets callers act on the page at once.
  await app.page.see("table");
}

test("takes a new user from the first window to a reply from a provider of their own", async () => {
  // The first key is wrong on purpose, so this one request is expected to be refused.
  allowRefusal("providers.fetchModels", "answered 401");
  const app = await openApp({ provider: false });
  const { page, server, agentDir } = app;
  await page.see({ text: "No models yet." });
  await app.screenshots("home-without-model");
  await beginCustomProvider(page, "own", server.baseUrl(), "sk-mistyped");
  await page.see({ text: `providers.fetchModels failed: ${server.baseUrl()}/models answered 401 Unauthorized` });
  // Only the key is typed again: the name and the address must have outlived the failed fetch.
  await page.fill({ label: "API key" }, server.apiKey);
  await page.click({ label: "Fetch models" });
  await page.see({ text: "2 models found" });
  await page.click({ label: "Save" });
  await page.see({ text: `${server.baseUrl()} · 2 models` });
  await page.see({ text: "Saved", within: "form" });
  // Saving must leave the keyboard focus on the button instead of dropping it.
  await page.see({ label: "Save", selector: ":focus" });
  await app.screenshot("custom-saved");
  expect(await page.evaluate('document.querySelector("[type=password]").value')).toBe("");
  // The key may be neither in models.json nor in the snapshot that describes the models; it is
  // kept in auth.json, which is checked further down.
  expect(JSON.stringify([storedJson(agentDir, "models.json"), await app.snapshot("models")])).not.toContain(
    server.apiKey,
  );

  // An endpoint lists only ids: that a model thinks is said in its entry, which the menu edits too.
  await page.click(tab("Defaults"));
  await page.click({ label: "Not set" });
  await page.click(inMenu("Edit model settings"));
  await page.press("Escape");
  // The same entry can be clicked again only if Escape closed the dialog and left the menu under
  // it open.
  await page.click(inMenu("Edit model settings"));
  await page.click(inDialog("Supports thinking"));
  await page.click(inDialog("200k"));
  await app.screenshots("custom-model");
  await page.click(inDialog("Save"));
  await page.see({ text: "200k", within: MENU });
  await page.click(inMenu("High"));
  await page.see({ text: "scripted-1 → high" });
  await app.screenshots("defaults");
  await page.click({ text: "scripted-1", within: MENU });
  await page.see({ label: "own/scripted-1" });
  await page.click(tab("Custom providers"));
  await page.click({ label: "Edit" });
  await page.click({ label: "Fetch models" });
  await page.see({ text: "already added" });
  await app.screenshots("custom-providers");
  await page.click({ label: "Save" });
  await page.see({ label: "Edit", selector: ":focus" });

  await page.click(tab("Providers"));
  await page.see({ text: "Stored key" });
  await app.screenshots("providers");
  // The blank and the capitals are deliberate: " OWN" has to find the provider called own.
  await page.fill({ label: "Search providers" }, " OWN");
  await page.click({ label: "Remove key" });
  await page.see({ text: "Used without a key", within: "table" });
  // Removing the key empties auth.json, while the provider itself stays in the table as one used
  // without a key.
  expect(storedJson(agentDir, "auth.json")).toEqual({});
  await page.click({ label: /^Save .*key/, within: "table" });
  await page.see(title("Save API key"));
  // Typed without a click first, so the dialog must have put the focus in its key field.
  await page.type(server.apiKey);
  await page.press("Enter");
  await page.see(title("✓ Saved API key for own"));
  // The second Enter closes the confirmation that the first one led to.
  await page.press("Enter");
  await page.gone(DIALOG);

  await page.click({ text: "← Back to sessions" });
  await page.see({ text: "scripted-1 · High" });
  await startSession(app);
  // Follows the level to its end: High, chosen as a default before any session existed, arrives at
  // the endpoint as reasoning_effort "high".
  expect(server.requests[0]).toMatchObject({ model: "scripted-1", body: { reasoning_effort: "high" } });
});

test("follows a provider's own sign-in through every kind of step", async () => {
  // Does nothing until a sign-in reaches the device step, which puts the function that completes
  // it here.
  let approve = () => {};
  // One signal for each attempt, in order: 0 fails on its code, 1 is ended with Escape, and 2 is
  // the one that another overlay covers.
  const logins: AbortSignal[] = [];
  const northwind = accountProvider(async ({ prompt, notify, signal }) => {
    logins.push(signal);
    notify({
      type: "info",
      message: "Mind the terms.",
      links: [{ url: "https://northwind.invalid/terms", label: "Read" }],
    });
    const options = [
      { id: "browser", label: "In the browser", description: "On this computer" },
      { id: "device", label: "With a code" },
    ];
    if ((await prompt({ type: "select", message: "Which way?", options })) === "browser") {
      notify({ type: "auth_url", url: "https://northwind.invalid/oauth" });
      // This way always fails, and repeats the code it was given so that the message shows exactly
      // what arrived.
      throw new Error(`The code ${await prompt({ type: "manual_code", message: "Paste the code" })} is wrong.`);
    }
    notify({
      type: "device_code",
      userCode: "KX4F-92QT",
      verificationUri: "https://northwind.invalid/device",
      expiresInSeconds: 600,
    });
    // Stays pending while the page waits for approval; the test ends it by calling approve.
    return new Promise((resolve) => {
      approve = () => resolve("token");
    });
  });
  const app = await openApp({ provider: false, registerProviders: (runtime) => runtime.registerProvider(northwind) });
  const { page, driver } = app;
  await page.click({ text: "No model yet" });
  await page.click(inMenu("Add models"));
  await page.see(title("Sign in"));
  await page.press("ArrowDown");
  await app.screenshots("sign-in-pick");
  // Typing must still reach the search after an arrow key has moved the highlight, so that Enter
  // takes Northwind.
  await page.type("north");
  await page.press("Enter");
  await page.see(title("How do you want to sign in to Northwind?"));
  await page.press("Enter");
  await page.see(title("Which way?"));
  expect(await focused(app)).toBe("In the browser");
  await page.click(inDialog("Read"));
  await app.screenshot("sign-in-choice");
  await page.click(inDialog("Continue"));
  await page.see(inDialog("Paste the code"));
  await app.screenshot("sign-in-browser");
  // The blanks around the code must be gone by the time the provider gets it: the failure says
  // "The code 1234 is wrong."
  await page.type(" 1234 ");
  await page.press("Enter");
  await page.see({ text: "Failed to sign in to Northwind: The code 1234 is wrong." });

  // Going back ends the sign-in, and another overlay in the dialog's place does not.
  await page.click(inDialog("Back to providers"));
  await page.click(inDialog("With an account"));
  // Clicking twice starts the sign-in directly; the provider's own question is the next thing
  // seen.
  await page.click({ text: "Northwind", within: DIALOG }, { count: 2 });
  await page.see(title("Which way?"));
  await page.press("Escape");
  // Polled, because the provider is told of the end through its signal, some time after the key
  // press.
  await expect.poll(() => logins[1]?.aborted).toBe(true);
  await page.click(inDialog("With an account"));
  await page.click({ text: "Northwind", within: DIALOG }, { count: 2 });
  await page.see(title("Which way?"));
  await page.press("Control+K");
  await page.see({ label: "Search sessions and files" });
  await page.press("Escape");
  expect(logins[2]?.aborted).toBe(false);

  await page.click({ label: /Sign in to a provider/ });
  await page.click(inDialog("With an account"));
  await page.click({ text: "Northwind", within: DIALOG }, { count: 2 });
  await page.click(inDialog("With a code"));
  await page.press("Enter");
  // Only the form of the countdown is matched. It starts from 600 seconds, and how much of that
  // has passed depends on the machine.
  await page.see({ text: /^Waiting for approval · expires in \d+:\d\d$/ });
  await app.screenshot("sign-in-device");
  await page.press("Enter");
  await expect.poll(() => driver.clipboardText()).toBe("KX4F-92QT");
  // The order tells where each address came from: the terms from the link clicked in the first
  // attempt, then the browser way, then the device code. The attempts that were broken off have
  // added none.
  await expect
    .poll(() => driver.openedAddresses())
    .toEqual(["terms", "oauth", "device"].map((path) => `https://northwind.invalid/${path}`));
  approve();
  await page.see({ text: "Pick a default model" });
  await app.screenshots("sign-in-done");
  await page.click({ text: "brook-2-mini", within: DIALOG });
  await page.see({ text: "Selected northwind/brook-2-mini as your default model." });
  await page.press("Escape");
  await page.gone({ text: "No models yet." });

  await openModelsPage(app);
  await page.click({ label: "Sign out" });
  await page.gone({ label: "Sign out" });
  // Signing out must take the stored token with it, not merely change the button.
  expect(storedJson(app.agentDir, "auth.json")).toEqual({});
});

test("switches an open session's model and level by keyboard, among providers added since it opened", async () => {
  const app = await openApp();
  const { page, server } = app;
  await startSession(app);
  const sessionId = (await app.snapshot<WorkspacesSnapshot>("workspaces")).sessions[0]?.id ?? "";
  // As a const, api keeps its literal type instead of widening to string, which the spreads below
  // rely on to fit the request.
  const endpoint = { api: "anthropic-messages", baseUrl: server.baseUrl("anthropic-messages") } as const;
  await app.request("providers.saveCustom", { id: "later", ...endpoint, apiKey: server.apiKey, models: ["opus-like"] });
  // baseUrl stands after the spread because the later property wins; before it, the working
  // address would replace this one.
  const unreachable = { id: "down", ...endpoint, baseUrl: `${endpoint.baseUrl}/nowhere` };
  await app.request("providers.saveCustom", { ...unreachable, apiKey: "sk-any", models: null });

  const button = { text: "scripted-1 · Off" };
  await page.click(button);
  await page.see(MENU);
  // A second click on the button closes the menu, and the third opens it anew.
  await page.click(button);
  await page.gone(MENU);
  await page.click(button);
  await page.see({ text: "Could not refresh down; showing cached models." });
  await expect.poll(() => page.text(ACTIVE)).toBe("scripted-1");
  await page.click(inMenu("Low"));
  await page.see({ text: "scripted-1 · Low" });
  await app.screenshots("model-menu");
  const [menu, card] = [await page.box(MENU), await page.box('[aria-label="scripted-1"]')];
  // The card lies wholly to one side of the menu. For a menu at x 100 that is 300 wide, it has to
  // start at 400 or beyond, or end at 100 or before.
  expect(card.x >= menu.x + menu.width || card.x + card.width <= menu.x).toBe(true);

  await page.click(inMenu("Search provider, id or name"));
  await page.press("ArrowDown", "ArrowDown");
  await expect.poll(() => page.text(ACTIVE)).toBe("scripted-fast");
  await page.type("nothing");
  // With no match Enter picks nothing and leaves the menu open, which the next fill depends on.
  await page.press("Enter");
  await page.see({ text: "No model matches." });
  await page.fill(inMenu("Search provider, id or name"), " OPUS");
  await page.press("Enter");
  await page.gone(MENU);
  expect((await app.session(sessionId)).model).toMatchObject({ provider: "later", id: "opus-like" });
  // Switching the session leaves the default for new ones as it was. The level is stored under
  // provider and model together, so the same id at another provider keeps its own.
  expect(storedJson(app.agentDir, "settings.json")).toMatchObject({
    defaultModel: "scripted-1",
    modelThinkingLevels: { "scripted/scripted-1": "low" },
  });
});

test("the rows of a long menu stay under the pointer when the catalogs have been refreshed", async () => {
  // Keeps the slow catalog unanswered, so that the menu can be measured while the refresh is
  // surely still going on.
  const hold = createHold();
  const account = { baseUrl: "https://wide.invalid/v1", apiKey: "sk-any" };
  const models = Array.from({ length: 30 }, (_, index) => ({ id: `wide-${index}` }));
  const { page } = await openApp({
    registerProviders(runtime) {
      runtime.registerProvider({ ...account, id: "wide", name: "Wide", models });
      // It ends in an empty list: no row is added, and any shift must come from the refresh itself
      // ending.
      runtime.registerProvider({ ...account, id: "slow", name: "Slow", models: () => hold.wait().then(() => []) });
    },
  });
  await page.click({ text: /^scripted-1/ });
  const refreshing = { text: "Refreshing model catalogs…" };
  await page.see(refreshing);
  await page.see({ text: "wide-0", within: MENU });
  const row = await page.box(ACTIVE);
  hold.release();
  await page.gone(refreshing);
  // The whole box is compared, so a change in either position or size fails.
  expect(await page.box(ACTIVE)).toEqual(row);
});

test("finds the Models page's fields, changes defaults there, and edits and removes custom entries", async () => {
  const app = await openApp();
  const { page, server, agentDir } = app;
  await openModelsPage(app);
  await page.fill({ label: "Search settings" }, "qqq");
  await page.see({ text: "Nothing matches" });
  // Neither word is in the title "Default thinking", so the search has to look further than
  // titles, and to ignore capitals and the leading blank.
  await page.fill({ label: "Search settings" }, " NEAREST level");
  // The mark goes after two seconds, in which a busy machine may not look.
  const [marked] = await Promise.all([
    page.evaluate(`new Promise((resolve) => addEventListener("animationstart",
      ({ target }) => target.matches("[data-found]") && resolve(target.id)))`),
    page.click({ text: "Default thinking · Models & providers" }),
  ]);
  expect(marked).toBe("setting-default-thinking");
  await app.screenshot("search");
  await page.click({ label: "Medium" });
  await page.click({ label: "While running" });
  await page.click({ label: "Edit" });
  await page.see(inDialog("Thinking for scripted-1"));
  await expect.poll(() => focused(app)).toBe("Thinking for scripted-1");
  // End goes to the last level, which is high here; the round with Home below takes the first
  // entry, which removes the exception again.
  for (const key of ["ArrowDown", "End", "Enter"]) await page.press(key);
  await page.see({ text: "scripted-1 → high" });
  await app.screenshot("model-thinking");
  for (const key of ["ArrowDown", "Home", "Enter"]) await page.press(key);
  await page.see({ text: "None yet" });
  await page.press("Escape");
  expect(storedJson(agentDir, "settings.json")).toMatchObject({
    defaultThinkingLevel: "medium",
    cacheWarming: "streaming",
  });

  await page.click(tab("Custom providers"));
  await page.click({ label: "Add model" });
  // Saving without an id is refused and the dialog stays, so the id can be filled in right after.
  await page.click(inDialog("Save"));
  await page.see({ text: "A model needs an id." });
  await page.fill(inDialog("Model ID"), "third");
  await page.press("Enter");
  await page.click({ label: "Remove scripted-fast" });
  await page.gone({ label: "Remove scripted-fast" });
  // The endpoint does not list the third.
  await page.click({ label: "Edit" });
  await page.click({ label: "Fetch models" });
  await page.see({ text: "already added" });
  await page.click({ label: "Save" });
  await page.see({ label: "Edit", selector: ":focus" });
  const ids = async () => (await app.request("models.list", { sessionId: null })).map(({ id }) => id);
  // Fetching and saving again changes neither choice: third stays although the endpoint does not
  // list it, and scripted-fast stays removed although the endpoint does.
  expect(await ids()).toEqual(["scripted-1", "third"]);
  // Nor did a list that came before the name show it.
  await page.fill({ label: "Base URL" }, server.baseUrl());
  await page.fill({ label: "API key" }, server.apiKey);
  await page.click({ label: "Fetch models" });
  await page.see({ text: "2 models found" });
  // The name comes last on purpose, as the fetched list was made when the form could not know
  // which entry it would meet.
  await page.fill({ label: "Name" }, "scripted");
  await page.click({ label: "Save" });
  await page.see({ text: "Saved", within: "form" });
  // Saving under a name in use adds to that entry: scripted-fast returns from the new list, and
  // third is not lost.
  expect(await ids()).toEqual(["scripted-1", "scripted-fast", "third"]);
  await page.resize(760, 700);
  await app.screenshot("custom-narrow");
  await page.click({ label: "Edit" });
  await page.click({ label: "Remove", within: "form" });
  await page.see({ text: "No custom providers yet." });
  // Removing the entry removes its key as well.
  expect([storedJson(agentDir, "models.json"), storedJson(agentDir, "auth.json")]).toEqual([{ providers: {} }, {}]);
});
