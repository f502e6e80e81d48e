/*
 * Runs tables of field facts and of addresses through the secret rule, whose words may touch
 * anything but a letter: "password2" matches, while "passwordConfirm" does not.
 */
import { expect, test } from "vitest";
import { type FieldFacts, isSecretField, withoutSecrets } from "./secret-field";

test.each<[Partial<FieldFacts>, boolean]>([
  [{ type: "password" }, true],
  [{ autocomplete: "username Current-Password" }, true],
  [{ name: "user_password" }, true],
  [{ id: "password2" }, true],
  [{ id: "authcode" }, true],
  [{ label: "2FA code" }, true],
  [{ label: "One-time PIN" }, true],
  [{ label: "短信验证码" }, true],
  [{ name: "passwordConfirm" }, false],
  [{ label: "Passwords" }, false],
  [{ label: "Hotpot" }, false],
  [{ label: "Postal code" }, false],
])("%j is secret: %s", (facts, secret) => {
  const plain = { tag: "input", type: "text", autocomplete: "", name: "", id: "", label: "", visible: true };
  expect(isSecretField({ ...plain, ...facts })).toBe(secret);
});

// A parameter's decoded name decides, not its value: "user%5Bpassword%5D" reads as
// "user[password]", but "topic=password" stays. The slash after 3000 keeps that port from passing
// for a password before "@".
test.each([
  ["(http://a/?user%5Bpassword%5D=a.b&q=1#top).", "(http://a/?user%5Bpassword%5D=…&q=1#top)."],
  ["“http://a/?%E5%AF%86%E7%A0%81=1”", "“http://a/?%E5%AF%86%E7%A0%81=…”"],
  ["https://ada:hunter2@a/", "https://ada:…@a/"],
  ["http://a:3000/@vite/client?topic=password", "http://a:3000/@vite/client?topic=password"],
])("%s is told as %s", (text, told) => {
  expect(withoutSecrets(text)).toBe(told);
});
