import type { Translate } from "../../shared/strings";

type Unit = "tokens" | "turn" | "turns" | "min";

/** What a goal has used, as the agent's status line tells it ("1.2m / 30.0m tokens · 4 turns"), in the user's language. */
export function goalMeters(meters: string, t: Translate): string {
  return meters.replace(/\b(?:tokens|turns?|min)\b/g, (unit) => t(`goal.used.${unit as Unit}`));
}
