/*
 * Draws how a distortion setting bends a signal: input level runs from left to right, output level
 * upwards. `distortionY` is the one source of heights, so the memoised line and the dot that marks
 * the current peak agree. The analyzer supplies the peak and the spectrum behind the line. Tone
 * and wet change only how strongly the line is drawn, not its form.
 */
import { clamp01 } from "@corvane/page/ui";
import { useId, useMemo } from "react";
import { Dot, EffectPicture, LINE_WIDTH, strokeOpacity } from "../drawing/EffectPicture.tsx";
import { EffectSpectrumOverlay, overlayIdOf, TONE_RANGE } from "../drawing/EffectSpectrumOverlay.tsx";
import { type Point, pointList, shareOf } from "../drawing/points.ts";
import type { EffectDisplayProps } from "../effectDisplayProps.ts";
import { effectSignalLabel, effectSignalState } from "../feed/effectSignal.ts";
import { SPECTRUM_FLOOR_DB } from "../feed/effectSpectrum.ts";
import { useEffectAnalyzer } from "../feed/useEffectAnalyzer.ts";

const [WIDTH, HEIGHT] = [136, 74];
const MIDDLE_Y = HEIGHT / 2;
const POINTS = 54;

interface DistortionDisplayProps extends EffectDisplayProps {
  readonly amount: number;
  readonly wet: number;
  /** 0 to 3: soft, atan, hard, diode. */
  readonly curve: number;
  readonly toneHz: number;
}

/** How the distortion bends a wave, and how far into the bend the sound reaches now. */
export function DistortionDisplay({
  trackId,
  accentColor,
  enabled,
  amount,
  wet,
  curve,
  toneHz,
}: DistortionDisplayProps) {
  const { live, peakDb, binsDb } = useEffectAnalyzer(trackId, enabled, "distortion");
  // SVG ids are shared by the whole page, so each display needs its own, or `url(#…)` could pick
  // up another display's gradient.
  const gradientId = useId();
  const line = useMemo(() => {
    const pointAt = (x: number): Point => [x * WIDTH, distortionY(x, amount, curve)];
    // Dividing by `POINTS - 1` puts the first point at 0 and the last at exactly 1.
    return pointList(Array.from({ length: POINTS }, (_, index) => pointAt(index / (POINTS - 1))));
  }, [amount, curve]);
  // Stays 0 without signal, which also hides the dot below.
  const reached = live ? shareOf(peakDb, SPECTRUM_FLOOR_DB, 0) : 0;
  const label = `Distortion ${effectSignalLabel(effectSignalState(enabled, live))}`;
  const box = { ...TONE_RANGE, width: WIDTH, floorY: HEIGHT, topY: 0 };
  return (
    <EffectPicture width={WIDTH} height={HEIGHT} accentColor={accentColor} label={label}>
      <EffectSpectrumOverlay overlayId={overlayIdOf("distortion", trackId)} binsDb={binsDb} {...box} />
      <path d={`M0 ${MIDDLE_Y}H${WIDTH}`} stroke="currentColor" opacity={0.09} />
      <linearGradient id={gradientId} gradientUnits="userSpaceOnUse" x1={0} x2={WIDTH}>
        <stop offset={0} stopColor="currentColor" />
        <stop offset={1} stopColor="currentColor" stopOpacity={0.35 + 0.65 * shareOf(toneHz, 1000, 20_000)} />
      </linearGradient>
      <polyline
        points={line}
        stroke={`url("#${gradientId}")`}
        strokeWidth={LINE_WIDTH}
        strokeLinecap="round"
        opacity={strokeOpacity(enabled) * (0.4 + 0.6 * clamp01(wet))}
      />
      {reached > 0 && <Dot x={reached * WIDTH} y={distortionY(reached, amount, curve)} size={9} />}
    </EffectPicture>
  );
}

/** The height of the curve at `x`, from 0 to 1. */
export function distortionY(x: number, amount: number, curve: number): number {
  const drive = clamp01(amount);
  // `x` 0.5 is silence and lies on the middle line. More drive widens the input as well as its
  // gain: at full amount the hard curve gets up to 3.4 * 6 = 20.4 and is flat almost everywhere.
  // With `shape` within -1 to 1, heights stay between 19 and 55.
  return MIDDLE_Y - shape((2 * x - 1) * (1 + drive * 2.4), 1 + drive * 5, curve) * 18;
}

function shape(input: number, gain: number, curve: number): number {
  switch (curve) {
    case 1:
      return Math.atan(input * gain) / (Math.PI / 2);
    case 2:
      return Math.min(1, Math.max(-1, input * gain));
    case 3:
      // The halves bend differently: with no drive the ends reach tanh(1.35) = 0.87 and tanh(-0.7)
      // = -0.60.
      return Math.tanh(input * gain * (input >= 0 ? 1.35 : 0.7));
    default:
      return Math.tanh(input * gain);
  }
}
