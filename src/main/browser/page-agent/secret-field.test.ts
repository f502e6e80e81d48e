import { expect, test } from "vitest";
import { type FieldFacts, isSecretField } from "./secret-field";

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
