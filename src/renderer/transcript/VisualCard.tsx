// A page that the agent shows in the conversation.
import { Maximize2, Palette, RotateCw } from "lucide-react";
import { memo, type RefObject, useEffect, useRef, useState } from "react";
import { readVisualMessage } from "../../shared/frame-messages";
import { RecentlyUsed } from "../../shared/recently-used";
import type { VisualItem } from "../../shared/transcript";
import { CARD_FRAME, visualUrl } from "../../shared/visual";
import { SandboxFrame } from "../content/SandboxFrame";
import { useT } from "../i18n";
import { requestPane } from "../pane-keyboard";
import { Button, Dialog, ErrorLine, IconButton, useReport } from "../ui";
import { Sheet } from "./Sheet";
import "./VisualCard.css";

const START_HEIGHT = 160;
/**
 * With `CARD_HEIGHT`, the limits for what a page in a card may ask for: 10 becomes 40, and 2000
 * becomes 720.
 */
const SMALLEST_HEIGHT = 40;
const CARD_HEIGHT = 720;
/** How long a page that comes back may take to build itself up to its old height. */
const REBUILD_MS = 600;
/** A card that moves further than this between two looks is being scrolled past, not read. */
const READING_PIXELS = 100;
/**
 * With `READING_PIXELS` this puts the limit at about 1000 pixels a second.
 */
const LOOK_MS = 100;

interface Reported {
  readonly height: number;
  readonly error: string | null;
}

/**
 * Compared by identity: any other object means that the page has reported something. Changes
 * therefore have to make a new object and never write to this one.
 */
const UNREPORTED: Reported = { height: START_HEIGHT, error: null };

/** By address. A card leaves the page when it is far from the screen, and has to come back as tall as it went. */
const lastReported = new RecentlyUsed<Reported>(1000);

/**
 * The card and the large dialog each mount their own frame for the same address, so the page runs
 * twice while the dialog is open. Reloading remounts only the frame in the card.
 */
export const VisualCard = memo(function VisualCard({ sessionId, item }: { sessionId: string; item: VisualItem }) {
  const t = useT();
  const report = useReport();
  const [reloads, setReloads] = useState(0);
  const [large, setLarge] = useState(false);
  const { title } = item;
  const address = visualUrl(sessionId, item.id);
  const close = () => setLarge(false);

  // The entry has to go before the new frame mounts, or that would start with the old height and
  // the old error. The count is part of the frame's `key`, which is what forces the remount.
  function reload(): void {
    lastReported.delete(address);
    setReloads(reloads + 1);
  }

  function putOnCanvas(): void {
    requestPane("design.putVisual", { sessionId, itemId: item.id }).catch(report);
  }

  return (
    <Sheet
      label={t("visual.card", { title })}
      mark={
        <span className="sheet-extension" aria-hidden>
          html
        </span>
      }
      title={title}
      end={
        <>
          <IconButton label={t("visual.putOnCanvas")} icon={<Palette />} onClick={putOnCanvas} />
          <IconButton label={t("visual.reload")} icon={<RotateCw />} onClick={reload} />
          <IconButton label={t("visual.open")} icon={<Maximize2 />} onClick={() => setLarge(true)} />
        </>
      }
    >
      <VisualFrame key={`${address} ${reloads}`} address={address} title={title} maxHeight={CARD_HEIGHT} />
      {large && (
        <Dialog
          large
          className="visual-card-large"
          title={title}
          footer={
            <Button variant="primary" data-autofocus onClick={close}>
              {t("common.close")}
            </Button>
          }
          onClose={close}
        >
          <VisualFrame address={address} title={title} maxHeight={null} onEscape={close} />
        </Dialog>
      )}
    </Sheet>
  );
});

interface VisualFrameProps {
  readonly address: string;
  readonly title: string;
  /** Null: it fills its box. */
  readonly maxHeight: number | null;
  readonly onEscape?: () => void;
}

/**
 * Works in two ways. With a `maxHeight` it follows the height that the page reports, remembers it
 * and waits for scrolling to slow down. With null it loads at once, fills its box and neither
 * reads nor writes `lastReported`.
 */
function VisualFrame({ address, title, maxHeight, onEscape }: VisualFrameProps) {
  const t = useT();
  const fills = maxHeight === null;
  // Read only on mounting, which is why another address needs another `key`.
  const [reported, setReported] = useState(() => (!fills && lastReported.get(address)) || UNREPORTED);
  // Stored while rendering, so the last report is already there when the card leaves the page.
  if (!fills && reported !== UNREPORTED) lastReported.set(address, reported);
  const box = useRef<HTMLDivElement>(null);
  const slowed = useSlowedDown(box);
  // True only for a frame that came back with a remembered report; a first load may shrink at
  // once.
  const rebuilding = useRef(reported !== UNREPORTED);
  const shrinking = useRef<number>(undefined);

  // The first height that is applied ends the rebuilding, and later ones take effect without
  // delay. An equal height returns the same object, so React has nothing to draw.
  function resize(height: number): void {
    rebuilding.current = false;
    setReported((known) => (known.height === height ? known : { ...known, height }));
  }

  function onMessage(data: unknown): void {
    const message = readVisualMessage(data);
    if (message?.kind === "escape") onEscape?.();
    if (message?.kind === "error") setReported((known) => ({ ...known, error: message.message }));
    if (message?.kind !== "height" || fills) return;
    const height = Math.max(SMALLEST_HEIGHT, Math.min(message.height, maxHeight));
    // A newer height replaces a shrink that still waits, so only the latest one counts.
    clearTimeout(shrinking.current);
    // A page remembered at 500 that reports 120 keeps 500 for now. If 480 follows, the wait starts
    // again with 480; if 520 follows, it applies at once. This keeps the content below from
    // jumping up and down.
    if (rebuilding.current && height < reported.height)
      shrinking.current = window.setTimeout(resize, REBUILD_MS, height);
    else resize(height);
  }

  // In a card the box has its height before the frame is in it, so the frame's arrival moves
  // nothing.
  return (
    <div className="visual-card-page">
      <div ref={box} className="visual-card-box" style={fills ? undefined : { height: reported.height }}>
        {(fills || slowed) && (
          <SandboxFrame
            address={address}
            title={title}
            name={fills ? undefined : CARD_FRAME}
            tabIndex={0}
            onMessage={onMessage}
          />
        )}
      </div>
      <ErrorLine text={reported.error !== null ? t("visual.error", { message: reported.error }) : null} />
    </div>
  );
}

/** Whether the element has been still, or slow, once. Each page starts a process, which one that flies by is not worth. */
function useSlowedDown(element: RefObject<HTMLElement | null>): boolean {
  const [slowed, setSlowed] = useState(false);
  useEffect(() => {
    // Every comparison with NaN is false, so the first look never counts as slow and at least two
    // are needed.
    let last = Number.NaN;
    let timer: number | undefined;
    let frame = requestAnimationFrame(look);
    function look(): void {
      const top = element.current?.getBoundingClientRect().top ?? 0;
      // From 900 to 500 is 400 pixels, so it looks again; from 500 to 460 is 40, which settles it
      // and ends the looking.
      if (Math.abs(top - last) < READING_PIXELS) setSlowed(true);
      else timer = window.setTimeout(() => (frame = requestAnimationFrame(look)), LOOK_MS);
      last = top;
    }
    // Either a timer or a frame may be pending, as each starts the other, so both are cancelled.
    return () => {
      clearTimeout(timer);
      cancelAnimationFrame(frame);
    };
  }, [element]);
  return slowed;
}
