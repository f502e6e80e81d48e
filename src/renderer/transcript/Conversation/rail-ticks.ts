// How the user's messages are spread over the rail.

const TICK_GAP = 12;
const TICK_MIN_GAP = 5;
/** The part of the rail's height that stays free. */
const TICK_SLACK = 40;

/** Stands for the messages `first` to `last`; `top` is its centre. */
export interface RailTick {
  readonly first: number;
  readonly last: number;
  readonly top: number;
}

export function ticksFor(count: number, height: number): { ticks: RailTick[]; gap: number } {
  const room = Math.max(0, height - TICK_SLACK);
  const slots = Math.max(1, Math.min(count, Math.floor(room / TICK_MIN_GAP) + 1));
  const gap = slots === 1 ? 0 : Math.min(TICK_GAP, room / (slots - 1));
  const start = (height - (slots - 1) * gap) / 2;
  const ticks = Array.from({ length: slots }, (_, slot) => ({
    first: Math.floor((slot * count) / slots),
    last: Math.floor(((slot + 1) * count) / slots) - 1,
    top: start + slot * gap,
  }));
  return { ticks, gap };
}
