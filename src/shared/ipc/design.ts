// The design canvas.
import { Type } from "@sinclair/typebox";
import {
  CANVAS_REACH,
  COMMENT_IMAGE_LIMIT,
  DESIGN_NAME_PATTERN,
  DESIGN_THEMES,
  MAX_SLIDES,
  PICK_HTML_LIMIT,
  SELECTOR_LIMIT,
  VIEWPORTS,
} from "../design";
import {
  between,
  Id,
  ImageAttachmentSchema,
  keyed,
  list,
  matching,
  oneOf,
  orNull,
  request,
  SessionId,
  text,
  variant,
  whole,
  YesNo,
} from "../schema";

const DesignName = matching(DESIGN_NAME_PATTERN);
/**
 * Slides count from 1, so 0 is refused.
 */
const Slide = whole(1, MAX_SLIDES);
/**
 * Told apart by `kind`: a viewport board carries a viewport's name, a slide board its number. Kept
 * drafts use the same schema, so a change here also changes which drafts are accepted.
 */
export const DesignBoard = Type.Union([
  variant("viewport", { viewport: oneOf(VIEWPORTS) }),
  variant("slide", { slide: Slide }),
]);
const CanvasNumber = between(-CANVAS_REACH, CANVAS_REACH);
const ThemedDesign = { ...SessionId, design: DesignName, theme: oneOf(DESIGN_THEMES) };

/**
 * The limits for `selector` and `html` are the ones to which readDesignMessage cuts a picked
 * element, so what it returns fits here uncut. The selector must not be empty, though the HTML may
 * be; the comment's own text needs at least one character.
 */
export const DesignCommentSchema = Type.Object({
  design: DesignName,
  board: DesignBoard,
  selector: text(1, SELECTOR_LIMIT),
  html: text(0, PICK_HTML_LIMIT),
  text: text(1, 10_000),
  images: list(ImageAttachmentSchema, COMMENT_IMAGE_LIMIT),
});

/**
 * "design.present" takes a bare slide number, whereas a snapshot or an export takes a board, which
 * may also be a viewport.
 */
export const designRequests = {
  "design.place": request({
    ...SessionId,
    places: keyed(3, 200, orNull(Type.Object({ x: CanvasNumber, y: CanvasNumber }))),
  }),
  "design.comment": request({ ...SessionId, comment: DesignCommentSchema }),
  /** A PNG as a `data:` address; "" when the design has changed or gone before it was drawn. */
  "design.snapshot": request({ ...ThemedDesign, board: DesignBoard }).answers<string>(),
  "design.present": request({ ...ThemedDesign, slide: Slide }),
  "design.export": request({ ...ThemedDesign, format: oneOf(["pdf", "png", "html"]), board: DesignBoard }),
  "design.save": request({
    ...SessionId,
    target: Type.Union([variant("design", { design: DesignName }), variant("canvas", {})]),
    replace: YesNo,
  }).answers<{ kind: "exists" | "saved"; path: string }>(),
  "design.import": request(SessionId).answers<number>(),
  "design.putVisual": request({ ...SessionId, itemId: Id }).answers<string>(),
};
