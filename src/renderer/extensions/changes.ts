// Tells this window that packages, resource switches or MCP servers have changed, once the write is done.
import { useEffect, useEffectEvent } from "react";

const listeners = new Set<() => void>();

export function extensionsChanged(): void {
  for (const listener of listeners) listener();
}

export function useExtensionsChanged(onChange: () => void): void {
  const hear = useEffectEvent(onChange);
  useEffect(() => {
    const listener = () => hear();
    listeners.add(listener);
    return () => void listeners.delete(listener);
  }, []);
}
