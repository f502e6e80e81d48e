import { useId } from "react";
import { LOGO_LAYERS, LOGO_SPACE, logoScale } from "../../shared/logo";
import "./Logo.css";

function LogoSymbol({ size }: { size: number }) {
  const id = useId();
  const centre = LOGO_SPACE / 2;
  return (
    <svg
      className="ui-logo-symbol"
      width={size}
      height={size}
      viewBox={`0 0 ${LOGO_SPACE} ${LOGO_SPACE}`}
      aria-hidden="true"
    >
      <g transform={`translate(${centre} ${centre}) scale(${logoScale(size)}) translate(${-centre} ${-centre})`}>
        {LOGO_LAYERS.map(({ name, outline, from, to, stops }) => (
          <g key={name}>
            <linearGradient
              id={`${id}-${name}`}
              gradientUnits="userSpaceOnUse"
              x1={from[0]}
              y1={from[1]}
              x2={to[0]}
              y2={to[1]}
            >
              {stops.map(({ at, color, opacity }) => (
                <stop key={at} offset={at} stopColor={color} stopOpacity={opacity} />
              ))}
            </linearGradient>
            <polygon points={outline.join(" ")} fill={`url(#${id}-${name})`} />
          </g>
        ))}
      </g>
    </svg>
  );
}

/** The symbol with the name beside it, in the colour of the text around. */
export function LogoLockup({ height }: { height: number }) {
  return (
    <span className="ui-logo" role="img" aria-label="Tolvan" style={{ fontSize: Math.round(height * 0.73) }}>
      <LogoSymbol size={height} />
      Tolvan
    </span>
  );
}
