import { appendFileSync, mkdirSync, writeFileSync, rmSync, readdirSync, readFileSync } from "node:fs";
import { join, dirname } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { test } from "vitest";
import { openApp } from "../src/testing/open-app";
import { addSession, row } from "../src/testing/sidebar";
import { say } from "../src/testing/composer";
const log = (n: string, t: string) => appendFileSync("/tmp/faults/log", `\n## ${n}: ${t.replace(/\s+/g, " ").slice(0,1500)}\n`);
const A = ".tolvan/agent/", D = ".config/tolvan-desktop/", P = "project/.tolvan/";
const cases: Record<string, string[]> = {
 state: [D+"desktop-state.json"], pointer: [D+"location.json"], settings: [A+"settings.json"], models: [A+"models.json"], auth: [A+"auth.json"], trust: [A+"trust.json"],
 rest: [P+"settings.json", A+"mcp.json", P+"mcp.json", P+"launch.json", A+"skills/x/SKILL.md", A+"agents/x.md", A+"extensions/x.ts", A+"hooks.json", A+"prompts/x.md", A+"crashes.json", A+"models-store.json"], session: [], sessionhead: [], storage: [],
};
test.each(Object.keys(cases))("%s", async (name) => {
  const app = await openApp({ expectedErrors: /./ });
  const { workspaceId, folder } = await app.addProject();
  await app.request("trust.decide", {folder, choice: "trust"});
  await addSession(app, workspaceId, "Hello", "Two");
  if (name==="storage") await app.page.evaluate(`localStorage.setItem("a","b")`);
  await app.quit();
  for (const f of cases[name]!) { mkdirSync(dirname(join(app.home, f)), {recursive:true}); writeFileSync(join(app.home, f), f.endsWith(".md") ? "---\nname: [x\n---\n" : '{"a": \0'); }
  const all = (readdirSync(app.home, {recursive:true}) as string[]).map(f=>join(app.home,f));
  for (const f of all) {
    if (name.startsWith("session") && f.endsWith(".jsonl")) { const l = readFileSync(f,"utf8").split("\n"); l[name==="session"?l.length-4:0] = "{oops"; writeFileSync(f, l.join("\n")); }
    if (name==="storage" && /Local Storage\/leveldb\/.|Default\/Preferences$|Local State$/.test(f)) writeFileSync(f, "garbage");
  }
  try {
  await app.restart();
  await sleep(1200);
  log(name+" start", await app.page.text());
  await app.screenshot(name+"-start");
  if ((await app.page.texts(row("Hello"))).length) await app.page.click(row("Hello"));
  await sleep(1200);
  app.server.reply("Fine.");
  await say(app, "Go on");
  await sleep(1200);
  log(name+" sent", await app.page.text());
  await app.screenshot(name);
  } catch (e) { log(name+" FAIL", String(e)); }
});
