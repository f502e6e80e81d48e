// Knows a button that counts the seconds down, such as "Resend (59)", from one that counts what is chosen.

const COUNT = /(?<=[(（])\d{1,3}(?=[)）]$)/;
/** One less is also what a selection has after a click. */
const FEWEST_TICKS = 2;

const lastRead = new WeakMap<object, { readonly count: number; readonly at: number }>();
const countdowns = new WeakSet<object>();

/** For the name that a read tells. */
export function noteCount(element: object, name: string): void {
  const [count] = COUNT.exec(name) ?? [];
  if (count) lastRead.set(element, { count: Number(count), at: performance.now() });
}

/** The name, without a number that has gone down by the seconds since the last read. */
export function withoutCountdown(element: object, name: string): string {
  const [count] = COUNT.exec(name) ?? [];
  const before = lastRead.get(element);
  if (!count || !before) return name;
  const ticks = before.count - Number(count);
  const seconds = (performance.now() - before.at) / 1000;
  if (ticks >= FEWEST_TICKS && Math.abs(ticks - seconds) <= 1) countdowns.add(element);
  return countdowns.has(element) ? name.replace(COUNT, "…") : name;
}
