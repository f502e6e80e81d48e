// Content security policies name the app's schemes; the engine must find their stand-in hosts there.
import { engineAddress } from "../addresses";

const META_POLICY = /<meta\s[^>]*http-equiv=["']?Content-Security-Policy[^>]*>/i;

export function enginePolicy(policy: string, schemes: readonly string[]): string {
  return policy.replace(/(?<![\w./-])([a-z][a-z\d-]*):(\/\/[^\s;,"']*)?(?=[\s;,"']|$)/g, (source, scheme, rest) => {
    if (!schemes.includes(scheme)) return source;
    return engineAddress(rest && rest !== "//" ? source : `${scheme}://*`);
  });
}

export function withEnginePolicy(html: string, schemes: readonly string[]): string {
  return html.replace(META_POLICY, (tag) => enginePolicy(tag, schemes));
}
