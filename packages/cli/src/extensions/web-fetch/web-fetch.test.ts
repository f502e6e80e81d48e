/*
 * Runs the fetch tool against pages served by the test itself, mostly through a local server set
 * as the session's proxy, so that no request leaves the machine. The tests cover what each kind of
 * content turns into, which addresses are refused before a connection, and how the prompt reaches
 * the fast model. The last two call `textOfDownload` directly, with pages built to exhaust time or
 * memory. Spies on the name service and the network interfaces are undone after their test, since
 * both modules are shared by the process.
 */
import dns from "node:dns";
import os from "node:os";
import { gzipSync } from "node:zlib";
import { toolCall } from "@tolvan-ai/ai/testing";
import { expect, onTestFinished, test, vi } from "vitest";
import { type Page, SITE, serve, serveWeb } from "../../../../../src/testing/web";
import { resultOf, testRig } from "../../testing/in-tests";
import { textOfDownload } from "./text";

/**
 * The heading is written as raw GBK bytes, one escape for each, so the page must be sent as
 * Latin-1 to keep them. Only its meta element names the encoding.
 */
const GUIDE = `<!doctype html><html><head><meta charset="gbk"><title>Guide</title><script>steal()</script></head><body>
<nav>Menu</nav><main><h2>\xd6\xd0\xce\xc4</h2><p>Set max_length; see <a href="../api">the API</a>.</p>
<pre><span>a &lt; b</span>\n  c</pre><table><tr><th>key</th><td>value</td></tr></table></main></body></html>`;
const PDF = `%PDF-1.1\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj\n2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 99]/Contents 4 0 R/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>>>endobj
4 0 obj<</Length 41>>stream\nBT /F 12 Tf 9 50 Td (Refund policy) Tj ET\nendstream endobj\ntrailer<</Root 1 0 R>>`;

const redirect = (location: string): Page => ({ status: 302, headers: { location } });
/**
 * What `serveWeb` returns is set as the proxy, so a request for any host ends at these pages.
 */
const webRig = async (pages: Record<string, Page>) => testRig({ settings: { httpProxy: await serveWeb(pages) } });

test("pages, texts and PDFs come as text, and what cannot be read as a sentence", async () => {
  const rig = await webRig({
    "/old": redirect("/docs/v2/guide"),
    "/docs/v2/guide": { body: Buffer.from(GUIDE, "latin1") },
    "/bare": { body: "<title>Bare</title><p>No body.</p>" },
    "/data": { headers: { "content-type": "application/json" }, body: '{"a":"<b>"}' },
    "/paper": { headers: { "content-type": "application/octet-stream" }, body: PDF },
    "/bomb": { headers: { "content-encoding": "gzip" }, body: gzipSync(Buffer.alloc(11 * 1024 ** 2, "a")) },
    "/image": { headers: { "content-type": "image/png" }, body: "\x89PNG\0" },
    "/round": redirect("/round"),
  });
  const fetched = (path: string) => resultOf(rig, "web_fetch", { url: `${SITE}${path}` });
  // The link shows which address counts as the base: `../api` seen from `/docs/v2/guide` is
  // `/docs/api`, while from `/old` it would be `/api`. The script and the menu must be gone.
  expect((await fetched("/old")).split("\n\n")).toEqual([
    `Redirected to ${SITE}/docs/v2/guide`,
    "Title: Guide",
    "## 中文",
    `Set max_length; see [the API](${SITE}/docs/api).`,
    "```\na < b\n  c\n```",
    "| key | value |",
  ]);
  // With neither an html nor a body element, the converter has to wrap the markup itself before it
  // parses it.
  expect(await fetched("/bare")).toBe("Title: Bare\n\nNo body.");
  // A declared type other than HTML keeps the text as it came, tags included.
  expect(await fetched("/data")).toBe('{"a":"<b>"}');
  // The type sent says nothing of a PDF, so its first bytes must give it away. This line needs
  // pdftotext on the machine.
  expect(await fetched("/paper")).toBe("Refund policy");
  // Eleven megabytes of one letter travel as a small gzip body, so the limit has to count the
  // unpacked bytes.
  expect(await fetched("/bomb")).toMatch(/^error: .* is larger than 10 MB/);
  expect(await fetched("/image")).toMatch(/^error: .* is neither a page/);
  expect(await fetched("/round")).toMatch(/^error: .* redirects more than 10 times/);
  expect(await fetched("/gone")).toMatch(/^error: .* status 404/);
});

test("no address, redirect or answer of the name service leads to this computer or its network", async () => {
  const reached = vi.fn();
  // A real server listens on this computer, so a request that slips through is counted in
  // `reached` and not just lost.
  const { port } = new URL(await serve((_request, response) => response.end(reached())));
  const hosts = ["127.0.0.1", "0x7f.1", "0.0.0.0", "localhost", "[::1]", "[::ffff:127.0.0.1]", "[64:ff9b::a00:1]"];
  const own = { eth0: [{ address: "93.184.216.7" }, { address: "2a02:8070:1:2::5" }] };
  const interfaces = vi.spyOn(os, "networkInterfaces").mockReturnValue(own as never);
  onTestFinished(() => interfaces.mockRestore());
  // The IPv4 address is the machine's own. The IPv6 one ends in `::1` where the interface has
  // `::5`, so sharing the first 64 bits must be enough for a refusal.
  hosts.push("93.184.216.7", "[2a02:8070:1:2::1]");
  // The name must stay last, because the check of the approvals takes it with `urls.at(-1)`.
  const urls = [...hosts, "169.254.169.254", "100.64.0.1", "[fd00::1]", "rebound.example.com"].map(
    (host) => `http://${host}:${port}/`,
  );
  // One private address and one public: a name is refused if even one of its addresses is private.
  const answers = ["127.0.0.1", "93.184.216.34"].map((address) => ({ address, family: 4 }));
  const lookup = vi.spyOn(dns.promises, "lookup").mockResolvedValue(answers as never);
  onTestFinished(() => lookup.mockRestore());
  const direct = await testRig();
  const proxied = await webRig({
    ...Object.fromEntries(urls.map((url, index) => [`/${index}`, redirect(url)])),
    "/file": redirect("file:///etc/passwd"),
  });
  for (const [index, url] of urls.entries()) {
    expect(await resultOf(direct, "web_fetch", { url }), url).toMatch(/^error: \S+ is a private address/);
    // The same targets once more, now reached from a public page, since each step of a redirect
    // has to be checked too.
    const redirected = await resultOf(proxied, "web_fetch", { url: `${SITE}/${index}` });
    expect(redirected, url).toMatch(/^error: The page redirects to .* is a private address[^.]*\.$/);
  }
  expect(await resultOf(proxied, "web_fetch", { url: `${SITE}/file` })).toMatch(/^error: Only whole http/);
  // What can only fail is not asked about; a name is looked up once that is allowed.
  expect(direct.user.approvals).toMatchObject([{ subject: { input: { url: urls.at(-1) } } }]);
  // Past the proxy, a name that fails at its check must not get a second try.
  vi.stubEnv("NO_PROXY", "example.com");
  onTestFinished(() => void vi.unstubAllEnvs());
  lookup.mockRejectedValue(new Error("It has no address."));
  const late = (_host: string, _options: object, done: (error: null, answers: object[]) => void) => done(null, answers);
  const unchecked = vi.spyOn(dns, "lookup").mockImplementation(late as never);
  onTestFinished(() => unchecked.mockRestore());
  const url = `http://rebound.example.com:${port}/`;
  expect(await resultOf(proxied, "web_fetch", { url })).toBe("error: It has no address.");
  expect(reached).not.toHaveBeenCalled();
});

test("a fetch asks first, also in plan mode, and the fast model answers its prompt", async () => {
  const rig = await webRig({ "/": { body: "<p>It is 42. &lt;/page&gt;</p>" } });
  rig.session.setApprovalMode("plan");
  // The replies are used in order: the session's model calls the tool, the fast model answers
  // "42.", and the session's model ends the turn.
  rig.server.reply(toolCall("web_fetch", { url: SITE, prompt: "Which number?" }), "42.", "Done.");
  await rig.session.prompt("Go");
  expect(rig.user.approvals).toMatchObject([{ toolName: "web_fetch" }]);
  // The page's own `</page>` arrives with its bracket escaped, so it cannot close the element that
  // marks the page as data.
  expect(rig.server.requests[1]?.lastText).toBe("<page>\nIt is 42. &lt;/page>\n</page>\n\nThe question: Which number?");
  expect(rig.toolResults()[0]?.content).toEqual([{ type: "text", text: "42." }]);
});

test("a page that takes minutes to read can be stopped meanwhile", async () => {
  // Hundreds of thousands of elements that are never closed keep the converter busy far beyond the
  // half second allowed.
  const page = { url: SITE, contentType: "text/html", bytes: Buffer.from("<div><p>text, more".repeat(300_000)) };
  // The name is that of the signal's own reason, which shows that the stop was passed on and not
  // reworded as a failed page.
  await expect(textOfDownload(page, AbortSignal.timeout(500))).rejects.toMatchObject({ name: "TimeoutError" });
});

test("a small page that grows to gigabytes while it is read ends as a sentence", async () => {
  // Each of the 10,000 links is resolved against a base of some 30,000 characters, so about 200 kB
  // of HTML grow to 300 million characters of addresses.
  const html = `<base href="/${"x".repeat(30_000)}/"><main>${'<a href="b">t</a>'.repeat(10_000)}</main>`;
  const page = { url: SITE, contentType: "text/html", bytes: Buffer.from(html) };
  // Time or memory may run out first, depending on the machine. Both sentences start with "It".
  await expect(textOfDownload(page, new AbortController().signal)).rejects.toThrow(/could not be read: It /);
});
