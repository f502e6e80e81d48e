// Keeps what stands in secret fields from the agent's code and from its screenshots.
import { isSecret, isVisible, namingMany, roots } from "./elements";

const MASK = "-webkit-text-security";

/** For each mask that is on, what takes it off. Screenshots may overlap. */
const unmasks: (() => void)[] = [];
let screenshots = 0;

function findAll<Found extends Element>(of: Document, selector: string): Found[] {
  return [...roots(of)].flatMap((root) => [...root.querySelectorAll<Found>(selector)]);
}

function secretFields(of = document): HTMLInputElement[] {
  const all = findAll<HTMLInputElement>(of, 'input:not([type="hidden" i]), textarea');
  return namingMany(() => all.filter(isSecret));
}

/** Also in the frames that the page's scripts can reach, whose elements are instances of no class of this window. */
export function reachesSecret(of = document): boolean {
  return (
    secretFields(of).some((field) => field.value !== "" || isVisible(field)) ||
    findAll<HTMLIFrameElement>(of, "iframe, frame").some(
      ({ contentDocument }) => contentDocument && reachesSecret(contentDocument),
    )
  );
}

export async function masksDrawn(): Promise<void> {
  if (!secretFields().some((field) => field.value !== "" && isVisible(field))) return;
  // The second is called only after the first has been drawn.
  await new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)));
}

export function maskSecrets(on: boolean): void {
  screenshots = Math.max(0, screenshots + (on ? 1 : -1));
  if (screenshots === 0) for (const unmask of unmasks.splice(0).reverse()) unmask();
  if (!on) return;
  for (const { style } of secretFields()) {
    const own = style.getPropertyValue(MASK);
    style.setProperty(MASK, "disc", "important");
    unmasks.push(() => style.setProperty(MASK, own));
  }
}
