// The script of a visual's page.
import { VISUAL_MESSAGE_TAG } from "../../../shared/visual";
import { holdLinks, poster, reportErrors, reportHeight } from "./reporter";

const post = poster(VISUAL_MESSAGE_TAG);
reportHeight(post);
reportErrors(post);
holdLinks();
// Keys end at a frame, and this one closes the dialog around it.
addEventListener("keydown", ({ key, defaultPrevented, isComposing }) => {
  if (key === "Escape" && !defaultPrevented && !isComposing) post({ kind: "escape" });
});
