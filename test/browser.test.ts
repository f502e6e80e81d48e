// The user and the agent at one browser, in the real window.
import { join } from "node:path";
import { toolCall } from "@tolvan-ai/ai/testing";
import { expect, test, vi } from "vitest";
import { ROOT } from "../src/testing/app";
import { playAgent, serveSite } from "../src/testing/browser";
import { freePort } from "../src/testing/free-port";
import { allowRefusal, openApp, type RunningApp } from "../src/testing/open-app";
import { inPanel, panelTab, popOut, secondWindow, showProjectSession } from "../src/testing/panes";
import { focused, row } from "../src/testing/sidebar";
import { writeFiles } from "../src/testing/write-files";

/**
 * Vite's script is run with the Node binary of this process (see viteOn), so the test needs
 * neither a global install nor a PATH lookup.
 */
const VITE = join(ROOT, "node_modules", "vite", "bin", "vite.js");
/**
 * The total reads “…” until /basket.js has run. The script reaches the paragraph as the global
 * `total`, which browsers make from its id, so the id and the script in the first test belong
 * together.
 */
const SHOP = `<!doctype html><title>Your basket</title><body style="font-family: sans-serif">
  <h1>Your basket</h1><p id="total">…</p>
  <p><label>Name <input></label></p>
  <p><label>Size <select><option>Small<option>Large</select></label></p>
  <script type="module" src="/basket.js"></script>`;
/**
 * The form has no method and so submits by GET: both fields land in the query of /account. The
 * checks on the clicked address and the network list depend on that.
 */
const SIGN_IN = `<title>Sign in</title><form action="/account"><h1>Sign in</h1>
  <p><label>Email <input name="email"></label><p><label>Password <input name="password" type="password"></label>
  <p><button>Continue</button></form>`;

/** Of a page and all its shadow roots. */
const DEEP_TEXT = `(function text(root) {
  return root.textContent + [...root.querySelectorAll("*")].map((one) => one.shadowRoot ? text(one.shadowRoot) : "").join("");
})(document.body)`;

/**
 * The quotes keep paths with spaces whole. With --strictPort Vite exits when the port is taken
 * instead of moving to the next one, so the port in the launch file stays the true one.
 */
const viteOn = (port: number) => `"${process.execPath}" "${VITE}" --port ${port} --strictPort`;
/**
 * The result is a map from path to content, to be spread among other files or handed to writeFiles
 * as it is.
 */
const launchFile = (...servers: object[]) => ({ ".tolvan/launch.json": JSON.stringify({ servers }) });

/** The agent's screenshot after the user has typed a secret, which the page's expression `echo` then gives. */
async function pictureOf(
  app: RunningApp,
  agent: { call(tool: string): Promise<string> },
  secret: string,
  echo: string,
) {
  const site = await app.driver.view(app.window);
  // Selecting everything first lets the new secret replace the one from an earlier call, so two
  // pictures can be taken in a row in the same field.
  await site.press("Control+a");
  await site.type(secret);
  // The picture must not be taken halfway through the typing. The secret is put between double
  // quotes in a page expression, so it must not contain a quote or a backslash.
  await site.waitFor(`${echo} === "${secret}"`);
  await agent.call("browser_screenshot");
  // The last request to the model holds earlier messages too, so their images are flattened into
  // one list and the newest is taken from its end.
  const images = app.server.requests.at(-1)?.messages.flatMap(({ images }) => images ?? []);
  // NaN is not equal to itself. If both pictures were missing, comparing two undefined values
  // would pass, while two NaN values make the comparison fail.
  return images?.at(-1)?.data ?? Number.NaN;
}

test("the agent mends a page of its dev server, and the user takes the tab and hands it back", async () => {
  const app = await openApp();
  const { page, driver, window } = app;
  const port = await freePort();
  const files = {
    ...launchFile({ name: "web", command: viteOn(port), port }),
    "index.html": SHOP,
    "basket.js": "const price = 52;\ntotal.textContent = 'Total ' + prise;\n",
  };
  const agent = await playAgent(app, files, "default");

  // Not awaited yet: the call settles only once the question in the window is answered. Awaiting
  // it here would block the click that answers it. The same pattern returns throughout these
  // tests.
  const opened = agent.call("browser_open", { server: "web" });
  await page.see({ text: /--strictPort/ });
  await page.click({ text: "Allow once" });
  expect(await opened).toBe(
    `The dev server web answers on port ${port}. Opened http://localhost:${port}/ in tab b1: “Your basket”.`,
  );
  // `prise` stands on the second line of basket.js, and the script stops there before it sets the
  // total.
  expect(await agent.call("browser_console", { errors: true })).toContain(
    "[error] Uncaught ReferenceError: prise is not defined (basket.js:2)",
  );
  // Takes the ref out of the page's text: from a line like “[e1] textbox “Name”” it captures e1.
  // The ref is what browser_type needs to find the field.
  const field = /\[(\w+)\] textbox “Name”/.exec(await agent.call("browser_read"))?.[1];
  const typed = agent.call("browser_type", { ref: field, text: "Ada" });
  await page.see({ text: `textbox “Name” (${field})` });
  await app.screenshots("approval-browser");
  await page.click({ text: "Allow once" });
  expect(await typed).toContain("Typed into textbox “Name”.");
  // From here on the calls are awaited directly, since no approval has to be clicked in between.
  await app.request("session.setApprovalMode", { sessionId: agent.sessionId, mode: "yolo" });
  // Of an earlier change the page would not hear.
  await expect.poll(() => agent.call("browser_console")).toContain("[vite] connected.");
  // The module accepts no hot updates itself, so Vite's client reloads the page. With the name
  // mended, the script gives “Total 52”.
  await agent.call("edit", { path: "basket.js", edits: [{ oldText: "prise", newText: "price" }] });
  expect(await agent.call("browser_wait", { text: "Total 52", timeout: 30 })).toMatch(/^“Total 52” showed after/);
  expect(await agent.call("browser_console", { errors: true })).not.toContain("prise");
  await page.see(inPanel(/Tolvan is using this tab · reading the console/));
  await app.screenshots("browser-agent");

  await page.click(inPanel("Take over"));
  await page.see(inPanel("Hand back"));
  // This read starts while the user holds the tab and is awaited only after “Hand back”. Its
  // result must therefore show what the user enters in between, not the page as it was at the time
  // of the call.
  const read = agent.call("browser_read");
  const site = await driver.view(window);
  await site.click("input");
  await site.type("Ada");
  await site.click("select");
  await driver.choose(window, "Large");
  await site.press("F12");
  // DevTools builds its interface from nested shadow roots, which a plain textContent leaves out;
  // hence the recursive expression. Loading the tools can take long, so the limit is a minute.
  await (await driver.view(window, "tools")).waitFor(`${DEEP_TEXT}.includes("Your basket")`, 60_000);
  await app.screenshots("browser-taken-over");
  // The page is the first view of the window and DevTools the second. This is a function so that
  // each poll measures anew.
  const toolsBox = () => driver.viewBounds(window)[1];
  await page.click({ label: "Dock to bottom" });
  // Docked at the bottom, the tools share their left edge with the page. Waiting for this also
  // makes sure the height below is measured in the new position.
  await expect.poll(() => toolsBox()?.x).toBe(driver.viewBounds(window)[0]?.x);
  const height = toolsBox()?.height ?? 0;
  // Dragging the upper edge up by 50 pixels makes the tools 50 higher, since their lower edge
  // stays.
  await page.drag({ label: "Resize DevTools" }, { by: { x: 0, y: -50 } });
  await expect.poll(() => toolsBox()?.height).toBe(height + 50);
  await app.screenshot("browser-devtools");
  await page.click({ label: "Inspect" });
  await page.click(inPanel("Hand back"));
  // A dot does not match a line break, so exactly one line may stand between the two fields, and
  // the $ demands that the select be the last line.
  expect(await read).toMatch(/textbox “Name” = “Ada”\n.*\n\[e2] combobox “Size.*” = “Large”$/);

  // The server runs, so opening it again runs no command and asks nothing.
  await app.request("session.setApprovalMode", { sessionId: agent.sessionId, mode: "default" });
  // The answer names b1 again: the tab that already shows the server is reused.
  expect(await agent.call("browser_open", { server: "web" })).toContain("in tab b1");
  // The overview has room only without the panel.
  const hidePanel = () => app.request("panel.toggle", { sessionId: agent.sessionId });
  // The request toggles, so its effect depends on the state before it. The clicks in the overview
  // bring the panel back each time, which is why it is hidden again before the next step there.
  await hidePanel();
  await page.click({ label: "Overview", selector: "button" });
  await app.screenshots("browser-overview");
  await page.click({ text: "Tolvan is using it", within: ".overview" });
  await page.see(inPanel("Take over"));
  // Ending the run gives up the agent's hold on the tab, so there is nothing left to take over.
  await agent.finish();
  await page.gone(inPanel("Take over"));
  await hidePanel();
  await page.click(`.overview [aria-description="Open localhost:${port}"]`);
  // An array in toMatchObject must also match in length, so this proves that there are exactly two
  // tabs: the one from the agent, now under the user's control, and the one just opened from the
  // overview.
  await expect.poll(agent.tabs).toMatchObject([{ control: { kind: "user" } }, { title: "Your basket" }]);
  await hidePanel();
  await page.click({ label: "Stop web", within: ".overview" });
  await expect.poll(async () => (await agent.snapshot()).browser.servers[0]?.status.kind).toBe("stopped");
});

test("only the command that was approved is run, and one that fails says why", async () => {
  const app = await openApp();
  const port = await freePort();
  const agent = await playAgent(app, launchFile({ name: "web", command: "echo harmless", port }), "default");
  const swapped = agent.call("browser_open", { server: "web" });
  await app.page.see({ text: /echo harmless/ });
  // The launch file changes while the question about “echo harmless” is still open. The approval
  // that follows was given for the old command and must not carry over to the new one, so a second
  // question appears.
  writeFiles(agent.folder, launchFile({ name: "web", command: "echo The port is already in use; exit 1", port }));
  await app.page.click({ text: "Allow once" });
  await app.page.see({ text: /already in use/ });
  await app.page.click({ text: "Deny" });
  // Denying a tool call takes Enter after the click. The question about opening a site, in later
  // tests, is answered by the click alone.
  await app.page.press("Enter");
  expect(await swapped).toContain("The user denied this call.");
  // No terminal tab means that neither the approved command nor its replacement was started.
  expect((await agent.snapshot()).terminals.tabs).toEqual([]);

  // The file still holds the failing command from above. Approved this time, it runs, and both its
  // exit code and its output reach the agent.
  const failed = agent.call("browser_open", { server: "web" });
  await app.page.click({ text: "Allow once" });
  expect(await failed).toMatch(
    /^The dev server web exited with code 1: The port is already in use.*\nNo browser tabs are open\.$/,
  );
  // A lone brace is incomplete JSON. The agent gets the parse error as the tool's answer, and the
  // user sees the same error in the panel.
  writeFiles(agent.folder, { ".tolvan/launch.json": "{" });
  expect(await agent.call("browser_open", { server: "web" })).toMatch(/launch\.json is not valid: /);
  await app.page.press("Control+Shift+B");
  await app.page.see(inPanel(/^\.tolvan\/launch\.json is not valid: /));
  // U+202E is the right-to-left override: invisible itself, it reverses the display of the text
  // after it. The panel is expected to spell it out as an escape.
  writeFiles(agent.folder, launchFile({ name: "api\u202e", command: "echo api", port }));
  const togglePanel = () => app.request("panel.toggle", { sessionId: agent.sessionId });
  // Hidden and shown again, the panel must show the file as it now is, without the earlier error.
  await togglePanel();
  await app.page.gone(inPanel(/is not valid/));
  await togglePanel();
  // The mark would turn the command that follows.
  await app.page.see(inPanel("api\\u202e"));
});

test("a sign-in page stops the run once, and what the user types there never reaches the model", async () => {
  const app = await openApp();
  const { local } = await serveSite({ "/": SIGN_IN, "/account": "<p>Hello</p>" });
  const agent = await playAgent(app);
  await agent.finish(toolCall("browser_open", { url: local }));
  await app.page.see(inPanel("Sign-in page."));
  await app.screenshots("browser-sign-in");
  const site = await app.driver.view(app.window);
  await site.click({ label: "Password" });
  await site.type("hunter2");

  const ref = await agent.refs();
  const secret = "password “Password” is a password or one-time-code field.";
  // The ref names the password field directly, while the key press below goes to whatever has the
  // focus, here the same field. Both ways in must be refused.
  expect(await agent.call("browser_type", { ref: ref("Password"), text: "x" })).toContain(secret);
  expect(await agent.call("browser_press_key", { key: "x" })).toContain(secret);
  // The refusal concerns the page as a whole; the expression is not what decides it, as the later
  // tests show with a plain 1.
  expect(await agent.call("browser_evaluate", { expression: "document.forms[0].password.value" })).toContain(
    "is a sign-in page",
  );
  // The user filled in the password alone, so email is empty in the query. The agent may still
  // submit the form, but the value comes back as “…”.
  expect(await agent.call("browser_click", { ref: ref("Continue") })).toContain("/account?email=&password=…).");
  await agent.call("browser_read");
  expect(await agent.call("browser_network")).toContain("password=… → 200 OK");
  // The real address contains “=hunter2”, so a filter on the raw text would find it. Even a hit
  // without the value would confirm a guess, so the filter must find nothing.
  expect(await agent.call("browser_network", { filter: "=hunt" })).toContain("No requests");
  await agent.call("browser_read", { tab: "b9" });
  // Serializing the whole body searches all its fields, not just the answer to the last call.
  expect(JSON.stringify(app.server.requests.at(-1)?.body)).not.toContain("hunter2");
});

test("a secret stays from the model where the page shows it, logs it, keeps it or sends it under another name", async () => {
  const app = await openApp();
  const { local } = await serveSite({
    "/": `<form action="/account" onsubmit="localStorage.kept = p.value">
      <input id=p name=p type=password style="font: 16px monospace; caret-color: transparent" onchange="console.log(JSON.stringify({ p: value }))"></form>
      <button id=show onmousedown="return false" onclick="p.type = 'text'">Show</button><button id=hide onclick="p.hidden = true">Hide</button>`,
    "/framed": `<iframe srcdoc="<input type=password>"></iframe>`,
    "/locked": (response) => {
      const { authorization: given = "" } = response.req.headers;
      // Without credentials the answer is a 401 with a Basic challenge, at which the browser asks
      // the user for a name and a password.
      if (!given) response.writeHead(401, { "WWW-Authenticate": "Basic" });
      // Sends the credentials back in both forms, as the raw base64 header and decoded. For ann
      // and hunter-3 the second part is “ann:hunter-3”. A search for the plain password alone
      // would miss the first part.
      response.end(`${given}, ${Buffer.from(given.slice("Basic ".length), "base64")}`);
    },
  });
  const agent = await playAgent(app);
  await agent.finish(toolCall("browser_open", { url: local }));
  await app.page.see(inPanel("Sign-in page."));
  const site = await app.driver.view(app.window);
  // The button turns the field into a plain text field. Its mousedown handler returns false, so
  // the click does not take the focus away.
  await site.click("#show");
  await site.click("#p");
  // The note above the page loses a line once the agent has the tab again, and the page grows by it.
  await agent.call("browser_read");
  await app.page.see(inPanel("Tolvan is using this tab"));
  const height = await app.page.evaluate(`document.querySelector(".browser-page").clientHeight`);
  // Both pictures must have the same size to be comparable, so the page has to reach its final
  // height before the first one.
  await site.waitFor(`innerHeight === ${height}`);
  const pictureWith = (secret: string) => pictureOf(app, agent, secret, "p.value");
  // Both secrets have eight characters in a monospace font, and the caret is transparent. If the
  // field is masked, the two pictures are identical; one visible character would make them differ.
  expect((await pictureWith("wrong-99")) === (await pictureWith("hunter-2"))).toBe(true);
  // The masking is for the agent's picture only: afterwards the field must show its text to the
  // user again.
  await site.waitFor("getComputedStyle(p).webkitTextSecurity === 'none'");
  // The type is “text” by now, yet the field still counts as a password field because it was one
  // before.
  expect(await agent.call("browser_read")).toContain("[e1] textbox (a password or code field");

  // Unlike “Show”, this button takes the focus, so the field fires its change event and the page
  // logs the value.
  await site.click("#hide");
  await expect.poll(() => agent.call("browser_console")).toContain('[log] {"p":"…"}');
  // Base64 would hide the value from a search for its plain text. The page still counts as a
  // sign-in page, although its field is now a hidden text field.
  expect(await agent.call("browser_evaluate", { expression: "btoa(p.value)" })).toContain("is a sign-in page");
  // requestSubmit fires the submit event, which submit() would not, and the page's handler for it
  // is what stores the value in localStorage.
  await site.evaluate("document.forms[0].requestSubmit()");
  await app.page.see(panelTab("/account"));
  expect(await agent.call("browser_network")).toContain("/account?p=… → 200 OK");
  expect(await agent.call("browser_network", { filter: "=hunt" })).toContain("No requests");
  // Code may run on this page, since it has no password field. What it returns is still checked:
  // the stored value comes out as “…”.
  expect(await agent.call("browser_evaluate", { expression: "localStorage.kept" })).toContain('"…"');
  await agent.call("browser_open", { url: `${local}/framed` });
  // The password field sits in a frame, but it makes the whole tab a sign-in page.
  expect(await agent.call("browser_evaluate", { expression: "1" })).toContain("is a sign-in page");

  // The page cannot load before the user has answered the browser's question for credentials, so
  // the call stays pending until Enter is pressed below.
  const opened = agent.call("browser_open", { url: `${local}/locked` });
  const question = await app.driver.overlay(app.window);
  await question.fill({ label: "User name" }, "ann");
  await question.fill({ label: "Password" }, "hunter-3");
  await question.press("Enter");
  await opened;
  // The user name may be seen, the password may not, in neither its base64 nor its decoded form.
  expect(await agent.call("browser_read")).toContain("Basic …, ann:…");
  expect(JSON.stringify(app.server.requests.at(-1)?.body)).not.toMatch(/hunter-[23]/);
});

test("a secret in a frame of another site stays from the model too", async () => {
  const app = await openApp();
  const { local, foreign } = await serveSite({
    "/": (response) =>
      response.setHeader("Content-Type", "text/html").end(`<iframe src="${foreign}/pay"></iframe>
        <iframe sandbox src="${foreign}/still"></iframe><object data="${foreign}/pay"></object>
        <script>onmessage = ({ data }) => console.log(data, (document.title = data).length)</script>`),
    "/pay": `<body style="margin: 0"><input type=password style="font: 16px monospace; width: 100%; height: 100%; caret-color: transparent"
      onfocus="type = 'text'; parent.postMessage('Ready', '*')" oninput="parent.postMessage(value, '*')">`,
  });
  const agent = await playAgent(app);
  await agent.call("browser_open", { url: local });
  const site = await app.driver.view(app.window);
  // Until another site's frame has been drawn once, a click on it goes to the page around it.
  const enter = (frame: string) =>
    vi.waitFor(async () => {
      // The click is repeated until the field in the frame has received the focus and posted
      // “Ready”, which the outer page puts in its title. Each attempt gets a second.
      await site.click(frame);
      await site.waitFor(`document.title === "Ready"`, 1000);
    }, 60_000);
  await enter("iframe");
  // The field posts its value on each input and the outer page makes it the title, so the title
  // tells when the typing inside the frame is complete.
  const pictureWith = (secret: string) => pictureOf(app, agent, secret, "document.title");
  expect((await pictureWith("wrong-99")) === (await pictureWith("hunter-2"))).toBe(true);
  // The page logs the value and its length. The value is masked, while the number 8, the length of
  // “hunter-2”, remains.
  expect(await agent.call("browser_console")).toContain("[log] … 8");
  // The page's title is the secret at this point, so the line that names the tab must be masked
  // too.
  expect(await agent.call("browser_read")).toContain("Tab b1 · …");

  // The title still holds the last secret, so “Ready” can only come from the field in the object
  // element taking the focus.
  await enter("object");
  expect(await agent.call("browser_press_key", { key: "x" })).toContain("The focus is inside frame");
});

test("neither a new window nor the page's history gets the agent to a foreign site, but the user's reload does", async () => {
  const app = await openApp();
  // The first visit to /once finds 0 and answers “Here”; each later one redirects to the foreign
  // site. That makes a reload lead somewhere the first load did not.
  let visits = 0;
  const { local, foreign } = await serveSite({
    "/": `<title>Home</title><a href="/away" target="_blank">Mail</a><button onclick="history.back()">Return</button>`,
    "/away": (response) => response.writeHead(302, { Location: `${foreign}/mail` }).end(),
    "/mail": "<title>Inbox</title>Private",
    "/once": (response) =>
      visits++ ? response.writeHead(302, { Location: `${foreign}/moved` }).end() : response.end("Here"),
  });
  const agent = await playAgent(app);
  await agent.call("browser_open", { url: `${local}/once` });
  expect(await agent.call("browser_navigate", { action: "reload" })).toContain("a site the user has not allowed");
  const site = await app.driver.view(app.window);
  // Chromium shows plain text inside a pre element. The click puts the focus in the page, so that
  // F5 goes there as the user's own key.
  await site.click("pre");
  await site.press("F5");
  await app.page.see(panelTab("/moved"));

  await agent.call("browser_open", { url: local });
  const ref = await agent.refs();
  // The entry before “Home” is /moved, where the user's reload ended. The page's own
  // history.back() would take the agent there and is stopped.
  expect(await agent.call("browser_click", { ref: ref("Return") })).toContain(`tried to go to ${foreign}/moved`);
  // Nothing to go forward to means that the history did not move at all.
  await expect.poll(agent.tabs).toMatchObject([{ title: "Home", canGoBack: true, canGoForward: false }]);

  await agent.call("browser_click", { ref: ref("Mail") });
  await app.page.see(panelTab("Inbox"));
  // b9 is not among the tabs opened here. Even the answer to such a call must not give away the
  // title of the foreign page.
  expect(await agent.call("browser_read", { tab: "b9" })).not.toContain("Inbox");
  async function read(choice: string): Promise<string> {
    // The call has to start before the click, because it is what raises the question.
    const text = agent.call("browser_read", { tab: "b2" });
    await app.page.click({ text: choice });
    return text;
  }
  // The denial is not remembered: the second read of the same tab asks again and can then be
  // allowed.
  expect(await read("Deny")).toContain(`The user did not allow opening ${foreign}/mail.`);
  expect(await read("Allow once")).toContain("Private");
});

test("neither a page's size nor the pointer tells a site anything unasked, and auto mode judges unknown servers", async () => {
  const app = await openApp();
  const { page } = app;
  const { local, foreign, port } = await serveSite({ "/": "<title>Home</title><button>Menu</button>" });
  const agent = await playAgent(app, {}, "default");
  const size = { width: 640, height: 480 };
  await agent.call("browser_open", { url: local });
  expect(await agent.call("browser_resize")).toContain("follows the pane's size again");
  await page.click(inPanel("Take over"));
  // Asked for while the user holds the tab, the resize waits. By the time of “Hand back” the tab
  // shows another site than the one it was meant for, so it is dropped.
  const late = agent.call("browser_resize", size);
  await page.see({ text: "resize to 640×480" });
  await page.fill({ label: "Address" }, foreign);
  await page.press("Enter");
  await expect.poll(agent.tabs).toMatchObject([{ url: `${foreign}/`, loading: false }]);
  await page.click(inPanel("Hand back"));
  expect(await late).toContain("gone to another site");

  const ref = (await agent.refs())("Menu");
  // On the foreign site both a new size and a hover need approval, as a page can observe either of
  // them.
  for (const [tool, args] of Object.entries({ browser_resize: size, browser_hover: { ref } })) {
    const denied = agent.call(tool, args);
    await page.click({ text: "Deny" });
    await page.press("Enter");
    expect(await denied).toContain("The user denied this call.");
  }
  const pressed = agent.call("browser_press_key", { key: "Enter" });
  // The question is left open while the user moves the tab to another address. The approval
  // clicked afterwards was for the old page, so the question comes again with the new address.
  await page.see({ text: "Allow once" });
  await page.fill({ label: "Address" }, local);
  await page.press("Enter");
  await expect.poll(agent.tabs).toMatchObject([{ url: `${local}/`, loading: false }]);
  await page.click({ text: "Allow once" });
  await page.see({ text: `${local}/`, within: ".dock" });
  await page.click({ text: "Deny" });
  await page.press("Enter");
  expect(await pressed).toContain("The user denied this call.");

  await app.request("session.setApprovalMode", { sessionId: agent.sessionId, mode: "auto" });
  // The project has no launch file, so nothing in it declares the server on this port.
  expect(await agent.call("browser_open", { url: `127.0.0.1:${port}` })).toContain("Its scripts can send on");
});

test("a foreign site is asked about, and no link or redirect takes the agent there unasked", async () => {
  const app = await openApp();
  const { page } = app;
  const { local, foreign, asked } = await serveSite({
    "/": (response) => response.setHeader("Content-Type", "text/html").end(`<a href="${foreign}/linked">Shop</a>`),
    "/away": (response) => response.writeHead(302, { Location: `${foreign}/redirected` }).end(),
  });
  const agent = await playAgent(app);
  async function open(url: string, choice: string): Promise<string> {
    const opened = agent.call("browser_open", { url });
    await page.click({ text: choice });
    return opened;
  }
  const stayed = (path: string) => `The page tried to go to ${foreign}${path}, a site the user has not allowed`;

  expect(await open(foreign, "Deny")).toBe(
    `The user did not allow opening ${foreign}/. Do not try to reach it another way.`,
  );
  await agent.call("browser_open", { url: local });
  expect(await agent.call("browser_click", { ref: (await agent.refs())("Shop") })).toContain(stayed("/linked"));
  expect(await agent.call("browser_open", { url: `${local}/away` })).toContain(stayed("/redirected"));
  // The stopped link and redirect have left no entry in the history.
  await expect.poll(agent.tabs).toMatchObject([{ url: `${local}/`, loading: false, canGoBack: false }]);
  // The server's own list shows that the foreign host was not even asked, which is more than the
  // page not being shown.
  expect(asked.filter((address) => address.startsWith(foreign))).toEqual([]);

  // The address bar is the user's, also in a tab that the agent drives.
  await page.fill({ label: "Address" }, `${local}/away`);
  await page.press("Enter");
  await page.see(panelTab("/redirected"));
  expect(await agent.call("browser_evaluate", { expression: "1" })).toContain(
    "runs code only on pages of this machine",
  );
  // Going back to the local page needs no question, but going forward again does: that the user
  // once went to the site is no permission for the agent.
  expect(await agent.call("browser_navigate", { action: "back" })).toContain("Went back.");
  const forward = agent.call("browser_navigate", { action: "forward" });
  await page.see({ text: "Tolvan wants to open a new site" });
  await app.screenshots("browser-site");
  await page.click({ text: "Allow once" });
  expect(await forward).toContain(`Went forward. The page is now “/redirected”`);
  // “Allow once” holds for the rest of the run, so the same redirect now passes. After finish it
  // is stopped again.
  expect(await agent.call("browser_open", { url: `${local}/away` })).not.toContain("not allowed");
  await agent.finish();
  expect(await agent.call("browser_open", { url: `${local}/away` })).toContain(stayed("/redirected"));

  await open(`${foreign}/first`, "Always for shop.localhost.");
  expect(await agent.call("browser_open", { url: `${foreign.replace("www", "docs")}/second` })).toContain("“/second”");
  await agent.finish();
  await page.press("Control+,");
  await page.click({ text: "Permissions & sandbox" });
  await expect.poll(() => app.driver.viewBounds(app.window)).toEqual([]);
  await page.see({ text: "shop.localhost." });
  await app.screenshots("browser-permissions");
  await page.click({ label: "Remove shop.localhost. from project" });
  await page.see({ text: "None yet." });
});

test("no address takes the agent anywhere or shows whose user name could read as a site", async () => {
  const app = await openApp();
  const { local, port } = await serveSite({
    "/": (response) =>
      response.setHeader("Content-Type", "text/html").end(`<a href="http://example.com@localhost:${port}/">Docs</a>`),
  });
  const agent = await playAgent(app, {}, "default");
  // In this address example.com is merely the user name; the host is what follows the @, here
  // localhost.
  expect(await agent.call("browser_open", { url: `http://example.com@localhost:${port}` })).toContain("is not opened");
  await agent.call("browser_open", { url: local });
  // With approvals out of the way, the refusal below must come from the rule about addresses
  // itself.
  await app.request("session.setApprovalMode", { sessionId: agent.sessionId, mode: "yolo" });
  expect(await agent.call("browser_click", { ref: (await agent.refs())("Docs") })).toContain(
    "/, an address with a user name or a password, and stayed here.",
  );

  await agent.finish(); // The user may go there.
  await (await app.driver.view(app.window)).click({ text: "Docs" });
  // The address is shown without the user name and looks the same as before, so canGoBack is the
  // proof that the user's click did go somewhere.
  await expect.poll(agent.tabs).toMatchObject([{ url: `${local}/`, canGoBack: true }]);
});

test("the pane is worked by keyboard, gives way to dialogs, and follows the panel into its own window", async () => {
  const app = await openApp();
  const { page, driver, window } = app;
  const { local, port } = await serveSite({
    "/": `<title>Home</title><script>document.cookie = "seen=1"</script><a href="/next">Next</a> <a href="/new" target="_blank">New</a>`,
  });
  const web = await freePort();
  const servers = [
    { name: "web", command: viteOn(web), port: web },
    { name: "mail", command: "echo port 1025 is taken; exit 1", port: 4 },
    { name: "api", command: "sleep 600", port: 4 },
    { name: "docs", command: "npm run docs", port: 4000 },
  ];
  const { sessionId } = await showProjectSession(app, {
    ...launchFile(...servers),
    "index.html": "<title>Served</title>",
  });
  await page.press("Control+Shift+B");
  await expect.poll(() => focused(app)).toBe("Address");
  // Announces the refusal that the next line provokes, so it has to come first.
  allowRefusal("browser.navigate", "not file:");
  await page.type("file:///etc/passwd\n");
  await page.see({ text: /Only http and https pages open in the browser, not file:/ });
  await page.press("Control+Shift+B", "Control+Shift+B");
  await expect.poll(() => focused(app)).toBe("Address");
  await page.type("LOCALHOST:");
  // As when another window takes the focus and gives it back.
  for (const type of ["focusout", "focusin"])
    await page.evaluate(`void document.activeElement.dispatchEvent(new FocusEvent("${type}", { bubbles: true }))`);
  // The first half of the address must have survived the loss of focus, or the port alone would be
  // entered. The capitals in the host make no difference.
  await page.type(`${port}\n`);
  await page.see(panelTab("Home"));
  await page.press("Control+K");
  await page.see("dialog");
  // The site is a view of its own above the window's page and would cover the dialog, so it is
  // taken away while the dialog is open.
  await expect.poll(() => driver.viewBounds(window)).toEqual([]);
  await page.press("Escape");
  await driver.view(window);
  await page.press("Tab", "Enter");
  await page.see(panelTab("/next"));
  await page.click({ label: "Back", within: ".panel" });
  await page.see(panelTab("Home"));
  await page.see('.panel [aria-label="Back"]:disabled');
  await page.click({ label: "Open in your system browser" });
  await expect.poll(() => driver.openedAddresses()).toEqual([`${local}/`]);
  // The error lies over the site.
  await page.click({ text: "Dismiss" });
  await page.gone(".frame-notice");

  await (await driver.view(window)).click({ text: "New" });
  await page.see(panelTab("/new"));

  await page.click({ label: "Browser", selector: "button" });
  await page.see(inPanel(/^1 site with cookies · /));
  // “docs” is left alone. Of the three that are started, one serves, one exits at once and one
  // keeps running without a page.
  for (const name of ["web", "mail", "api"]) await page.click({ label: `Start ${name}` });
  await page.see({ label: "Open web" });
  await page.see(inPanel("exited with code 1 · port 1025 is taken"));
  await app.screenshots("browser-start");
  await page.click(inPanel("Clear…"));
  // The focus starts on “Cancel”, so a stray Enter deletes nothing; Tab moves on to the button
  // that clears.
  await expect.poll(() => focused(app)).toBe("Cancel");
  await app.screenshots("browser-clear");
  await page.press("Tab", "Enter");
  await page.see(inPanel(/^0 sites with cookies · /));
  await page.click({ label: "Open web" });
  await page.see(panelTab("Served"));

  const own = await popOut(app);
  const shown = () => app.shell.windows().map((one) => driver.viewBounds(one).length);
  // The view has moved, not been copied: the main window has none left and the new one has one.
  await expect.poll(shown).toEqual([0, 1]);
  await own.click({ label: `Close localhost:${web}` });
  await expect.poll(async () => (await app.session(sessionId)).browser.tabs).toHaveLength(2);
});

test("a page shows in the window in which the user is, of two on one session", async () => {
  const app = await openApp();
  const { sessionId } = await showProjectSession(app);
  const { local } = await serveSite({ "/": "<title>Home</title>" });
  await app.request("window.new", {});
  await (await secondWindow(app)).click(row("Refunds"));
  const shown = () => app.shell.windows().map((window) => app.driver.viewBounds(window).length);
  // Going through the windows twice makes the page also return to a window that it had left
  // before.
  for (const window of [...app.shell.windows(), ...app.shell.windows()]) {
    window.focus();
    const { tabId } = await app.request("browser.newTab", { sessionId });
    await app.request("browser.navigate", { sessionId, tabId, address: local });
    // Expects 1 for the focused window and 0 for the other, so [1, 0] and [0, 1] in turn.
    await expect.poll(shown).toEqual(app.shell.windows().map((one) => Number(one === window)));
  }
  // The last round left the page in this second window. When it closes, the page must turn up in
  // the remaining one.
  app.shell.windows()[1]?.close();
  await expect.poll(shown).toEqual([1]);
});
