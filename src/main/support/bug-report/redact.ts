// Takes the secrets out of what a report tells about the user's set-up.
import { isRecord } from "@tolvan-ai/base";

const REDACTED = "<redacted>";
const SENSITIVE_KEY = /(^|[-_])(api[-_]?key|secret|token|password|passwd|credential|authorization|cookie)([-_]|$)/i;
/** Under these keys anything may be a secret, whatever it is called. */
const NAMED_VALUES = /^(headers|env)$/i;

const ADDRESS = /\b[a-z][a-z\d+.-]{0,30}:\/\/[^\s"'<>]+/gi;
const ASSIGNMENT = /(?<![\w?&-])([\w-]+)=("[^"]*"|'[^']*'|[^\s;&|"']+)/g;
const BEARER = /\b(Bearer\s+)[\w.~+/=-]{8,}/gi;

function isSensitive(key: string): boolean {
  return SENSITIVE_KEY.test(key.replace(/([a-z\d])([A-Z])/g, "$1_$2"));
}

/** An address with nothing to hide stays exactly as it was written. */
function redactUrl(address: string): string {
  const url = URL.parse(address);
  if (!url) return address.replace(/\/\/.*@/, "//");
  const keys = [...url.searchParams.keys()].filter(isSensitive);
  if (keys.length === 0 && !url.username && !url.password) return address;
  url.username = "";
  url.password = "";
  for (const key of keys) url.searchParams.set(key, REDACTED);
  return url.href;
}

/** Also within a command line or an error's message: addresses, "SOME_TOKEN=…" and "Bearer …". */
function redactText(text: string): string {
  return text
    .replace(ADDRESS, redactUrl)
    .replace(ASSIGNMENT, (whole, name: string) => (isSensitive(name) ? `${name}=${REDACTED}` : whole))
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
  if (isSensitive(key)) return REDACTED;
  if (!NAMED_VALUES.test(key) || !isRecord(value)) return redactJson(value);
  return Object.fromEntries(Object.keys(value).map((name) => [name, REDACTED]));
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
