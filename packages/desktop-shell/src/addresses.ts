// The engine asks for no address of a scheme that it does not know, so each of ours stands in as an https host
// under ".invalid": such a host can never resolve, and is a secure context. No imports: pages use this too.

const OWN_SCHEME = /^(?!(?:https?|wss?|ftp|file|devtools|chrome[\w-]*):)([a-z][a-z\d-]*):\/\/([^/?#]+)(.*)$/is;

/**
 * The address under which the engine knows one of a registered scheme: "my-scheme://host/path" becomes
 * "https://host.my-scheme.invalid/path". Addresses that the engine knows by itself stay as they are.
 */
export function engineAddress(address: string): string {
  return address.replace(OWN_SCHEME, "https://$2.$1.invalid$3");
}
