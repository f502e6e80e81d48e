/*
 * Draws the logo as inline SVG, either the symbol alone or the symbol with its letters. Both go
 * through SymbolShapes, which paints each shape of COLOR with its own gradient; the callers differ
 * in the transform they pass.
 */
import { useId } from "react";
import { COLOR, LOGO_SPACE, pathData, SMALL } from "../../shared/logo";
import { OPEN_LETTERS, SOLID_LETTERS } from "./wordmark";
import "./Logo.css";

const CENTRE = LOGO_SPACE / 2;
/**
 * Applied from right to left: the centre moves to the origin, the scaling happens there, and the
 * centre moves back to its place.
 */
const ENLARGED = `translate(${CENTRE} ${CENTRE}) scale(${SMALL}) translate(${-CENTRE} ${-CENTRE})`;
const SMALL_BELOW = 48;
const LOCKUP = { width: 744, height: 208 };

export function LogoSymbol({ size }: { size: number }) {
  return (
    <svg
      className="ui-logo-symbol"
      width={size}
      height={size}
      viewBox={`0 0 ${LOGO_SPACE} ${LOGO_SPACE}`}
      aria-hidden="true"
    >
      <SymbolShapes transform={size < SMALL_BELOW ? ENLARGED : undefined} />
    </svg>
  );
}

/** The symbol with the name beside it, in the colour of the text around. */
export function LogoLockup({ height }: { height: number }) {
  // The width keeps the ratio of the view box: a height of 104 gives 372.
  return (
    <svg
      className="ui-logo"
      role="img"
      aria-label="Tolvan"
      width={(height * LOCKUP.width) / LOCKUP.height}
      height={height}
      viewBox={`0 0 ${LOCKUP.width} ${LOCKUP.height}`}
      fill="currentColor"
    >
      <SymbolShapes transform="translate(-44 -24)" />
      <path d={SOLID_LETTERS} />
      <path d={OPEN_LETTERS} fillRule="evenodd" />
    </svg>
  );
}

function SymbolShapes({ transform }: { transform: string | undefined }) {
  // Ids count for the whole page: without a prefix of its own, a second logo's fills would point
  // at the first one's gradients.
  const id = useId();
  return (
    <g transform={transform}>
      {COLOR.map(({ name, path, paint: { from, to, stops } }) => (
        <g key={name}>
          <linearGradient
            id={`${id}-${name}`}
            gradientUnits="userSpaceOnUse"
            x1={from[0]}
            y1={from[1]}
            x2={to[0]}
            y2={to[1]}
          >
            {stops.map(([offset, color]) => (
              <stop key={offset} offset={offset} stopColor={`rgba(${color})`} />
            ))}
          </linearGradient>
          <path d={pathData(path)} fill={`url(#${id}-${name})`} />
        </g>
      ))}
    </g>
  );
}
