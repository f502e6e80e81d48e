/*
 * Types secrets the way a field reports them, then checks what is left of texts that contain them
 * in several spellings.
 */
import { expect, test } from "vitest";
import { TypedSecrets } from "./typed-secrets";

test.each([
  ['a "b" (c)!', '{"pw":"a \\"b\\" (c)!"} a "b" (c)!', '{"pw":"…"} …'],
  ["a b!é", "/?p=a+b%21%C3%A9&q=a%20b!%C3%A9", "/?p=…&q=…"],
  ["424242", "Code 424242, order 14242420, 4242", "Code …, order 14242420, 4242"],
  ["admin", 'The admin of /admin?p=admin = “admin” {"p": "admin"}', 'The admin of /admin?p=… = “…” {"p": "…"}'],
])("after %s was typed twice, among others, %s is told as %s", (secret, text, told) => {
  const secrets = new TypedSecrets();
  // Each longer prefix replaces the one before it, so a typed word ends up as one entry.
  for (const typed of ["x", secret, secret])
    for (let end = 1; end <= typed.length; end++) secrets.note(typed.slice(0, end));
  // One character longer than the secret but no continuation of it, so it must not replace the
  // secret.
  secrets.note("pasted-".repeat(2).slice(0, secret.length + 1));
  expect(secrets.hide(text)).toBe(told);
});

// Replacing "ab12" first would leave "…-cd34", so the longer one has to go first.
test("a secret that holds another is hidden whole", () => {
  const secrets = new TypedSecrets();
  for (const typed of ["ab12-cd34", "ab12"]) secrets.note(typed);
  expect(secrets.hide("It was ab12-cd34.")).toBe("It was ….");
});

test("a page of this computer keeps its paths", () => {
  const secrets = new TypedSecrets();
  secrets.note("demo-shop");
  const address = "http://localhost/demo-shop?p=demo-shop";
  expect(secrets.hide(address, true)).toBe("http://localhost/demo-shop?p=…");
  expect(secrets.hide(address)).toBe("http://localhost/…?p=…");
});
