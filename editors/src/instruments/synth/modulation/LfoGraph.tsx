/*
 * Draws the LFO's curve as SVG with a dot for its present place. The shape props set the curve,
 * and `live` moves only the dot, which is an HTML element above the SVG because the SVG is
 * stretched to fit and would distort it.
 */
import { useMemo } from "react";
import { LFO_VIEW, type LfoShape, lfoLivePoint, lfoPath } from "./lfoShape.ts";

export interface LfoLive {
  /** From 0 to 1. */
  readonly phase: number;
  /** From -1 to 1. */
  readonly value: number;
}

interface LfoGraphProps extends LfoShape {
  readonly enabled: boolean;
  readonly live: LfoLive | null;
}

/** The course of an LFO from the start of a note. */
export function LfoGraph({ enabled, live, waveform, rateHz, phaseDeg, fadeInMs }: LfoGraphProps) {
  // Keeps the same object while its four fields stay equal, so the path is not computed again each
  // time `live` changes.
  const shape = useMemo(() => ({ waveform, rateHz, phaseDeg, fadeInMs }), [waveform, rateHz, phaseDeg, fadeInMs]);
  const path = useMemo(() => lfoPath(shape), [shape]);
  const { width, height } = LFO_VIEW;
  // No dot for an LFO that is off or has no report yet.
  const point = enabled && live ? lfoLivePoint(shape, live.phase, live.value) : null;
  return (
    <div className="sound-graph" data-testid="synth-lfo-graph">
      <svg viewBox={`0 0 ${width} ${height}`} preserveAspectRatio="none" aria-hidden="true">
        {[0.25, 0.5, 0.75].map((share) => (
          <path key={share} className="grid" d={`M${share * width} 0V${height}M0 ${share * height}H${width}`} />
        ))}
        <path className="grid base" d={`M0 ${height / 2}H${width}`} />
        <path d={path} opacity={enabled ? 1 : 0.5} />
      </svg>
      {point && (
        <i
          className="graph-live"
          data-testid="synth-lfo-live"
          style={{ left: `${point.left}%`, top: `${point.top}%` }}
        />
      )}
    </div>
  );
}
