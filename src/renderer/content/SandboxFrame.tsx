// A page that the agent wrote, in a frame that may run scripts and nothing else.
import { engineAddress } from "desktop-shell/addresses";
import {
  type ComponentProps,
  type RefObject,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useRef,
  useState,
} from "react";
import { useT } from "../i18n";
import { ErrorLine } from "../ui";
import "./SandboxFrame.css";

/** The part of the window's time that one page's messages may take, each counted as a millisecond at least. */
const TIME_SHARE = 0.5;
/** How far a page may get ahead of its share. */
const LARGEST_DEBT_MS = 1000;

interface SandboxFrameProps extends Omit<ComponentProps<"iframe">, "src" | "sandbox"> {
  readonly address: string;
  readonly title: string;
  /** Gets whatever this frame's own page posts, unchecked. */
  readonly onMessage: (data: unknown) => void;
}

/** The page has a process of its own, but its messages are read in the window's: one that floods it is stopped. */
export function SandboxFrame({ address, title, onMessage, onLoad, ref, ...rest }: SandboxFrameProps) {
  const t = useT();
  const frame = useRef<HTMLIFrameElement>(null);
  const [stopped, setStopped] = useState(false);
  useImperativeHandle<HTMLIFrameElement | null, HTMLIFrameElement | null>(ref, () => frame.current);
  const take = useEffectEvent(onMessage);
  useEffect(() => {
    /** When its share will have paid for its messages so far. */
    let paidAt = 0;
    function listener(event: MessageEvent): void {
      if (event.source === null || event.source !== frame.current?.contentWindow) return;
      const start = performance.now();
      // Only here is the message unpacked, which takes long for a large one.
      take(event.data);
      const end = performance.now();
      paidAt = Math.max(paidAt, start) + Math.max(1, end - start) / TIME_SHARE;
      if ((paidAt - end) * TIME_SHARE <= LARGEST_DEBT_MS) return;
      window.removeEventListener("message", listener);
      setStopped(true);
    }
    window.addEventListener("message", listener);
    return () => window.removeEventListener("message", listener);
  }, []);
  const keepClick = useEarlyClick(frame);
  if (stopped) return <ErrorLine className="sandbox-stopped" text={t("visual.stopped")} />;
  return (
    <iframe
      ref={frame}
      title={title}
      sandbox="allow-scripts"
      src={engineAddress(address)}
      onLoad={(event) => {
        keepClick();
        onLoad?.(event);
      }}
      {...rest}
    />
  );
}

/** A click into a page that has yet to come is forgotten by the engine. Gives what hands the page its keys then. */
function useEarlyClick(frame: RefObject<HTMLIFrameElement | null>): () => void {
  const clicked = useRef(false);
  useEffect(() => {
    const listening = new AbortController();
    const { signal } = listening;
    const note = (isClicked: boolean) => {
      clicked.current = isClicked;
    };
    // All that a window hears of a click into a frame.
    window.addEventListener("blur", () => note(document.activeElement === frame.current), { signal });
    // Else a page that loads itself again would take the keys back.
    window.addEventListener("pointerdown", () => note(false), { capture: true, signal });
    return () => listening.abort();
  }, [frame]);
  return () => {
    if (clicked.current && document.activeElement === document.body) frame.current?.contentWindow?.focus();
  };
}
