// Takes the secrets out of what a report tells about the user's set-up.
import { isRecord } from "@tolvan-ai/base";

const REDACTED = "<redacted>";
const SENSITIVE_KEY = /(^|[-_])(api[-_]?key|secret|token|password|passwd|credential|authorization|cookie)([-_]|$)/i;
/** A variable, an option or a query's key is named more freely than a setting: PGPASSWORD, DB_PASS, "?key=". */
const SECRET_NAME = /(apikey|secret|token|password|passwd)$|(^|[-_])(key|pass|pat|auth|sig|signature)$/i;
/** Under these keys anything may be a secret, whatever it is called. */
const NAMED_VALUES = /^(headers|env)$/i;
/** No rule finds every secret in a command line. */
const COMMAND_LINES = /^(command|args|shellCommandPrefix)$/;

const ADDRESS = /\b[a-z][a-z\d+.-]{0,30}:\/\/[^\s"'<>]+/gi;
const ASSIGNMENT = /(?<![\w?&-])([\w-]+)(=)("[^"]*"|'[^']*'|[^\s;&|"']+)/g;
const OPTION = /(?<![\w-])(--[\w-]+)( +)("[^"]*"|'[^']*'|[^\s"'-][^\s"']*)/g;
/** A header, or a member of JSON that a message quotes. */
const LABELLED = /(?<![\w-])([\w-]+)(["']?: *["']?(?:Bearer +|Basic +)?)([\w.~+/=-]{8,})(?![\w.~+/=:-])/gi;
const BEARER = /\b(Bearer\s+)[\w.~+/=-]{8,}/gi;
/** Also without the "@" that makes it one, so that a text of many "git:" is read once and not for each. */
const GIT_SOURCE = /\bgit:(?!git@)[^\s/@]+(@?)/g;

function isSensitive(key: string): boolean {
  return SENSITIVE_KEY.test(key.replace(/([a-z\d])([A-Z])/g, "$1_$2"));
}

export function mayNameSecret(name: string): boolean {
  return isSensitive(name) || SECRET_NAME.test(name);
}

/** An address with nothing to hide stays exactly as it was written. */
function redactUrl(address: string): string {
  const url = URL.parse(address);
  if (!url) return address.replace(/^([^/]*\/\/).*@/, "$1");
  const params = [...url.searchParams];
  const hasSecret = params.some(([key]) => mayNameSecret(key));
  if (!hasSecret && !url.username && !url.password) return address;
  url.username = "";
  url.password = "";
  const shown = params.map(([key, value]) => [key, mayNameSecret(key) ? REDACTED : value]);
  // Setting them one by one would go through all for each.
  if (hasSecret) url.search = new URLSearchParams(shown).toString();
  return url.href;
}

/** Also within a command line or an error's message: addresses, and what a telling name or "Bearer" goes before. */
function redactText(text: string): string {
  const named = (whole: string, name: string, between: string) =>
    mayNameSecret(name) ? `${name}${between}${REDACTED}` : whole;
  return text
    .replace(ADDRESS, redactUrl)
    .replace(GIT_SOURCE, (source, isLogin) => (isLogin ? "git:" : source))
    .replace(ASSIGNMENT, named)
    .replace(OPTION, named)
    .replace(LABELLED, named)
    .replace(BEARER, `$1${REDACTED}`);
}

/** A deep copy without what stands under a sensitive key, and without the secrets in any text. */
export function redactJson(value: unknown): unknown {
  if (typeof value === "string") return redactText(value);
  if (Array.isArray(value)) return value.map(redactJson);
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, redactMember(key, member)]));
}

function redactMember(key: string, value: unknown): unknown {
  if (value === null || value === undefined) return value;
  if (isSensitive(key) || COMMAND_LINES.test(key)) return REDACTED;
  // The path of a web hook is its password.
  if (key === "url" && typeof value === "string") return `${URL.parse(value)?.origin ?? ""}/${REDACTED}`;
  if (!NAMED_VALUES.test(key) || !isRecord(value)) return redactJson(value);
  return Object.fromEntries(Object.keys(value).map((name) => [name, REDACTED]));
}

export function hideSecrets(text: string, secrets: readonly string[]): string {
  return secrets.reduce((shown, secret) => shown.replaceAll(secret, REDACTED), text);
}

export function redactSettings({
  trackingId: _,
  deviceId: __,
  ...settings
}: Readonly<Record<string, unknown>>): unknown {
  const proxy = settings["httpProxy"];
  // It may be written without a scheme, or with a password that no parser would take for one.
  return redactJson({
    ...settings,
    httpProxy: typeof proxy === "string" ? proxy.replace(/^(\w+:\/\/)?.*@/s, "$1") : proxy,
  });
}
