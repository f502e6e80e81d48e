// Content security policies name the app's schemes; the engine must find their stand-in hosts there.
import { engineAddress } from "../addresses";

/** A tag ends before the next begins: a document may begin a hundred thousand and end none. */
const META = /<meta\s[^<>]*>/gi;
const IS_POLICY = /http-equiv=["']?Content-Security-Policy/i;

export function enginePolicy(policy: string, schemes: readonly string[]): string {
  return policy.replace(/(?<![\w./-])([a-z][a-z\d-]*):(\/\/[^\s;,"']*)?(?=[\s;,"']|$)/g, (source, scheme, rest) => {
    if (!schemes.includes(scheme)) return source;
    return engineAddress(rest && rest !== "//" ? source : `${scheme}://*`);
  });
}

export function withEnginePolicy(html: string, schemes: readonly string[]): string {
  return html.replace(META, (tag) => (IS_POLICY.test(tag) ? enginePolicy(tag, schemes) : tag));
}
