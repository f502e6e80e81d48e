/*
 * Pins down what the redaction hides and, just as much, what it leaves readable. The first test
 * covers keys of a record, the table after it covers secrets inside a text, and the last two cover
 * the settings with their proxy and hooks. Each case compares the whole result, so a rule that
 * hides too much fails as surely as one that hides too little.
 */
import { expect, test } from "vitest";
import { redactJson, redactSettings } from "./redact";

test("a key is sensitive by a whole word in it", () => {
  const sensitive = ["apiKey", "OPENAI_API_KEY", "x-api-key", "client_secret", "accessToken", "Authorization"];
  // Plurals fail the whole-word match, and "HTTPToken" has no small letter before its "T" at which
  // the key could be split.
  const harmless = ["maxTokens", "tokens", "credentials", "auth", "HTTPToken"];
  const record = (keys: string[], value: unknown) => Object.fromEntries(keys.map((key) => [key, value]));
  expect(redactJson([{ ...record([...sensitive, ...harmless], [1]), token: null }])).toEqual([
    { ...record(sensitive, "<redacted>"), ...record(harmless, [1]), token: null },
  ]);
});

test.each([
  ["https://me:pw@host/v1?token=a&x=1&token=b", "https://host/v1?token=%3Credacted%3E&x=1&token=%3Credacted%3E"],
  ["git:https://me:pw@host/repo", "git:https://host/repo"],
  ["HTTP://Host:80?q=a%20b", "HTTP://Host:80?q=a%20b"],
  ["npm:@scope/tool@1.0.0", "npm:@scope/tool@1.0.0"],
  ["No answer from http://me:p/w@host:1 today", "No answer from http://host:1 today"],
  ["export GH_TOKEN='a b' LANG=C; run --api-key=abc", "export GH_TOKEN=<redacted> LANG=C; run --api-key=<redacted>"],
  ['curl -H "Authorization: Bearer abc.def-12"', 'curl -H "Authorization: Bearer <redacted>"'],
  ["401 for Bearer abc.def-12", "401 for Bearer <redacted>"],
  [
    "PGPASSWORD=a DB_PASS=b run --token c --jobs 2",
    "PGPASSWORD=<redacted> DB_PASS=<redacted> run --token <redacted> --jobs 2",
  ],
  ["x-api-key: abcd1234, Authorization: Basic bWU6cHc=", "x-api-key: <redacted>, Authorization: Basic <redacted>"],
  ['{"refresh_token":"abcd1234","error":"invalid_grant"}', '{"refresh_token":"<redacted>","error":"invalid_grant"}'],
  ["https://host/v1?key=a&sig=b", "https://host/v1?key=%3Credacted%3E&sig=%3Credacted%3E"],
  ["git:token@host/me/repo@v1", "git:host/me/repo@v1"],
  ["git:me:pw@host/me/repo git:git@host:me/repo", "git:host/me/repo git:git@host:me/repo"],
])("the text %s becomes %s", (text, shown) => {
  expect(redactJson(text)).toBe(shown);
});

// The cut goes to the last "@", so a password that itself holds "@", "#" or a space goes as a
// whole.
test.each([
  ["me:pw@proxy:3128", "proxy:3128"],
  ["http://me:12#a @b@proxy:3128", "http://proxy:3128"],
])("settings lose their ids, and the proxy %s its password", (httpProxy, shown) => {
  expect(redactSettings({ trackingId: "t", deviceId: "d", httpProxy })).toEqual({ httpProxy: shown });
});

test("hooks keep their shape, and lose their command lines and the paths of their addresses", () => {
  const settings = (command: string, url: string) => ({
    shellCommandPrefix: command,
    hooks: {
      Stop: [
        {
          matcher: "bash",
          hooks: [
            { type: "command", command },
            { type: "http", url },
          ],
        },
      ],
    },
  });
  expect(redactSettings(settings("curl -u me:pw host", "https://chat.example/hooks/T1/pw"))).toEqual(
    settings("<redacted>", "https://chat.example/<redacted>"),
  );
});
