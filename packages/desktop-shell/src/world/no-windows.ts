// Runs in a page's own world: `window.open` tells the shell and opens nothing.
import { NEW_WINDOW_EVENT } from "../world-messages";

window.open = (address = "about:blank") => {
  dispatchEvent(new CustomEvent(NEW_WINDOW_EVENT, { detail: new URL(address, document.baseURI).href }));
  return null;
};
