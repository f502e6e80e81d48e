// Runs in every document before the site's own scripts, in a world of its own, and follows the user's secrets.
import { REVEALED_MARKER } from "../methods";
import { isSecret, takesText } from "./elements";

declare const tellSecret: (typed: string) => void;

const WATCHED = { attributeFilter: ["type", "name", "id"], attributeOldValue: true, subtree: true };

// "Show password" makes it a field for plain text. Under another name, the page has reused it for something else.
const reveals = new MutationObserver((changes) => {
  for (const { target, attributeName, oldValue } of changes)
    if (takesText(target) && attributeName === "type" && oldValue?.toLowerCase() === "password")
      target.toggleAttribute(REVEALED_MARKER, true);
  for (const { target, attributeName, oldValue } of changes)
    if (
      takesText(target) &&
      attributeName &&
      attributeName !== "type" &&
      target.getAttribute(attributeName) !== oldValue
    )
      target.removeAttribute(REVEALED_MARKER);
});
reveals.observe(document, WATCHED);

function follow(event: Event): void {
  const [field] = event.composedPath();
  if (!event.isTrusted || !takesText(field) || !isSecret(field)) return;
  // The document's observer does not see into components.
  reveals.observe(field, WATCHED);
  if (event.type === "input") tellSecret(field.value);
}
for (const type of ["focusin", "input"]) addEventListener(type, follow, true);
