// A page that the agent wrote, in a frame that may run scripts and nothing else.
import { engineAddress } from "desktop-shell/addresses";
import { type ComponentProps, useEffect, useEffectEvent, useImperativeHandle, useRef } from "react";

interface SandboxFrameProps extends Omit<ComponentProps<"iframe">, "src" | "sandbox"> {
  readonly address: string;
  readonly title: string;
  /** Gets whatever this frame's own page posts, unchecked. */
  readonly onMessage: (data: unknown) => void;
}

export function SandboxFrame({ address, title, onMessage, ref, ...rest }: SandboxFrameProps) {
  const frame = useRef<HTMLIFrameElement>(null);
  useImperativeHandle<HTMLIFrameElement | null, HTMLIFrameElement | null>(ref, () => frame.current);
  const take = useEffectEvent(({ source, data }: MessageEvent) => {
    if (source !== null && source === frame.current?.contentWindow) onMessage(data);
  });
  useEffect(() => {
    const listener = (event: MessageEvent) => take(event);
    window.addEventListener("message", listener);
    return () => window.removeEventListener("message", listener);
  }, []);
  return <iframe ref={frame} title={title} sandbox="allow-scripts" src={engineAddress(address)} {...rest} />;
}
