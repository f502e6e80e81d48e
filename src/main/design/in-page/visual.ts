// The script of a visual's page.
import { CARD_FRAME, VISUAL_MESSAGE_TAG } from "../../../shared/visual";
import { holdLinks, poster, reportErrors, reportHeight } from "./reporter";
import { holdScreen } from "./screen-size";

/** Room for a chart that fills its screen; but what centres a few words on one needs no more than they do. */
const CARD_SCREEN = { height: 400, leastHeight: 0 };

const post = poster(VISUAL_MESSAGE_TAG);
if (window.name === CARD_FRAME) holdScreen(CARD_SCREEN);
reportHeight(post);
reportErrors(post);
holdLinks();
// Keys end at a frame, and this one closes the dialog around it.
addEventListener("keydown", ({ key, defaultPrevented, isComposing }) => {
  if (key === "Escape" && !defaultPrevented && !isComposing) post({ kind: "escape" });
});
