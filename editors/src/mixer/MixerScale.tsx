/*
 * Draws a scale's marks where its own `positionOf` puts them, turned over because `top` counts
 * downwards: position 0.75 lies 25% from the top. Screen readers skip it.
 */
import "./mixer.css";
import type { MeterScale } from "./meters/meterScales.ts";

/** The levels beside the faders, in line with them. */
export function MixerScale({ scale, className = "" }: { scale: MeterScale; className?: string }) {
  return (
    <div className={`mixer-scale ${className}`} aria-hidden="true" data-mixer-scale="">
      <div>
        {scale.marks.map(({ db, label }) => (
          <span
            key={db}
            style={{ top: `${(1 - scale.positionOf(db)) * 100}%` }}
            data-mixer-scale-mark={db}
            data-mixer-scale-zero={db === 0 || undefined}
          >
            {label}
          </span>
        ))}
      </div>
    </div>
  );
}
