// Lets an output that arrives in thousands of pieces be told at most ten times a second.

const PAUSE_MS = 100;

/** Limits how often a change is told. `request` tells at once after a quiet time, else when the pause is over. */
export function throttle(tell: () => void): { request(): void; cancel(): void } {
  let pause: NodeJS.Timeout | undefined;
  let isWanted = false;
  const request = () => {
    isWanted = pause !== undefined;
    if (pause) return;
    pause = setTimeout(() => {
      pause = undefined;
      if (isWanted) request();
    }, PAUSE_MS);
    tell();
  };
  return { request, cancel: () => clearTimeout(pause) };
}
