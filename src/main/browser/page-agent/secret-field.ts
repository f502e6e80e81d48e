// The one rule for what takes a password or a one-time code. It runs in the page and in the main process alike.

export interface FieldFacts {
  readonly tag: string;
  /** Empty for anything but an input. */
  readonly type: string;
  readonly autocomplete: string;
  readonly name: string;
  readonly id: string;
  readonly label: string;
  readonly visible: boolean;
}

const SECRET_TOKENS = /(^|\s)(one-time-code|current-password|new-password)(\s|$)/i;
const SECRET_TERMS =
  /(^|[^a-z])(password|passwd|passcode|t?otp|mfa|2fa|one[\s_-]?time[\s_-]?(code|password|pin)|(verification|authentication|auth|security|sms|login)[\s_-]?code)([^a-z]|$)|密码|验证码|校验码|动态码|口令/;

function namesSecret(words: string): boolean {
  return SECRET_TERMS.test(words.toLowerCase());
}

export function isSecretField({ type, autocomplete, name, id, label }: FieldFacts): boolean {
  return type === "password" || SECRET_TOKENS.test(autocomplete) || namesSecret(`${name} ${id} ${label}`);
}

export function isSignInPage(fields: readonly FieldFacts[]): boolean {
  return fields.some((field) => field.visible && isSecretField(field));
}

/**
 * The text with the secrets taken out of its addresses. A form that is sent by GET puts what the user typed into the
 * address, which the tab and its log then hold.
 */
export function withoutSecrets(text: string): string {
  const decoded = (name: string) => new URLSearchParams(name).keys().next().value ?? name;
  return text
    .replace(/(https?:\/\/[^\s/:@]*:)[^\s/@]+@/g, "$1…@")
    .replace(/([?&]([^\s?&#=]+)=)[^\s&#"”]*[^\s&#"”).]/g, (pair, start: string, name: string) =>
      namesSecret(decoded(name)) ? `${start}…` : pair,
    );
}
