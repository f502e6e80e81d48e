import { join } from "node:path";
import { expect, test } from "vitest";
import { tempFolder } from "../../../testing/folders";
import { ownSecrets } from "./own-secrets";
import { hideSecrets } from "./redact";

test("the secrets of every file and of the environment are found, and nothing that only stands beside them", () => {
  const long = (name: string) => `${name}-0123456789abcdefghij`;
  const files = {
    "auth.json": { a: { type: "api_key", key: "stored-key" }, b: { access: "access-1", refresh: "refresh-1" } },
    "models.json": {
      providers: {
        a: { apiKey: "none", headers: { Authorization: "Bearer in-header" }, models: [{ id: long("model") }] },
        b: { apiKey: "$MINE", baseUrl: "https://me:in-address@host/v1" },
      },
    },
    "mcp-auth.json": { id: { client: { client_secret: "of-client" }, tokens: { access_token: "of-server" } } },
    "mcp.json": {
      mcpServers: {
        a: { args: ["server-filesystem", long("argument"), "--token", "option-1", "--api-key=option-2"] },
        c: { command: "bridge", args: ["--header", "Authorization: Bearer header-1", "-H", "X-Api-Key:header-2"] },
        b: { env: { MODE: "test", DATABASE: "short-value" }, url: "https://host/mcp?page=main-page&key=in-query" },
      },
    },
    "project/.tolvan/mcp.json": { mcpServers: { b: { url: `https://host/s/${long("path")}/mcp` } } },
  };
  const texts = Object.entries(files).map(([name, content]) => [name, JSON.stringify(content)]);
  const home = tempFolder({ ...Object.fromEntries(texts), "settings.json": "{ broken" });
  const env = { MINE: "by-variable", GH_TOKEN: "of-the-shell", GIT_AUTHOR_NAME: "Somebody", LANG: "en_US.UTF-8" };

  expect(ownSecrets(home, join(home, "project"), env).sort()).toEqual(
    [
      ...["stored-key", "access-1", "refresh-1", "in-header", "by-variable", "in-address", "of-client", "of-server"],
      ...[
        long("argument"),
        "option-1",
        "option-2",
        "header-1",
        "header-2",
        "short-value",
        "in-query",
        long("path"),
        "of-the-shell",
      ],
    ].sort(),
  );
});

test("a secret inside a longer value is found, too", () => {
  const token = "inner-0123456789abcdefghij";
  const mcpServers = { a: { env: { HEADERS: `{"X-Key":"Bearer ${token}"}` } } };
  const home = tempFolder({ "mcp.json": JSON.stringify({ mcpServers }) });
  expect(ownSecrets(home, undefined, {})).toContain(token);
});

test("a secret that holds another is hidden whole", () => {
  const env = { A_TOKEN: "abcd1234", B_TOKEN: "abcd1234-efgh" };
  expect(hideSecrets("It was abcd1234-efgh.", ownSecrets(tempFolder(), undefined, env))).toBe("It was <redacted>.");
});
