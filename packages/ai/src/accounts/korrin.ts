// Korrin's sign-in: the user enters a code on its site while we ask whether they have (RFC 8628).
import { setTimeout as sleep } from "node:timers/promises";
import { Type } from "@sinclair/typebox";
import { Value } from "@sinclair/typebox/value";
import { type SentenceKey, UserError } from "@tolvan-ai/base";
import { presentable } from "../failure";
import type { LoginCallbacks, LoginOptions, OAuthDefinition, OAuthTokens } from "../types";
import { type AccountPlace, type Posted, post } from "./post";

/**
 * Signs the user in with a device code: one request fetches the codes, notify shows them, and
 * login then polls the token endpoint until it gives tokens or a refusal, or the code runs out.
 * Renewal posts to the same endpoint, and both paths end in tokensOf, which checks the fields
 * before it builds the result. An answer of another shape becomes an error through refusal.
 */
const CLIENT_ID = "tolvan";
const DEVICE_GRANT = "urn:ietf:params:oauth:grant-type:device_code";
/** Both are the standard's. */
const INTERVAL_SECONDS = 5;
const SLOW_DOWN_SECONDS = 5;

/**
 * The interval must be above zero, or the loop in login would ask without a pause.
 */
const DeviceCode = Type.Object({
  device_code: Type.String(),
  user_code: Type.String(),
  verification_uri: Type.String({ pattern: "^https?://" }),
  expires_in: Type.Number(),
  interval: Type.Optional(Type.Number({ exclusiveMinimum: 0 })),
});

const Tokens = Type.Object({
  access_token: Type.String({ minLength: 1 }),
  refresh_token: Type.Optional(Type.String()),
  expires_in: Type.Optional(Type.Number()),
});

const ENDINGS = new Map<unknown, SentenceKey>([
  ["access_denied", "signIn.declined"],
  ["expired_token", "signIn.expired"],
  ["invalid_grant", "signIn.ended"],
]);

export function korrinAccount(place: AccountPlace): OAuthDefinition {
  return {
    name: { key: "signIn.accountOf", values: { name: "Korrin" } },
    login: (callbacks, options) => login(place, callbacks, options),
    async refresh({ refresh }) {
      return tokensOf(
        await post(place, "/oauth/token", form({ grant_type: "refresh_token", refresh_token: refresh })),
        refresh,
      );
    },
  };
}

function form(fields: Record<string, string>): URLSearchParams {
  return new URLSearchParams({ client_id: CLIENT_ID, ...fields });
}

async function login(
  place: AccountPlace,
  { signal, notify }: LoginCallbacks,
  options: LoginOptions | undefined,
): Promise<OAuthTokens> {
  const started = await post(place, "/oauth/device", form(options ? { device_id: options.getDeviceId() } : {}), signal);
  if (!Value.Check(DeviceCode, started.fields)) throw refusal(started);
  const { device_code, user_code, verification_uri, expires_in, interval = INTERVAL_SECONDS } = started.fields;
  notify({ type: "device_code", userCode: user_code, verificationUri: verification_uri, expiresInSeconds: expires_in });

  const question = form({ grant_type: DEVICE_GRANT, device_code });
  const expiresAt = Date.now() + expires_in * 1000;
  // The deadline is checked before each pause: with an interval of 5 and a lifetime of 12 seconds,
  // requests go out at about 5, 10 and 15.
  for (let seconds = interval; Date.now() < expiresAt; ) {
    // An abort leaves the loop here. The catch below swallows one that strikes during post, but
    // sleep rejects at once on a signal already aborted.
    await sleep(seconds * 1000, undefined, { signal });
    // The user is busy elsewhere: a moment without the network must not cost them the code.
    const answer = await post(place, "/oauth/token", question, signal).catch(() => undefined);
    if (!answer || answer.status >= 500) continue;
    // The longer pause stays for all later rounds: 5 seconds become 10, then 15 after a second
    // slow_down.
    if (answer.fields["error"] === "slow_down") seconds += SLOW_DOWN_SECONDS;
    else if (answer.fields["error"] !== "authorization_pending") return tokensOf(answer, "");
  }
  throw new UserError({ key: "signIn.expired" });
}

/** A renewal may leave the refresh token as it was. */
function tokensOf(answer: Posted, refresh: string): OAuthTokens {
  if (!Value.Check(Tokens, answer.fields)) throw refusal(answer);
  const { access_token, refresh_token = refresh, expires_in } = answer.fields;
  // In milliseconds, so 3600 gives now plus 3,600,000. Without a lifetime the tokens get a time
  // that no clock reaches.
  const expires = expires_in === undefined ? Number.MAX_SAFE_INTEGER : Date.now() + expires_in * 1000;
  return { access: access_token, refresh: refresh_token, expires };
}

/**
 * Goes from the exact to the vague: a known error code has its own sentence, then comes the
 * description, then the bare code, and with none of them only the status is told.
 */
function refusal({ status, fields: { error, error_description } }: Posted): Error {
  const key = ENDINGS.get(error);
  if (key) return new UserError({ key });
  const words = presentable(String(error_description ?? error ?? ""), []);
  const values = { name: "Korrin", status, words };
  return new UserError({ key: words ? "failure.answered" : "failure.answeredNothing", values });
}
