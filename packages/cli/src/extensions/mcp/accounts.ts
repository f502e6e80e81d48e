// mcp-auth.json: sign-ins by the server's address, so that another server of the same name never gets a token.
import { createHash } from "node:crypto";
import { join } from "node:path";
import type { OAuthClientInformationMixed, OAuthTokens } from "@modelcontextprotocol/sdk/shared/auth.js";
import { Type } from "@sinclair/typebox";
import { Value } from "@sinclair/typebox/value";
import { readJsonObject, updateJsonFile } from "@tolvan-ai/base";

export interface Account {
  redirectUrl: string;
  client: OAuthClientInformationMixed;
  tokens: OAuthTokens;
  /** The rights that the sign-in asked for, or got without asking. */
  askedScope?: string;
  /** Those and what the server wants for a call that it refused since; the next sign-in asks for them. */
  neededScope?: string;
}

const StoredAccount = Type.Unsafe<Account>(
  Type.Object({
    redirectUrl: Type.String(),
    client: Type.Object({ client_id: Type.String() }),
    tokens: Type.Object({ access_token: Type.String(), token_type: Type.String() }),
  }),
);

const checked = (value: unknown) => (Value.Check(StoredAccount, value) ? value : undefined);

export class AccountStore {
  private readonly file: string;
  private readonly key: string;

  constructor(agentDir: string, url: string) {
    this.file = join(agentDir, "mcp-auth.json");
    // An address may itself hold a key.
    this.key = createHash("sha256").update(url).digest("hex");
  }

  read(): Account | undefined {
    return checked(readJsonObject(this.file)[this.key]);
  }

  /** Runs under the file's lock; undefined removes the sign-in. */
  update(change: (account: Account | undefined) => Account | undefined | Promise<Account | undefined>): Promise<void> {
    return updateJsonFile(this.file, async (accounts) => {
      accounts[this.key] = await change(checked(accounts[this.key]));
    });
  }
}
