/**
 * Hears an event after all of the page's own listeners, unless they prevented it. A listener that is added once the
 * event is on its way comes last; there is one at each stop, since the page may end the event's way at any of them.
 */
export function afterThePage<Type extends keyof WindowEventMap>(
  type: Type,
  listener: (event: WindowEventMap[Type]) => void,
): void {
  addEventListener(
    type,
    (event) => {
      const over = new AbortController();
      const atStop = (last: boolean) => (passing: Event) => {
        if (passing !== event || !(last || event.cancelBubble)) return;
        over.abort();
        if (!event.defaultPrevented) listener(event);
      };
      for (const stop of event.composedPath()) {
        stop.addEventListener(type, atStop(false), { capture: true, signal: over.signal });
        stop.addEventListener(type, atStop(stop === window), { signal: over.signal });
      }
      setTimeout(() => over.abort());
    },
    true,
  );
}
