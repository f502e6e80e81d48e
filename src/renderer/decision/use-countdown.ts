import { useEffect, useEffectEvent, useState } from "react";

const TICK_MS = 250;

/**
 * Counts `seconds` down (null: not at all) and then calls `done`, but stands still while the element that is given
 * `panel` has the pointer or the focus. Other `seconds` start it anew.
 */
export function useCountdown(seconds: number | null, done: (seconds: number) => void) {
  const [count, setCount] = useState({ seconds, spent: 0 });
  if (count.seconds !== seconds) setCount({ seconds, spent: 0 });
  const [pointed, setPointed] = useState(false);
  const [focused, setFocused] = useState(false);
  const paused = pointed || focused;
  const left = seconds === null ? null : Math.max(0, Math.ceil(seconds - count.spent / 1000));
  const running = Boolean(left) && !paused;

  useEffect(() => {
    if (!running) return;
    // By the clock, not by ticks: the timers of a hidden window run late.
    let last = Date.now();
    const timer = setInterval(() => {
      const passed = Date.now() - last;
      last += passed;
      setCount((before) => ({ ...before, spent: before.spent + passed }));
    }, TICK_MS);
    return () => clearInterval(timer);
  }, [running]);

  const finish = useEffectEvent(done);
  useEffect(() => {
    if (left === 0 && seconds !== null) finish(seconds);
  }, [left, seconds]);

  const panel = {
    onPointerEnter: () => setPointed(true),
    onPointerLeave: () => setPointed(false),
    onFocus: () => setFocused(true),
    onBlur: () => setFocused(false),
  };
  return { left, paused, panel };
}
