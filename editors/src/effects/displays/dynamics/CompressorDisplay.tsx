/*
 * Draws the transfer curve with the present sound as a dot on the same axes, and the recent gain
 * reduction rising from a base line of its own. The curve depends on the settings alone and is
 * kept until one changes; the dot and the history come from the meter readings in the props. The
 * scales hold values outside their range at its ends.
 */
import { useMemo } from "react";
import { BypassHatch, EffectPicture, INK, LINE_WIDTH, LiveDot, strokeOpacity } from "../drawing/EffectPicture.tsx";
import { CUTOFF_RANGE, SpectrumBackground } from "../drawing/EffectSpectrumOverlay.tsx";
import { limit, type Point, pointList, shareOf } from "../drawing/points.ts";
import type { EffectDisplayProps } from "../effectDisplayProps.ts";
import { effectSignalLabel, effectSignalState } from "../feed/effectSignal.ts";
import { type CompressorShape, compressorMakeupDb, compressorReductionDb } from "./compressorCurve.ts";
import type { DynamicsMeterState } from "./dynamicsMeter.ts";
import { HISTORY_LEFT, HISTORY_RIGHT, MeterHistory } from "./MeterHistory.tsx";

const [WIDTH, HEIGHT] = [136, 74];
const LOWEST_DB = -48;
const POINTS = 48;
const REDUCTION_BASE_Y = 72;

const inputX = (db: number) => 4 + shareOf(db, LOWEST_DB, 0) * 128;
/**
 * Reaching to +6 dB leaves room for makeup gain above full scale: -48 gives 70, 0 gives about 11.3
 * and 6 gives 4.
 */
const outputY = (db: number) => 70 - shareOf(db, LOWEST_DB, 6) * 66;
const reductionY = (db: number) => REDUCTION_BASE_Y - shareOf(db, 0, 20) * 62;

const UNITY = `M${inputX(LOWEST_DB)} ${outputY(LOWEST_DB)}L${inputX(0)} ${outputY(0)}`;

export interface CompressorDisplayProps
  extends EffectDisplayProps,
    CompressorShape,
    Omit<DynamicsMeterState, "inputHistory"> {}

/** What comes out for what goes in, where the sound is on that curve, and how much it was held back. */
export function CompressorDisplay(props: CompressorDisplayProps) {
  const { trackId, accentColor, enabled, live, inputDb, gainReductionDb, grHistory } = props;
  const { thresholdDb, ratio, kneeDb, makeupDb, autoMakeup } = props;
  const state = effectSignalState(enabled, live);
  // A live meter brings new props with each step, so the memo depends on the five settings and not
  // on `props`; otherwise all 48 points would be worked out again each time.
  const { makeup, curve } = useMemo(() => {
    const shape = { thresholdDb, ratio, kneeDb, makeupDb, autoMakeup };
    return { makeup: compressorMakeupDb(shape), curve: transferCurve(shape) };
  }, [thresholdDb, ratio, kneeDb, makeupDb, autoMakeup]);
  // Limited before the reduction is taken off. The dot uses the measured reduction, not the
  // curve's, so it can stand beside the line while the two differ.
  const input = Number.isFinite(inputDb) ? limit(inputDb, LOWEST_DB, 0) : LOWEST_DB;
  const opacity = strokeOpacity(enabled);
  return (
    <EffectPicture
      width={WIDTH}
      height={HEIGHT}
      accentColor={accentColor}
      label={`Compressor ${effectSignalLabel(state)}`}
    >
      <SpectrumBackground
        trackId={trackId}
        enabled={enabled}
        kind="compressor"
        range={CUTOFF_RANGE}
        width={WIDTH}
        height={HEIGHT}
      />
      {!enabled && <BypassHatch width={WIDTH} height={HEIGHT} />}
      <path d={UNITY} stroke={INK} strokeDasharray="3 3" opacity={0.08} />
      <polyline points={curve} stroke="currentColor" strokeWidth={LINE_WIDTH} strokeLinecap="round" opacity={opacity} />
      {state === "live" && <LiveDot x={inputX(input)} y={outputY(input - Math.max(0, gainReductionDb) + makeup)} />}
      <path d={`M${HISTORY_LEFT} ${REDUCTION_BASE_Y}H${HISTORY_RIGHT}`} stroke={INK} opacity={0.08} />
      <MeterHistory
        history={grHistory}
        toY={reductionY}
        baseY={REDUCTION_BASE_Y}
        areaOpacity={enabled ? 0.22 : 0.08}
        line={{ opacity, width: 1.5 }}
      />
    </EffectPicture>
  );
}

function transferCurve(shape: CompressorShape): string {
  const makeup = compressorMakeupDb(shape);
  return pointList(
    Array.from({ length: POINTS }, (_, index): Point => {
      // Dividing by 47 puts both ends on the curve: index 0 gives -48 dB, index 47 gives 0.
      const db = LOWEST_DB * (1 - index / (POINTS - 1));
      // With threshold -18, ratio 4, no knee and no makeup, 0 dB loses 18 * 0.75 = 13.5 and lands
      // at y 27.8.
      return [inputX(db), outputY(db - compressorReductionDb(db, shape) + makeup)];
    }),
  );
}
