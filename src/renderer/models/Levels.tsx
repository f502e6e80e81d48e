/*
 * Renders one toggle button per thinking level inside a labelled fieldset. It keeps no state: the
 * caller's `pressed` decides which buttons look pressed, and a press only calls `onPress`, so
 * nothing changes until the caller passes a new `pressed`.
 */
import type { ThinkingLevel } from "../../shared/models";
import { useT } from "../i18n";
import { THINKING_KEYS } from "./model-text";
import "./Levels.css";

interface LevelsProps {
  readonly label: string;
  readonly levels: readonly ThinkingLevel[];
  readonly pressed: readonly ThinkingLevel[];
  readonly onPress: (level: ThinkingLevel) => void;
}

/** Thinking levels as small buttons that wrap. */
export function Levels({ label, levels, pressed, onPress }: LevelsProps) {
  const t = useT();
  return (
    <fieldset className="levels" aria-label={label}>
      {levels.map((level) => (
        <button key={level} type="button" aria-pressed={pressed.includes(level)} onClick={() => onPress(level)}>
          {t(THINKING_KEYS[level])}
        </button>
      ))}
    </fieldset>
  );
}
