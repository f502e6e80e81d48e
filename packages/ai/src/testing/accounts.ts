// The providers' side of the sign-ins with an account. Both end in the scripted server's own key.
import { createHash, randomUUID } from "node:crypto";
import type { ServerResponse } from "node:http";
import { text } from "node:stream/consumers";
import type { ModelServer } from "./model-server";

function answer(response: ServerResponse, status: number, body: object): void {
  response.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(body));
}

/** The page at "/auth" approves at once: it returns to the callback, or shows the code where there is none. */
export function playOpenRouter(server: ModelServer): void {
  const challenges = new Map<string, string | null>();
  server.route("/auth", (request, response) => {
    const query = new URL(request.url ?? "", server.baseUrl()).searchParams;
    const code = randomUUID();
    if (query.get("code_challenge_method") === "S256") challenges.set(code, query.get("code_challenge"));
    const callback = query.get("callback_url");
    if (callback) response.writeHead(302, { location: `${callback}?code=${code}` });
    response.end(code);
  });
  server.route("/v1/auth/keys", async (request, response) => {
    const { code, code_verifier, code_challenge_method } = JSON.parse(await text(request));
    const challenge = challenges.get(code);
    challenges.delete(code);
    if (code_challenge_method !== "S256")
      answer(response, 400, { error: { message: "Invalid code_challenge_method" } });
    else if (challenge === createHash("sha256").update(code_verifier).digest("base64url"))
      answer(response, 200, { key: server.apiKey, user_id: "user" });
    else answer(response, 403, { error: { message: "Invalid code or code_verifier" } });
  });
}

export interface KorrinAccount {
  /** What each further question about the code is told: "approved", a status, or one of the standard's errors. */
  verdict: string | number;
  codeSeconds: number;
  tokenSeconds: number;
  /** The only one that works; each renewal replaces it. */
  refreshToken: string;
  /** The forms that were posted. */
  readonly forms: Record<string, string>[];
}

export function playKorrin(server: ModelServer): KorrinAccount {
  const account: KorrinAccount = {
    verdict: "authorization_pending",
    codeSeconds: 600,
    tokenSeconds: 3600,
    refreshToken: "",
    forms: [],
  };
  const route = (path: string, handle: (form: Record<string, string>) => [number, object]) =>
    server.route(path, async (request, response) => {
      const form = Object.fromEntries(new URLSearchParams(await text(request)));
      account.forms.push(form);
      answer(response, ...handle(form));
    });
  route("/v1/oauth/device", () => {
    const verification_uri = new URL("/device", server.baseUrl()).href;
    return [
      200,
      {
        device_code: "device",
        user_code: "KX4F-92QT",
        verification_uri,
        expires_in: account.codeSeconds,
        interval: 0.02,
      },
    ];
  });
  route("/v1/oauth/token", ({ grant_type, device_code, refresh_token }) => {
    const isRenewal = grant_type === "refresh_token";
    if (isRenewal ? refresh_token !== account.refreshToken : device_code !== "device")
      return [400, { error: "invalid_grant" }];
    if (typeof account.verdict === "number") return [account.verdict, {}];
    if (!isRenewal && account.verdict !== "approved") return [400, { error: account.verdict }];
    account.refreshToken = randomUUID();
    return [
      200,
      { access_token: server.apiKey, refresh_token: account.refreshToken, expires_in: account.tokenSeconds },
    ];
  });
  return account;
}
