/*
 * Takes typed text through the path an address goes: parsed into a URL, reduced to a site, then
 * compared with the allowed sites.
 */
import { expect, test } from "vitest";
import { needsApproval, siteOf, webAddress } from "./site-approval";

// Port 80 vanishes where http is chosen, being its default, but stays under https.
// "example.com:80" has no "://", so its colon starts no scheme.
test.each([
  [" LOCALHOST:3000 ", "http://localhost:3000/"],
  ["app.localhost/a?b", "http://app.localhost/a?b"],
  ["[::1]:80", "http://[::1]/"],
  ["example.com:80/a", "https://example.com:80/a"],
  ["HTTP://example.com", "http://example.com/"],
  ["192.168.0.2", "https://192.168.0.2/"],
])("%j opens %s", (typed, address) => {
  expect(webAddress(typed).href).toBe(address);
});

test.each([
  ["file:///etc/passwd", "Only http and https pages open in the browser, not file:"],
  ["javascript:alert(1)", '"javascript:alert(1)" is not a web address.'],
  ["two words", '"two words" is not a web address.'],
])("%j opens nothing", (typed, message) => {
  expect(() => webAddress(typed)).toThrow(message);
});

test.each([
  ["WWW.Example.com", "example.com"],
  ["docs.example.com", "docs.example.com"],
  ["www.example.co.uk", "example.co.uk"],
  ["www.com", "www.com"],
  ["www.co.uk", "www.co.uk"],
  ["www.co.uk.", "www.co.uk."],
  ["www.github.io", "www.github.io"],
  ["www.intranet", "www.intranet"],
  ["192.168.0.2", "192.168.0.2"],
  ["surge.sh", "surge.sh/"],
])("the site of %s is %s", async (host, site) => {
  expect(await siteOf(webAddress(host))).toBe(site);
});

// Sites match at a dot, hence "badexample.com" asks. The slash in "surge.sh/" limits it to that
// very host. A user name asks even on localhost.
test.each([
  ["example.com", false],
  ["a.b.example.com", false],
  ["127.8.0.1:81", false],
  ["badexample.com", true],
  ["example.com.evil.net", true],
  ["example.com@evil.net", true],
  ["evil.net@example.com", true],
  ["evil.net@localhost", true],
  ["localhost.evil.net", true],
  ["127.0.0.1.evil.net", true],
  ["0.0.0.0", true],
  ["surge.sh/a", false],
  ["evil.surge.sh", true],
])("with example.com and surge.sh allowed, %s asks: %s", async (typed, asks) => {
  const allowed = await Promise.all(["example.com", "surge.sh"].map((site) => siteOf(webAddress(site))));
  expect(needsApproval(webAddress(typed), allowed)).toBe(asks);
});
