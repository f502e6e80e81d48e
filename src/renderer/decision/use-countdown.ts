import { useEffect, useEffectEvent, useState } from "react";

const TICK_MS = 250;

/**
 * Counts `seconds` down (null: not at all) and then calls `done`, but stands still while the element that is given
 * `panel` has the pointer or the focus. Other `seconds` start it anew. Each window that shows what `name` stands for
 * counts by itself, and starts anew at the end while the count stands still in another, or when `done` is refused: the
 * user is answering there.
 */
export function useCountdown(name: string, seconds: number | null, done: (seconds: number) => Promise<unknown>) {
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

  const still = seconds === null || paused;
  useEffect(() => {
    if (!still) return;
    let release = () => {};
    const released = new Promise<void>((resolve) => {
      release = resolve;
    });
    // A lock also goes with its window.
    navigator.locks.request(name, { mode: "shared" }, () => released).catch(console.error);
    return () => release();
  }, [name, still]);

  const finish = useEffectEvent(done);
  useEffect(() => {
    if (left !== 0 || seconds === null) return;
    const restart = () => setCount({ seconds, spent: 0 });
    const end = (free: Lock | null) => (free ? finish(seconds).catch(restart) : restart());
    navigator.locks.request(name, { ifAvailable: true }, end).catch(console.error);
  }, [name, left, seconds]);

  const panel = {
    // Not by its entering: the panel may appear below a pointer that rests, which React does not tell of.
    onPointerMove: () => setPointed(true),
    onPointerLeave: () => setPointed(false),
    onFocus: () => setFocused(true),
    onBlur: () => setFocused(false),
  };
  return { left, paused, panel };
}
