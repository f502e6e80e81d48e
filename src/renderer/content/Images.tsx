// The pictures of a conversation: thumbnails, a step's images, and one of them large.

import { ChevronLeft, ChevronRight, ImageOff } from "lucide-react";
import { createContext, type ReactNode, use, useState } from "react";
import type { ImageRef } from "../../shared/transcript";
import { useT } from "../i18n";
import { usePageKeys } from "../keys";
import { request } from "../request";
import { sizeText } from "../sizes";
import { Button, Dialog, IconButton, Spinner, useReport } from "../ui";
import { imageShapes, useImage } from "./image-data";
import "./Images.css";

/**
 * A longer row ends in one button for the rest: seven images give four tiles and "+3".
 */
const THUMBNAILS = 4;

/** The session whose images the views below show; without one they show nothing. */
export const ConversationImages = createContext<string | null>(null);

type Images = readonly ImageRef[];

export function Thumbnails({ images, label }: { images: Images; label: string }) {
  return <Gallery images={images} label={label} size="thumb" />;
}

export function StepImages({ images }: { images: Images }) {
  return <Gallery images={images} size="body" />;
}

/**
 * "thumb" cuts the row short and reserves no room from known shapes; "body" shows every image and
 * does.
 */
type Size = "thumb" | "body";

function Gallery({ images, label, size }: { images: Images; label?: string; size: Size }) {
  const t = useT();
  const sessionId = use(ConversationImages);
  // The index in `images` of the picture that is open large, or null while the viewer is closed.
  const [viewed, view] = useState<number | null>(null);
  // The hooks stand above this return, so their order stays the same when a session or the first
  // image arrives later.
  if (sessionId === null || images.length === 0) return null;
  // Cut from the front, so an index in `shown` is also one in `images`. The "+" button opens the
  // first picture left out: index 4, named as number 5.
  const shown = size === "thumb" ? images.slice(0, THUMBNAILS) : images;
  const openLabel = (index: number) =>
    t("image.open", { name: t("image.name", { index: index + 1, count: images.length }) });
  return (
    <fieldset className="images" data-size={size} aria-label={label}>
      {shown.map((image, index) => (
        <button
          key={index}
          type="button"
          aria-label={openLabel(index)}
          data-tip={imageFacts(image)}
          onClick={() => view(index)}
        >
          <Tile sessionId={sessionId} id={image.id} size={size} />
        </button>
      ))}
      {images.length > shown.length && (
        <button type="button" className="num" aria-label={openLabel(shown.length)} onClick={() => view(shown.length)}>
          +{images.length - shown.length}
        </button>
      )}
      {viewed !== null && (
        <ImageViewer sessionId={sessionId} images={images} start={viewed} onClose={() => view(null)} />
      )}
    </fieldset>
  );
}

function imageFacts({ mimeType, bytes }: ImageRef): string {
  return `${mimeType} · ${sizeText(bytes)}`;
}

const BODY_HEIGHT = 280;

/**
 * The picture is decoration here, with an empty `alt`, because the button around it already
 * carries the name.
 */
function Tile({ sessionId, id, size }: { sessionId: string; id: string; size: Size }) {
  const image = useImage(sessionId, id);
  if (image.kind === "gone") return <ImageOff size={size === "thumb" ? 14 : 20} />;
  // An image that was shown before has its room before its pixels are back.
  const shape = size === "body" ? imageShapes.get(id) : undefined;
  // The width follows from the height limit, but never exceeds the picture's own. At 1600 × 800
  // the ratio is 2 and the width min(1600, 560) = 560; at 100 × 50 it stays 100. Without a known
  // shape the style is undefined.
  const style = shape && { aspectRatio: shape.ratio, width: Math.min(shape.width, BODY_HEIGHT * shape.ratio) };
  // The same style as on the loaded picture, so nothing moves when one replaces the other.
  if (image.kind === "loading") return <span style={style} />;
  return (
    <img
      src={image.url}
      alt=""
      style={style}
      onLoad={({ currentTarget: { naturalWidth: width, naturalHeight } }) =>
        imageShapes.set(id, { width, ratio: width / naturalHeight })
      }
    />
  );
}

interface ImageViewerProps {
  readonly sessionId: string;
  readonly images: Images;
  readonly start: number;
  readonly onClose: () => void;
}

function ImageViewer({ sessionId, images, start, onClose }: ImageViewerProps) {
  const t = useT();
  const report = useReport();
  // `start` counts only at mounting. The gallery unmounts the viewer on closing, so the next
  // opening begins at the picture clicked then.
  const [place, setPlace] = useState(start);
  const last = images.length - 1;
  // The list may get shorter while the viewer is open. If it becomes empty, the index is -1 and
  // nothing is drawn.
  const index = Math.min(place, last);
  // Steps from the index on show, not from `place`: with `place` 6 and three images left, one step
  // back goes from 2 to 1. It stops at both ends, so arrow keys need no check of their own.
  const move = (by: number) => setPlace(Math.max(0, Math.min(last, index + by)));
  usePageKeys(({ key }) => {
    if (key === "ArrowLeft") move(-1);
    if (key === "ArrowRight") move(1);
  });
  const image = images[index];
  if (!image) return null;
  const name = t("image.name", { index: index + 1, count: images.length });
  // Names the picture on show for both requests below; a failure of either goes to `report`.
  const shown = { sessionId, imageId: image.id };
  const footer = (
    <>
      {last > 0 && (
        <>
          <IconButton
            label={t("image.previous")}
            icon={<ChevronLeft />}
            disabled={index === 0}
            onClick={() => move(-1)}
          />
          <IconButton
            label={t("image.next")}
            icon={<ChevronRight />}
            disabled={index === last}
            onClick={() => move(1)}
          />
        </>
      )}
      <span className="gap" />
      <Button onClick={() => request("session.copyImage", shown).catch(report)}>{t("image.copy")}</Button>
      <Button onClick={() => request("session.saveImage", shown).catch(report)}>{t("image.save")}</Button>
      <Button variant="strong" data-autofocus onClick={onClose}>
        {t("common.close")}
      </Button>
    </>
  );
  return (
    <Dialog large title={name} subtitle={imageFacts(image)} footer={footer} onClose={onClose}>
      <div className="images-stage">
        <LargeImage sessionId={sessionId} id={image.id} name={name} />
      </div>
    </Dialog>
  );
}

function LargeImage({ sessionId, id, name }: { sessionId: string; id: string; name: string }): ReactNode {
  const t = useT();
  const image = useImage(sessionId, id);
  if (image.kind === "loading") return <Spinner />;
  return image.kind === "ready" ? <img src={image.url} alt={name} /> : <p className="dim">{t("image.gone")}</p>;
}
