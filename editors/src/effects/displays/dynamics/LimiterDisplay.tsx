/*
 * Draws the recent input level as an area with a line, the threshold and ceiling as level lines
 * over it, and the gain reduction as a second area. The two histories share the time axis but not
 * the scale: the input rises from -48 dB, the reduction from 0. Readings and limits all arrive as
 * props, so nothing is kept here between renders.
 */
import { BypassHatch, EffectPicture, INK, LiveDot, strokeOpacity } from "../drawing/EffectPicture.tsx";
import { CUTOFF_RANGE, SpectrumBackground } from "../drawing/EffectSpectrumOverlay.tsx";
import { shareOf } from "../drawing/points.ts";
import type { EffectDisplayProps } from "../effectDisplayProps.ts";
import { effectSignalLabel, effectSignalState } from "../feed/effectSignal.ts";
import type { DynamicsMeterState } from "./dynamicsMeter.ts";
import { HISTORY_LEFT, HISTORY_RIGHT, MeterHistory } from "./MeterHistory.tsx";

const [WIDTH, HEIGHT] = [136, 74];
/** Nearer to the threshold, the ceiling's line would only blur it. */
const LINES_APART_DB = 0.5;

/**
 * The input history's `baseY` repeats this 70, so the two must change together. -48 dB gives 70,
 * -6 gives 12.25, and 0 or more stays at 4.
 */
const levelY = (db: number) => 70 - shareOf(db, -48, 0) * 66;
/**
 * Its 72 is likewise the base of the reduction's area. 3 dB rises to 57; 12 or more stays at 12.
 */
const reductionY = (db: number) => 72 - shareOf(db, 0, 12) * 60;

export interface LimiterDisplayProps extends EffectDisplayProps, Omit<DynamicsMeterState, "gainReductionDb"> {
  readonly thresholdDb: number;
  /**
   * Gets its dashed line only when more than 0.5 dB from the threshold: -1 against -1.5 shows the
   * threshold alone.
   */
  readonly ceilingDb: number;
}

/** How loud the sound came in, under the line that it may not cross. */
export function LimiterDisplay(props: LimiterDisplayProps) {
  const { trackId, accentColor, enabled, live, inputDb, inputHistory, grHistory, thresholdDb, ceilingDb } = props;
  const state = effectSignalState(enabled, live);
  const levelLine = (db: number) => `M${HISTORY_LEFT} ${levelY(db)}H${HISTORY_RIGHT}`;
  return (
    <EffectPicture
      width={WIDTH}
      height={HEIGHT}
      accentColor={enabled ? accentColor : "var(--agent-text-3)"}
      label={`Limiter ${effectSignalLabel(state)}`}
    >
      <SpectrumBackground
        trackId={trackId}
        enabled={enabled}
        kind="limiter"
        range={CUTOFF_RANGE}
        width={WIDTH}
        height={HEIGHT}
      />
      {!enabled && <BypassHatch width={WIDTH} height={HEIGHT} />}
      <MeterHistory
        history={inputHistory}
        toY={levelY}
        baseY={70}
        areaOpacity={enabled ? 0.16 : 0.06}
        line={{ opacity: strokeOpacity(enabled) }}
      />
      <path d={levelLine(thresholdDb)} stroke={INK} strokeWidth={2} opacity={enabled ? 0.85 : 0.4} />
      {Math.abs(ceilingDb - thresholdDb) > LINES_APART_DB && (
        <path
          d={levelLine(ceilingDb)}
          stroke={INK}
          strokeWidth={1.5}
          strokeDasharray="3 3"
          opacity={enabled ? 0.45 : 0.22}
        />
      )}
      {state === "live" && <LiveDot x={HISTORY_RIGHT} y={levelY(inputDb)} />}
      <MeterHistory history={grHistory} toY={reductionY} baseY={72} areaOpacity={enabled ? 0.28 : 0.1} />
    </EffectPicture>
  );
}
