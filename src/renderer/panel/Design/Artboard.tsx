// One viewport of a prototype or one slide of a deck: its page while it is live, else a picture of it.

import { type KeyboardEvent, memo, type PointerEvent, useEffect, useEffectEvent, useRef, useState } from "react";
import { DESIGN_MESSAGE_TAG, type DesignTheme, designUrl } from "../../../shared/design";
import { type PickedElement, readDesignMessage, type WheelTurn } from "../../../shared/frame-messages";
import { SandboxFrame } from "../../content/SandboxFrame";
import { useT } from "../../i18n";
import { RequestFailure, request } from "../../request";
import { Badge, useReport } from "../../ui";
import type { Pick } from "./draft";
import { boardName, boardParams, type PlacedBoard } from "./layout";
import "./Artboard.css";

/**
 * Draws one board at its place on the canvas, with a label to drag or focus and a page beneath it.
 * A live board runs in a sandboxed frame, whose messages come back as calls on the shared events
 * object; any other board asks for a snapshot and shows that. Both hang on the address: a new one
 * remounts the frame, clears the script error and makes the picture out of date.
 */
const DESIGN_GONE = "There is no design";

export interface ArtboardEvents {
  /**
   * The page reports its own height. A snapshot's height is scaled to the board's width: a picture
   * of 800 by 1200 on a board 400 wide gives 400 * 1200 / 800 = 600.
   */
  onHeight(board: PlacedBoard, height: number, source: "page" | "snapshot"): void;
  onPicked(pick: Pick): void;
  /** Its picture was pressed to comment on it. */
  onApproach(board: PlacedBoard, press: PointerEvent): void;
  /** The keyboard has come to its label. */
  onReached(board: PlacedBoard): void;
  onWheel(board: PlacedBoard, turn: WheelTurn): void;
  onDrag(board: PlacedBoard, press: PointerEvent<HTMLElement>): void;
  onLabelKey(board: PlacedBoard, event: KeyboardEvent<HTMLElement>): void;
}

interface ArtboardProps {
  readonly sessionId: string;
  readonly token: string;
  readonly board: PlacedBoard;
  readonly theme: DesignTheme;
  readonly live: boolean;
  /** Null out of sight, so that zooming costs only what shows. */
  readonly zoom: number | null;
  readonly selected: boolean;
  readonly picking: boolean;
  /** The box of the element that is being commented on. */
  readonly aim: PickedElement["box"] | null;
  readonly events: ArtboardEvents;
}

export const Artboard = memo(function Artboard(props: ArtboardProps) {
  const { token, board, theme, live, zoom, picking, selected, aim, events } = props;
  const t = useT();
  const label = boardName(board, t);
  // Made from the theme and the design's hash too, so a change of either counts as another page.
  const address = designUrl(token, board.board, theme, board.design.hash);
  const [failure, setFailure] = useState<{ readonly address: string; readonly message: string } | null>(null);
  // Set while rendering, so that React renders again before the badge of the former page can show.
  if (failure && failure.address !== address) setFailure(null);
  const image = useSnapshot(props, address);
  // A board out of sight falls back to 1, so its style stays equal from one zoom step to the next.
  const style = { left: board.x, top: board.y, width: board.width, height: board.height, "--zoom": zoom ?? 1 };

  return (
    <div className="artboard" data-selected={selected || undefined} data-theme={theme} style={style}>
      <button
        type="button"
        className="artboard-label"
        aria-current={selected}
        data-tip={t("design.drag")}
        tabIndex={selected ? 0 : -1}
        onPointerDown={(press) => events.onDrag(board, press)}
        onKeyDown={(event) => events.onLabelKey(board, event)}
        onKeyUp={({ key }) => key === "Tab" && events.onReached(board)}
        // Without a pointer, as a screen reader presses it.
        onClick={({ detail }) => detail === 0 && events.onReached(board)}
      >
        <span className="cut">{label}</span>
        {failure && (
          <Badge tone="err" data-tip={failure.message}>
            {t("design.scriptError")}
          </Badge>
        )}
      </button>
      <div
        className="artboard-page"
        // Only a live page tells what was picked.
        onPointerDown={(press) => picking && !live && events.onApproach(board, press)}
      >
        {live && (
          <LivePage
            key={address}
            {...props}
            address={address}
            label={label}
            onError={(message) => setFailure({ address, message })}
          />
        )}
        {image && (
          <img
            src={image}
            alt=""
            draggable={false}
            onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) =>
              events.onHeight(board, Math.round((board.width * naturalHeight) / naturalWidth), "snapshot")
            }
          />
        )}
        {aim && (
          <i className="artboard-aim" style={{ left: aim.x, top: aim.y, width: aim.width, height: aim.height }} />
        )}
      </div>
    </div>
  );
});

interface LivePageProps extends ArtboardProps {
  readonly address: string;
  readonly label: string;
  readonly onError: (message: string) => void;
}

function LivePage({ address, label, board, selected, picking, events, onError }: LivePageProps) {
  const frame = useRef<HTMLIFrameElement>(null);
  // Made once for each mount and given to the frame as its name. A wheel message has to bring it
  // back before it may move the canvas. As the page is keyed by its address, another address gets
  // another proof.
  const [proof] = useState(() => crypto.randomUUID());
  // A count and not a flag: a frame that loads again has lost the picking mode, and the changed
  // number makes the effect send it once more.
  const [loads, setLoads] = useState(0);
  useEffect(() => {
    // Before the first load there is no page to listen, so the mode waits for it.
    if (loads > 0)
      frame.current?.contentWindow?.postMessage({ tag: DESIGN_MESSAGE_TAG, kind: "pick", on: picking }, "*");
  }, [loads, picking]);

  // The design's own scripts can post these too, so a pick and a turn count only when the user can have made them.
  function onMessage(data: unknown): void {
    // Data that is no known message falls through every branch below. A pick that arrives after
    // the mode has ended is dropped as well.
    const message = readDesignMessage(data);
    if (message?.kind === "height") events.onHeight(board, message.height, "page");
    else if (message?.kind === "error") onError(message.message);
    else if (message?.kind === "picked" && picking) events.onPicked({ board, element: message.element });
    else if (message?.kind === "wheel" && message.proof === proof) events.onWheel(board, message);
  }

  return (
    <SandboxFrame
      ref={frame}
      address={address}
      title={label}
      name={proof}
      scrolling="no"
      tabIndex={selected ? 0 : -1}
      data-loaded={loads > 0 || undefined}
      onLoad={() => setLoads(loads + 1)}
      onMessage={onMessage}
    />
  );
}

/** The latest picture, which stays until the next has come. None is asked for while the page itself shows. */
function useSnapshot({ sessionId, board, theme, live }: ArtboardProps, address: string): string | undefined {
  const report = useReport();
  const [shown, setShown] = useState<{ readonly address: string; readonly image: string }>();
  // Null means that nothing is to be asked: the page is live, or the picture shown already belongs
  // to this address. When a page stops being live, its board asks only if its picture is of
  // another address.
  const wanted = live || shown?.address === address ? null : address;
  // Reads the session, board and theme of the latest render without being a dependency, so a board
  // that is merely moved asks for no new picture.
  const ask = useEffectEvent(() => request("design.snapshot", { sessionId, ...boardParams(board), theme }));
  useEffect(() => {
    if (wanted === null) return;
    // Belongs to this one request. The cleanup clears it, so a slow answer for a former address
    // can neither replace a newer picture nor report an error.
    let current = true;
    // An empty answer keeps the old picture. A failure whose sentence starts with DESIGN_GONE
    // stays quiet, because a design can be removed while its picture is on the way; other failures
    // are reported.
    ask().then(
      (image) => current && image && setShown({ address: wanted, image }),
      (error: unknown) =>
        current && !(error instanceof RequestFailure && error.sentence.startsWith(DESIGN_GONE)) && report(error),
    );
    return () => {
      current = false;
    };
  }, [wanted, report]);
  return shown?.image;
}
