// The script through which the agent reads a page and acts on it, as the main process sees it.
import installer from "./in-page/install?script";
import watch from "./in-page/watch?script";
import { type PageAgent, UPLOAD_MARKER } from "./methods";

export {
  bareReference,
  type ElementTarget,
  elementText,
  type PageAgent,
  type PageCondition,
  type PageRead,
  type Refusal,
  readsAs,
  referenceText,
} from "./methods";
export { isSignInPage, withoutSecrets } from "./secret-field";

/** The isolated world it runs in: the page's document, but none of the page's globals. */
export const AGENT_WORLD = 1077;

/** The script that tells, through the binding, of all that the user types into a secret field. */
export const SECRET_WATCH = { source: watch, worldName: "tolvan-secrets", binding: "tellSecret" };

/** One call. It carries the whole agent, which installs itself in a document that has none yet. */
export function agentScript<Method extends keyof PageAgent>(
  method: Method,
  args: Parameters<PageAgent[Method]>,
): string {
  return `${installer};\nglobalThis.__tolvanAgent.${method}(...${JSON.stringify(args)});`;
}

/** An expression for the page's own world: the input that `fileInput` marked, which loses its marker. */
export function markedInputScript(nonce: string): string {
  return `(function find(root) {
    const input = root.querySelector('[${UPLOAD_MARKER}="${nonce}"]');
    if (input) return input.removeAttribute("${UPLOAD_MARKER}"), input;
    for (const { shadowRoot } of root.querySelectorAll("*")) {
      const found = shadowRoot && find(shadowRoot);
      if (found) return found;
    }
  })(document)`;
}

export function silentPage(tab: string, seconds: number, devtools: boolean): string {
  return devtools
    ? `The page in tab ${tab} does not answer: DevTools are open on this tab, and their debugger may have paused it (a breakpoint or a debugger statement). Ask the user to resume the page in DevTools or close them, then try again.`
    : `The page in tab ${tab} did not answer within ${seconds}s: its scripts may be busy. Try again in a moment.`;
}
