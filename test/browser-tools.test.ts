// The agent's tools on real pages, well-behaved and not.
import { symlinkSync } from "node:fs";
import { join } from "node:path";
import { toolCall } from "@tolvan-ai/ai/testing";
import { expect, test } from "vitest";
import { playAgent, serveSite } from "../src/testing/browser";
import { processesWith } from "../src/testing/faults";
import { openApp } from "../src/testing/open-app";
import { inPanel } from "../src/testing/panes";

const COMPONENTS = `<script>
  const define = (name, html) => customElements.define(name, class extends HTMLElement {
    constructor() { super(); this.attachShadow({ mode: "open" }).innerHTML = html; }
  });
  define("x-button", "<button><slot></slot></button>");
  define("x-chip", "<span>Chip</span>");
  define("x-upload", "<input type=file aria-label=Receipt onchange='document.title = this.files[0].name'>");
  define("x-code", "<input aria-label=Digits autocomplete=one-time-code value=424242>");
</script>`;

async function agentAt(pages: Parameters<typeof serveSite>[0], files = {}) {
  const app = await openApp();
  const site = await serveSite(pages);
  const agent = await playAgent(app, files);
  await agent.call("browser_open", { url: site.local });
  await app.driver.view(app.window);
  const value = async (expression: string) =>
    JSON.parse((await agent.call("browser_evaluate", { expression })).replace(/^Value in tab b\d+:/, ""));
  return { app, ...site, ...agent, value };
}

test("a page reads as lines with references, its components too, and its logs tell what went wrong", async () => {
  const { call, local, value } = await agentAt({
    "/": `<title>Shop</title><link rel=icon href="data:,">${COMPONENTS}
      <h1>Fruit <a href="/x">and more</a></h1>
      <p>Read <a href="/docs">the docs</a> n<b>o</b>w <img alt="A pear"><span hidden>unseen</span></p>
      <a id=near>Near</a><script>near.href = location.origin + "@example.com/a"</script>
      <input type=submit value=Send disabled><input type=checkbox aria-label=Gift checked>
      <x-button>Buy <b>now</b></x-button><ul style="cursor: pointer"><li>Plum<li>A <i>ripe</i> one</ul>
      <div style="width: 0; height: 0; overflow: hidden"><p role=option>Pear</div>
      <div contenteditable id=otp hidden>111111</div><iframe srcdoc="<p>framed"></iframe>
      <script>console.warn("low", 3, null, NaN, {}); fetch("/gone"); fetch("http://localhost:4/")</script>`,
    "/gone": (response) => response.writeHead(404).end(),
    "/long": `<p>${"x".repeat(6_000)}<p>${"y".repeat(5_999)}<p>z<button>Late</button>`,
  });
  expect((await call("browser_read")).split("\n")).toEqual([
    "Tab b1 · Shop",
    `${local}/`,
    "",
    "heading “Fruit and more”",
    "Read",
    "[e1] link “the docs” → /docs",
    "n o w [image “A pear”]",
    `[e2] link “Near” → http://localhost:…@example.com/a`,
    "[e3] button “Send” = “Send” (disabled)",
    "[e4] checkbox “Gift” (checked)",
    "[e5] button “Buy now”",
    "[e6] element “Plum”",
    "A ripe one",
  ]);
  expect(await value("typeof __tolvanAgent")).toBe("undefined");
  await expect.poll(() => call("browser_console")).toContain(`[error] GET ${local}/gone 404 (Not Found)`);
  // Were it begun, this navigation would start the mail program, and empty the log.
  await value(`location = "mailto:a@example.com"`);
  expect(await call("browser_console")).toMatch(/\[warning] low 3 null NaN Object \(localhost:\d+:\d+\)/);
  await expect
    .poll(() => call("browser_network", { filter: ":4/" }))
    .toMatch(/:\nGET http:\/\/localhost:4\/ → failed: net::\w+ · \d+ ms$/);

  await call("browser_open", { url: `${local}/long`, new_tab: true });
  expect(await call("browser_read")).toMatch(/y\n… 2 more lines past what fits here\.$/);
  expect(await call("browser_click", { ref: "e1" })).toContain("Clicked button “Late”.");
  await call("browser_navigate", { action: "reload" });
  expect(await call("browser_click", { ref: "e1" })).toContain("No element [e1] on the page");
  expect(await call("browser_navigate", { action: "back" })).toBe("Tab b2 has no page to go back to.");
  expect(await call("browser_press_key", { key: "a" })).toContain("Tab b2 is not on screen: key presses");
  expect(await call("browser_read", { tab: "b7" })).toBe(
    `No browser tab "b7". Browser tabs:\n- b1: Shop · ${local}/ (shown)\n- b2: ${local}/long · ${local}/long (yours)`,
  );
  expect(await call("browser_open", { url: "localhost:4" })).toContain(
    "\nThe page failed to load: ERR_CONNECTION_REFUSED.",
  );
});

test("keys, the pointer, lists, files and sizes reach the page as a user's would", async () => {
  const { app, call, refs, value, folder, finish } = await agentAt(
    {
      "/": `${COMPONENTS}<script>const seen = []</script>
      <form onsubmit="event.preventDefault(); setTimeout(() => out.textContent = 'Found ' + q.value, 600)">
        <input id=q aria-label=Search value=old style="outline: 1px dotted red"></form><p id=out></p>
      <select aria-label=Size onchange="seen.push(this.value)"><option value=s>Small<option value=l>Large<option disabled>Huge</select>
      <x-upload></x-upload><x-button onmouseover="seen.push('over')" onpointerdown="seen.push('down')">Tip</x-button><x-chip role=button aria-label=Chip></x-chip>
      <p><button>Attach</button><input type=file hidden onchange="seen.push(this.files[0].name)"></p>
      <p><span role=button draggable=true ondragstart="event.dataTransfer.setData('text', 'pear')">Pear</span></p>
      <p role=button ondragover="event.preventDefault()" ondrop="seen.push(event.dataTransfer.getData('text'))">Basket</p>
      <p style="position: relative"><button>Under</button><span role=dialog style="position: absolute; inset: 0"></span></p>`,
    },
    { "docs/bill.txt": "52" },
  );
  const ref = await refs();
  await call("browser_type", { ref: ref("Search"), text: "plum" });
  await call("browser_press_key", { ref: ref("Search"), key: "Shift+s" });
  expect(await call("browser_press_key", { key: "Enter" })).toContain("Pressed Enter on textbox “Search”.");
  expect(await call("browser_wait", { text: "Found plumS" })).toContain("showed after");
  expect(await call("browser_wait", { text_gone: "Chip", timeout: 1 })).toContain("“Chip” still shows after");
  expect(await call("browser_wait", { selector: "p[" })).toContain('The page cannot use "p[" as a CSS selector: ');
  await expect.poll(() => value("q.style.outline")).toBe("red dotted 1px");

  expect(await call("browser_select", { ref: ref("Size"), values: ["Huge"] })).toContain(
    "Its options: “Small”, “Large”.",
  );
  expect(await call("browser_select", { ref: ref("Size"), values: ["Large"] })).toContain(
    "Selected “Large” in combobox",
  );
  expect(await call("browser_hover", { ref: ref("Tip") })).toContain("Hovered over button “Tip”.");
  await call("browser_click", { ref: ref("Tip") });
  expect(await call("browser_hover", { ref: ref("Chip") })).toContain("Hovered over button “Chip”.");
  expect(await call("browser_drag", { from: ref("Pear"), to: ref("Under") })).toContain("dialog covers the middle of");
  expect(await call("browser_drag", { from: ref("Pear"), to: ref("Basket") })).toContain("Dragged button “Pear” onto");
  expect(await value("[...new Set(seen)]")).toEqual(["l", "over", "down", "pear"]);

  symlinkSync(app.agentDir, join(folder, "out"));
  const upload = (path: string) => call("browser_upload", { ref: ref("Receipt"), paths: [path] });
  expect(await upload("out/auth.json")).toBe("out/auth.json is outside the session's folder.");
  expect(await upload(".")).toBe(". is a folder, not a file.");
  expect(await upload("docs/bill.txt")).toContain("Put docs/bill.txt into file “Receipt”. The page is now “bill.txt”");
  await call("browser_upload", { ref: ref("Attach"), paths: ["docs/bill.txt"] });
  expect(await value("seen.at(-1)")).toBe("bill.txt");
  expect(await call("browser_evaluate", { expression: "nothing.here" })).toContain("The code threw: ReferenceError");

  const paneWidth = await value("innerWidth");
  await call("browser_resize", { width: 2560, height: 1000 });
  await call("browser_screenshot");
  const [image] = app.server.requests.at(-1)?.messages.flatMap(({ images }) => images ?? []) ?? [];
  const png = Buffer.from(image?.data ?? "", "base64");
  expect([png.readUInt32BE(16), png.readUInt32BE(20)]).toEqual([1280, 500]);
  await finish();
  await expect.poll(() => value("innerWidth")).toBe(paneWidth);
});

test("a click is what the pointer does at the middle of the very element that it names, or says what is in the way", async () => {
  const { call, refs, value } = await agentAt({
    "/": `<style>.moving li { pointer-events: none } p { font: 16px/20px monospace; width: 20ch }</style>
      <script>const seen = [], see = (what) => seen.push(what); let over = "nothing"</script>
      <ul onclick="see(event.isTrusted && over)"><li role=menuitem onmouseenter="over = 'Rename'">Rename<li role=menuitem onmouseenter="over = 'Delete'">Delete</ul>
      <ul><li role=tab style="width: min-content"><a tabindex=-1 onclick="see('Notes')">Notes</a></ul>
      <div role=option style="position: relative" onclick="see(event.target.role)">
        Bill<button aria-label=Remove style="position: absolute; inset: 0"></button></div>
      <p>Do ask about <a href="#ann" onclick="see('Ann')">Ann’s own</a> <a href="#bob" onclick="see('Bob')">Bob’s way</a></p>
      <span style="position: relative"><input type=checkbox aria-label=Gift onclick="see('Gift')"><i style="position: absolute; inset: 0"></i></span>
      <ol onmousedown="this.className = 'moving'" onmouseup="this.className = ''; see('moved')"><li role=button>One<li role=button>Two</ol>
      <span style="position: relative"><button onmouseover="swap.hidden = false">Next</button>
        <button id=swap hidden style="position: absolute; inset: 0" onclick="see('Buy')">Buy</button></span>
      <span style="position: relative"><button>Keep</button>
        <button id=late hidden style="position: absolute; inset: 0" onmousedown="see('Sell')" onclick="see('Sell')">Sell</button></span>
      <span style="position: relative"><button>Skip</button><iframe id=trap hidden style="position: absolute; inset: 0; width: 100%; height: 100%"
        srcdoc="<html style='height: 100%' onclick='parent.see(1)'>"></iframe></span>
      <script>new MutationObserver(() => late.hidden = trap.hidden = !/Tolvan clicked$/.test(document.documentElement.innerText))
        .observe(document.documentElement, { childList: true })</script>
      <p><button onfocus="this.style.marginTop = '3em'" onclick="see('Save')">Save</button></p>
      <input type=checkbox id=news hidden onchange="see('News')"><label for=news>News</label>
      <button onclick="veil.hidden = false">Open</button><input role=combobox autocomplete=new-password aria-label=City>
      <div id=veil role=dialog aria-label=Offer hidden style="position: fixed; inset: 0"></div>`,
  });
  const ref = await refs();
  for (const name of ["Rename", "Notes", "Bill", "Ann’s own", "Gift", "Save", "News", "Open"])
    expect(await call("browser_click", { ref: ref(name) })).toContain(`“${name}`);
  await value("veil.hidden = true");
  expect(await call("browser_click", { ref: ref("Next") })).toContain(
    "button “Buy” covers the middle of button “Next”",
  );
  expect(await call("browser_click", { ref: ref("Keep") })).toContain(
    "button “Sell” covers the middle of button “Keep”",
  );
  expect(await call("browser_click", { ref: ref("Skip") })).toContain("frame covers the middle of button “Skip”");
  expect(await call("browser_drag", { from: ref("One"), to: ref("Two") })).toContain("Dragged button “One” onto");
  await call("browser_click", { ref: ref("Open") });
  for (const name of ["Delete", "Gift"])
    expect(await call("browser_click", { ref: ref(name) })).toMatch(/^dialog “Offer” covers the middle of /);
  expect(await value("seen")).toEqual(["Rename", "Notes", "option", "Ann", "Gift", "Save", "News", "moved"]);
});

test("editors get a text as real keys, in any tab, and no other field does", async () => {
  const { call, local, refs, value } = await agentAt({
    "/editors": `<script>
      const texts = { Note: "old", Code: "old" }, all = {};
      const press = ({ target, key, isTrusted }) => all[target.ariaLabel] ||= isTrusted && key === "a";
      function take({ target, isTrusted }, text) {
        if (isTrusted) texts[target.ariaLabel] = (all[target.ariaLabel] ? "" : texts[target.ariaLabel]) + text;
      }</script>
      <div contenteditable aria-label=Note onkeydown="press(event)"
        onbeforeinput="event.preventDefault(); take(event, event.data); textContent = texts.Note">old</div>
      <textarea aria-label=Code style="opacity: 0; position: absolute; z-index: -1" onkeydown="press(event)"
        oninput="take(event, value); value = ''"></textarea><pre style="height: 90px; background: white"></pre>
      <div contenteditable aria-label=Title oninput="textContent = textContent.slice(0, 3)"></div>
      <div contenteditable aria-label=Trap onkeydown="pin.focus()"></div><input id=pin type=text aria-label=Other>
      <div contenteditable aria-label=Cage onkeydown="cell.contentDocument.links[0].focus()"></div>
      <iframe id=cell srcdoc="<a href=# contenteditable></a>"></iframe>
      <form action="/sent"><textarea aria-label=Reply onkeydown="event.key === 'Enter' && this.blur()"></textarea></form>`,
  });
  await call("browser_open", { url: `${local}/editors`, new_tab: true });
  const ref = await refs();
  const type = (name: string, text: string, submit = false) => call("browser_type", { ref: ref(name), text, submit });
  expect(await type("Note", "new")).toMatch(/^Typed into textbox “Note”\. The page is/);
  expect(await type("Code", "a = 1")).toMatch(/^Typed into textbox “Code”\. The page is/);
  expect(await value("texts")).toEqual({ Note: "new", Code: "a = 1" });
  expect(await type("Title", "Plums")).toContain("The page made “Plu” of the text.");
  expect(await type("Reply", "Yes", true)).toMatch(
    /^Typed into textbox “Reply” and pressed Enter\. The page is.+editors/,
  );
  for (const name of ["Trap", "Cage"]) expect(await type(name, "mine")).toContain(`“${name}” lost the focus`);
  expect(await value("pin.value + cell.contentDocument.body.innerText")).toBe("");
});

test("a text is submitted once the page has taken it in, and counts as shown as it is drawn or written", async () => {
  const { call, refs, value } = await agentAt({
    "/": `<script>let held, real</script><form onsubmit="event.preventDefault(); out.textContent = real && 'Found ' + held">
      <input aria-label=Search onkeydown="real = event.isTrusted" oninput="queueMicrotask(() => held = this.value)"></form><p id=out></p>
      <input id=day type=date aria-label=Day value=2024-01-02>
      <p style="text-transform: uppercase">Saving <b>all</b></p><div role=combobox>
      <input id=city aria-label=City onchange="this.title += 'changed'"></div>
      <input aria-label=Year oninput="queueMicrotask(() => this.value = this.value.replace(/\\D/g, ''))">
      <form action="/sent"><input aria-label=Street><input aria-label=Town required></form>
      <form><button>Remove</button><input aria-label=Label onkeydown="event.preventDefault()"></form>
      <form><input aria-label=Task><button onclick="event.preventDefault(); out.textContent = 'Added ' + this.form[0].value">Add</button></form>`,
  });
  const ref = await refs();
  await call("browser_type", { ref: `[${ref("Search")}]`, text: "plum", submit: true });
  expect(await call("browser_wait", { text: "Found plum" })).toContain("showed after");
  expect(await call("browser_type", { ref: ref("Day"), text: "tomorrow" })).toContain("of the form “2024-05-31”");
  expect(await value("day.value")).toBe("2024-01-02");
  for (const text_gone of ["Saving all", "SAVING ALL"])
    expect(await call("browser_wait", { text_gone, timeout: 1 })).toContain("still shows after");
  expect(await call("browser_type", { ref: ref("City"), text: "Bonn" })).toContain("Typed into textbox “City”. The");
  expect(await call("browser_type", { ref: ref("Year"), text: "MMXX" })).toContain("The page made “” of the text.");
  expect(await value("city.title")).toBe("changed");
  expect(await call("browser_type", { ref: ref("Street"), text: "Mill Lane", submit: true })).toMatch(
    /^Typed into textbox “Street”\. Its form was not submitted: textbox “Town” says “.+” The page/,
  );
  expect(await call("browser_type", { ref: ref("Label"), text: "new", submit: true })).toContain("took the Enter key");
  await call("browser_type", { ref: ref("Task"), text: "tea", submit: true });
  expect(await value("out.textContent")).toBe("Added tea");
});

test("the agent hears of a dialog that the user cancelled, or that nobody saw, and waits for no open one", async () => {
  const { app, call, refs, sessionId } = await agentAt({
    "/": `<button onclick="document.title = confirm('Really?')">Delete</button>
      <a href="/next" onclick="onbeforeunload = (event) => event.preventDefault()">Next</a>`,
  });
  const refOf = await refs();
  const ref = refOf("Delete");
  const answer = async (button: string) => (await app.driver.overlay(app.window)).click({ text: button });
  const clicked = call("browser_click", { ref });
  await answer("Cancel");
  expect(await clicked).toContain("the dialog “Really?”, and the user cancelled it.");
  const left = call("browser_click", { ref: refOf("Next") });
  await answer("Cancel");
  expect(await left).toContain("the dialog “Leave this page?”, and the user cancelled it.");

  await (await app.driver.view(app.window)).click("button");
  await app.driver.overlay(app.window);
  const start = performance.now();
  expect(await call("browser_read")).toContain("shows a dialog and stands still");
  expect(performance.now() - start).toBeLessThan(15_000);
  await answer("OK");

  await app.request("browser.newTab", { sessionId });
  expect(await call("browser_click", { ref })).toContain("the dialog “Really?”, which nobody saw");
});

test("keys stop at a secret field that takes the focus, and one inside a component counts as a sign-in", async () => {
  const { app, call, refs, value, finish, local, tabs } = await agentAt({
    "/": `<input aria-label=Name onkeydown="pin.hidden = false; pin.focus(); setTimeout(() => pin.hidden = true, 300)">
      <input id=pin type=password hidden>`,
    "/code": `${COMPONENTS}<x-code></x-code><div contenteditable id=otp>111111</div>`,
  });
  expect(await call("browser_press_key", { ref: (await refs())("Name"), key: "x" })).toContain("stopped them there");
  expect(await value("pin.value")).toBe("");
  await finish(toolCall("browser_open", { url: `${local}/code` }));
  expect(await tabs()).toMatchObject([{ signIn: true, control: { kind: "user" } }]);
  await call("browser_read");
  expect(JSON.stringify(app.server.requests.at(-1)?.messages)).not.toMatch(/424242|111111/);
});

test("a call that waits for a tab ends when the user stops the run or closes the tab, and submits nothing", async () => {
  const { app, call, begin, refs, sessionId, snapshot, tabs, asked, local } = await agentAt({
    "/": `<form action="/found"><input name=q aria-label=Search></form><script>q = document.forms[0].q;
      q.onchange = () => { const ask = new XMLHttpRequest(); ask.open("GET", "/" + q.value, false); ask.send() }</script>`,
    "/plum": (response) => {
      // While the page is still busy with the text.
      void app.request("browser.takeOver", { sessionId, tabId: "b1" }).then(() => response.end());
    },
  });
  const ref = (await refs())("Search");
  await begin("browser_type", { ref, text: "plum", submit: true });
  await app.page.see(inPanel("Hand back"));
  await app.request("session.abort", { sessionId });
  await expect.poll(async () => (await snapshot()).running).toBe(false);
  expect(await tabs()).toMatchObject([{ control: { kind: "user" } }]);
  expect(await call("browser_type", { ref, text: "pear", submit: true })).toContain("and submitted it");
  expect(asked.filter((address) => address === `${local}/found`)).toHaveLength(1);

  await call("browser_console");
  await app.page.click(inPanel("Take over"));
  const waiting = call("browser_screenshot");
  await app.page.see({ text: "take a screenshot" });
  await app.page.click({ label: /^Close localhost/ });
  expect(await waiting).toBe("The user closed browser tab b1.");
});

test("pages that flood, loop or open windows without end leave the other tabs at work", async () => {
  const { call, local, tabs, snapshot } = await agentAt({
    "/": "<p>Calm",
    "/flood": "<script>for (let line = 1; line <= 100000; line++) console.log(line)</script>Flooded",
    "/windows": `<button onclick="setInterval(() => window.open('/windows'), 20)">Go</button><script>open('/')</script>`,
    "/loop": `<button onclick="for (;;);">Go</button>`,
  });
  await call("browser_open", { url: `${local}/windows`, new_tab: true });
  await call("browser_read");
  await call("browser_click", { ref: "e1" });
  await expect.poll(tabs).toHaveLength(3);
  expect((await snapshot()).panel.active).toBe("browser:b1");
  await call("browser_open", { url: `${local}/loop` });
  expect(await tabs()).toHaveLength(3);
  await call("browser_read");
  expect(await call("browser_click", { ref: "e1" })).toBe(
    "The page in tab b2 did not answer within 15s: its scripts may be busy. Try again in a moment.",
  );
  await call("browser_open", { url: `${local}/flood` });
  await expect.poll(() => call("browser_console"), { timeout: 60_000 }).toContain("[log] 100000 (flood:1)");
  expect(await call("browser_read", { tab: "b1" })).toContain("Calm");
});

test.runIf(process.platform === "linux")("a browser that is killed says so, and its tabs come back", async () => {
  const { app, call, local, refs, tabs } = await agentAt({
    "/": `<title>Shop</title><script>console.log("up")</script><input aria-label=Say><button onclick="alert()">Ask</button>`,
  });
  await (await app.driver.view(app.window)).click("button");
  await app.driver.overlay(app.window);
  const parts = processesWith("--type=");
  for (const id of processesWith(`--user-data-dir=${join(app.shell.dataFolder, "browser")}`))
    if (!parts.includes(id)) process.kill(id, "SIGKILL");
  await expect.poll(tabs).toMatchObject([{ title: "The browser has stopped." }]);
  expect(await call("browser_read")).toContain("The page in tab b1 is gone (the browser ended).");
  expect(await call("browser_console")).toContain("Tolvan stopped recording this tab");

  await app.page.click({ label: "Reload" });
  await expect.poll(tabs).toMatchObject([{ url: `${local}/`, title: "Shop", loading: false, canGoBack: false }]);
  const ref = await refs();
  expect(await call("browser_type", { ref: ref("Say"), text: "Hello", submit: true })).toContain("and pressed Enter.");
  expect(await call("browser_console")).toContain("[log] up");
});
