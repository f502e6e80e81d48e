// Keeps what stands in secret fields from the agent's code and from its screenshots.
import { isSecret, isVisible, roots } from "./elements";

const MASK = "-webkit-text-security";

/** For each mask that is on, what takes it off. Screenshots may overlap. */
const unmasks: (() => void)[] = [];
let screenshots = 0;

/** Also in the frames that the page's scripts can reach, whose elements are instances of no class of this window. */
function secretFields(of: Document = document): HTMLInputElement[] {
  return [...roots(of)].flatMap((root) => [
    ...[...root.querySelectorAll<HTMLInputElement>('input:not([type="hidden" i]), textarea')].filter(isSecret),
    ...[...root.querySelectorAll("iframe")].flatMap(({ contentDocument }) =>
      contentDocument ? secretFields(contentDocument) : [],
    ),
  ]);
}

export function reachesSecret(): boolean {
  return secretFields().some((field) => field.value !== "" || isVisible(field));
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
