import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { existsSync, readFileSync } from "node:fs";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { buffer } from "node:stream/consumers";
import { updateJsonFileSync } from "@tolvan-ai/base";
import { recordCrash } from "@tolvan-ai/cli";
import { expect, onTestFinished, test, vi } from "vitest";
import { IDLE, say, startSession } from "../src/testing/composer";
import { pressButton, tabTo } from "../src/testing/keyboard";
import { allowRefusal, openApp } from "../src/testing/open-app";
import { storedJson } from "../src/testing/providers";
import { showSettings } from "../src/testing/settings";

const REPORT = "Report a problem";
const SECRET = "MARKED-SECRET";

test("a saved report holds none of the user's secrets, and clears only the crashes that it carried", async () => {
  const address = `http://me:${SECRET}@127.0.0.1:1/?token=${SECRET}`;
  const headers = { "X-Pass": SECRET };
  const mcpServers = { web: { url: address, headers }, local: { command: "false", env: { PASS: SECRET } } };
  const app = await openApp({
    settings: {
      httpProxy: `me:${SECRET}@proxy.invalid:3128`,
      trackingId: SECRET,
      shellCommandPrefix: `export NPM_TOKEN=${SECRET}`,
      hooks: { PreCompact: [{ hooks: [{ type: "http", url: address, headers }] }] },
    },
    files: { ".tolvan/agent/mcp.json": JSON.stringify({ mcpServers }) },
    environment: { TOLVAN_PASS: SECRET },
  });
  const { page, agentDir, server } = app;
  updateJsonFileSync(join(agentDir, "models.json"), (file) => {
    Object.assign(Object(file["providers"]).scripted, { headers });
  });
  await startSession(app);
  server.reply({ error: { status: 401, message: `The key ${server.apiKey} is wrong` } });
  await say(app, `Again, with ${server.apiKey}`);
  await page.see({ text: /is wrong/ });
  await page.see(IDLE);
  recordCrash(new Error(`No answer from ${address} to ${SECRET}`));

  await showSettings(app, REPORT);
  await page.see({ text: /^Tolvan crashed on/ });
  await page.see({ text: "No report server is set up." });
  await page.see({ label: "Save as zip", selector: ":disabled" });
  await page.type("It broke.");
  await tabTo(page, "Include a summary written by Scripted One");
  await page.press("ArrowUp");
  await page.see({ label: "Upload report…", selector: ":disabled" });

  const zip = join(app.home, "report.zip");
  vi.spyOn(app.shell.dialogs, "saveFile")
    .mockResolvedValueOnce("/dev/full")
    .mockImplementationOnce(async () => {
      recordCrash(new Error("Since then"));
      return zip;
    });
  allowRefusal("report.save", "/dev/full");
  await pressButton(page, "Save as zip");
  await page.see({ text: /^report.save failed: .*\/dev\/full/ });
  expect(storedJson(agentDir, "crashes.json")).toHaveLength(1);
  await pressButton(page, "Save as zip");
  await page.see({ text: `Saved to ${zip}` });
  await page.gone({ text: /report.save failed/ });

  const unzip = (flag: string, ...names: string[]) => String(execFileSync("unzip", [flag, zip, ...names]));
  expect(unzip("-t")).toContain("No errors");
  expect(unzip("-Z1")).toBe("report.json\ndiagnostics.json\nsession.jsonl\n");
  for (const secret of [SECRET, server.apiKey]) expect(unzip("-p")).not.toContain(secret);
  expect(JSON.parse(unzip("-p", "report.json"))).toMatchObject({
    hint: "It broke.",
    environment: { tolvanEnvironmentVariables: expect.arrayContaining(["TOLVAN_PASS"]) },
    session: { included: true },
    provider: { id: "scripted", headerNames: ["X-Pass"] },
    settings: { global: { httpProxy: "proxy.invalid:3128" } },
  });
  expect(JSON.parse(unzip("-p", "diagnostics.json"))).toMatchObject({
    assistantMessageCount: 2,
    assistant: [{ stopReason: "error" }],
    crashes: [{ message: expect.stringContaining("No answer from http://127.0.0.1:1/") }],
  });
  expect(unzip("-p", "session.jsonl")).toContain("At your service.");
  expect(storedJson(agentDir, "crashes.json")).toMatchObject([{ message: "Since then" }]);

  const [session] = (await app.request("report.info", {})).sessions;
  const { file } = await app.request("session.details", { sessionId: session?.id ?? "" });
  const marks = readFileSync(file ?? "", "utf8").match(/^.*tolvan\.bug-report.*$/gm);
  expect(marks?.map((line) => JSON.parse(line).data)).toMatchObject([{ delivery: "zip", path: zip }]);
});

/** A gateway that gives the scripted answers in turn, and keeps what it was sent. */
async function startGateway(...answers: ((response: ServerResponse) => void)[]) {
  const uploads: { authorization: string | undefined; form: FormData }[] = [];
  const server = createServer((request, response) => {
    if (request.url !== "/v1/bug-reports") return void response.writeHead(404).end();
    const { authorization, "content-type": type = "" } = request.headers;
    void buffer(request).then(async (body) => {
      uploads.push({ authorization, form: await new Response(body, { headers: { "content-type": type } }).formData() });
      answers.shift()?.(response);
    });
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => void server.close().closeAllConnections());
  return { host: `127.0.0.1:${(server.address() as AddressInfo).port}`, uploads };
}

test("a report is sent only after it was shown, and stays there while the gateway fails", async () => {
  const failures: [(response: ServerResponse) => void, string][] = [
    [(response) => response.writeHead(500).end("<html>"), "Internal Server Error"],
    [(response) => response.writeHead(413).end('{"description":"Too large."}'), "Too large"],
    [(response) => response.end("<html>"), "the server's answer names no report"],
    [(response) => response.writeHead(502).write("without end ".repeat(10_000)), "Bad Gateway"],
    [(response) => response.destroy(), "other side closed"],
    // To another host than the one that the user agreed to.
    [
      (response) => response.writeHead(307, { location: "http://localhost:1/v1/bug-reports" }).end(),
      "unexpected redirect",
    ],
  ];
  const gateway = await startGateway(...failures.map(([answer]) => answer), (response) =>
    response.end('{"bug_report":{"id":"r-7"}}'),
  );
  const app = await openApp({ environment: { TOLVAN_KORRIN_GATEWAY: `http://${gateway.host}/models` } });
  const { page } = app;
  updateJsonFileSync(join(app.agentDir, "auth.json"), (file) => {
    file["korrin"] = { type: "oauth", access: "pass-7", refresh: "again", expires: Number.MAX_SAFE_INTEGER };
  });
  await app.request("models.refresh", { sessionId: null });
  await startSession(app);
  recordCrash(new Error("Out of ink"));
  await showSettings(app, REPORT);

  app.server.reply("The user said hello, and the agent answered.");
  await pressButton(page, "Write the summary");
  await pressButton(page, "Edit");
  await page.press("Tab", "CmdOrCtrl+End");
  await page.type(" Twice.");
  await pressButton(page, "Done");
  await app.screenshots("report");
  await pressButton(page, "Upload report…");
  await page.see({ text: `This is everything the report sends to ${gateway.host}`, selector: ":focus" });
  const shown = await page.evaluate<string[]>("[...document.querySelectorAll('pre')].map((one) => one.textContent)");
  expect(shown.at(-1)).toBe("The user said hello, and the agent answered. Twice.\n");
  expect(gateway.uploads).toEqual([]);

  allowRefusal("report.send", "Upload failed");
  for (const [, cause] of failures) {
    await pressButton(page, "Send report");
    await expect
      .poll(() => page.texts("[role=alert]"))
      .toEqual([expect.stringContaining(`Upload failed: ${cause}. Save the`)]);
  }
  await app.screenshots("report-review");
  expect(existsSync(join(app.agentDir, "crashes.json"))).toBe(true);
  await pressButton(page, "Send report");
  await page.see({ text: /Uploaded. Report ID r-7/ });
  expect(existsSync(join(app.agentDir, "crashes.json"))).toBe(false);

  const { authorization, form = new FormData() } = gateway.uploads.at(-1) ?? {};
  expect(authorization).toBe("Bearer pass-7");
  expect([...form.keys()]).toEqual(["report.json", "diagnostics.json", "summary.md"]);
  expect(await Promise.all([...form.values()].map((file) => new Response(file).text()))).toEqual(shown);
  await expect(app.request("report.send", { reportId: "earlier" })).rejects.toThrow("no longer kept");
});
