import { useEffect, useEffectEvent, useState } from "react";

/**
 * Asks once `ask` (keep it in `useMemo`) has stayed the same for the delay. The last answer stays until the next one
 * has come; null before the first, and while there is nothing to ask.
 */
export function useSearch<Found>(
  ask: (() => Promise<Found>) | null,
  delayMs: number,
  onFailure: (failure: unknown) => void,
): Found | null {
  const [found, setFound] = useState<Found | null>(null);
  if (!ask && found !== null) setFound(null);
  const fail = useEffectEvent(onFailure);
  useEffect(() => {
    if (!ask) return;
    let wanted = true;
    const timer = setTimeout(() => {
      ask().then(
        (answer) => wanted && setFound(answer),
        (failure: unknown) => wanted && fail(failure),
      );
    }, delayMs);
    return () => {
      wanted = false;
      clearTimeout(timer);
    };
  }, [ask, delayMs]);
  return found;
}
