// The design canvas.
import { Type } from "@sinclair/typebox";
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

const PICK_HTML_LIMIT = 2000;

const DesignName = matching("^[a-z0-9][a-z0-9-]{0,63}$");
const Slide = whole(1, 100);
const DesignBoard = Type.Union([
  variant("viewport", { viewport: oneOf(["desktop", "tablet", "phone"]) }),
  variant("slide", { slide: Slide }),
]);
const CanvasNumber = between(-1_000_000, 1_000_000);
const ThemedDesign = { ...SessionId, design: DesignName, theme: oneOf(["light", "dark"]) };

export const designRequests = {
  "design.place": request({
    ...SessionId,
    places: keyed(3, 200, orNull(Type.Object({ x: CanvasNumber, y: CanvasNumber }))),
  }),
  "design.comment": request({
    ...SessionId,
    comment: Type.Object({
      design: DesignName,
      board: DesignBoard,
      selector: text(1, 500),
      html: text(0, PICK_HTML_LIMIT),
      text: text(1, 10_000),
      images: list(ImageAttachmentSchema, 4),
    }),
  }),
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
