/*
 * Draws a reverb as a still room with moving washes over it. The settings become one memoised
 * `ReverbPicture`, which `Room` and the `Wash` elements share. The analyzer's onsets become bursts
 * stamped with the display clock, and a burst's age on that same clock sets how strong its wash is
 * and where its mark stands. Only the washes need to change from frame to frame.
 */
import { memo, useId, useMemo } from "react";
import { EffectPicture, INK, strokeOpacity } from "../drawing/EffectPicture.tsx";
import { CUTOFF_RANGE, EffectSpectrumOverlay, overlayIdOf } from "../drawing/EffectSpectrumOverlay.tsx";
import { pointList } from "../drawing/points.ts";
import type { EffectDisplayProps } from "../effectDisplayProps.ts";
import { useDisplayClock } from "../feed/useDisplayClock.ts";
import { useEffectAnalyzer } from "../feed/useEffectAnalyzer.ts";
import { useBursts } from "./bursts.ts";
import {
  REVERB_HEIGHT,
  REVERB_MIDDLE_Y,
  REVERB_WIDTH,
  type ReverbPicture,
  type ReverbShape,
  reverbPicture,
  reverbStrength,
  reverbX,
} from "./reverbPicture.ts";

/**
 * When a fifth sound begins, the oldest wash goes, even if it could still be seen.
 */
const MOST_BURSTS = 4;
/**
 * A wash ends here, at about 1.2 decay times: with a decay of 2 s, after some 2.4 s.
 */
const FAINTEST = 0.02;
const BOX = { ...CUTOFF_RANGE, width: REVERB_WIDTH, floorY: REVERB_HEIGHT, topY: 0 };

interface ReverbDisplayProps extends EffectDisplayProps, ReverbShape {}

/** The first reflections and the tail of the room, and the sounds that fade away in it now. */
export function ReverbDisplay(props: ReverbDisplayProps) {
  const { trackId, accentColor, enabled, decay, wet, preDelayMs, size, dampingHz, lowCutHz, width } = props;
  const analyzer = useEffectAnalyzer(trackId, enabled, "reverb");
  const seconds = useDisplayClock(analyzer.live);
  const bursts = useBursts(analyzer, seconds, MOST_BURSTS);
  // Depends on the single settings, as `props` is a new object on each render. While they stay the
  // same, so does the picture's identity, and the memo of `Room` relies on that to skip the
  // clock's renders.
  const picture = useMemo(
    () => reverbPicture({ decay, wet, preDelayMs, size, dampingHz, lowCutHz, width }),
    [decay, wet, preDelayMs, size, dampingHz, lowCutHz, width],
  );
  return (
    <EffectPicture width={REVERB_WIDTH} height={REVERB_HEIGHT} accentColor={accentColor}>
      <EffectSpectrumOverlay overlayId={overlayIdOf("reverb", trackId)} binsDb={analyzer.binsDb} {...BOX} />
      <g opacity={strokeOpacity(enabled)}>
        <Room picture={picture} />
        {bursts.map(({ id, startSeconds }) => (
          <Wash key={id} picture={picture} age={seconds - startSeconds} />
        ))}
      </g>
    </EffectPicture>
  );
}

const Room = memo(({ picture }: { readonly picture: ReverbPicture }) => {
  const { wet, preDelaySeconds, reflections, tail, tailStartX, tailEndX, middleTint, endTint } = picture;
  const gradientId = useId();
  // From 0.4 when dry to 0.72 when fully wet. The gradient's later stops scale it down by the
  // treble that is left, so a damped tail fades sooner.
  const opacity = 0.4 + 0.32 * wet;
  return (
    <>
      <path d={`M0 ${REVERB_MIDDLE_Y}H${REVERB_WIDTH}`} stroke={INK} opacity={0.08} />
      <path
        d={`M0 ${REVERB_MIDDLE_Y}H${reverbX(preDelaySeconds)}`}
        stroke="currentColor"
        strokeWidth={2.5}
        strokeLinecap="round"
        opacity={0.18 + 0.28 * wet}
      />
      {reflections.map(({ x, halfHeight, opacity }, index) => (
        <VerticalLine key={index} x={x} halfHeight={halfHeight} opacity={opacity} width={index < 2 ? 2 : 1.5} />
      ))}
      <linearGradient id={gradientId} gradientUnits="userSpaceOnUse" x1={tailStartX} x2={tailEndX}>
        <stop offset={0} stopColor="currentColor" stopOpacity={opacity} />
        <stop offset={0.55} stopColor="currentColor" stopOpacity={opacity * (0.28 + 0.55 * middleTint)} />
        <stop offset={1} stopColor="currentColor" stopOpacity={opacity * (0.12 + 0.28 * endTint)} />
      </linearGradient>
      <polygon points={pointList(tail)} fill={`url("#${gradientId}")`} />
    </>
  );
});

/** A sound that fills the room, and a mark that shows how far it has come. */
function Wash({ picture, age }: { readonly picture: ReverbPicture; readonly age: number }) {
  const { wet, decaySeconds, preDelaySeconds, tail, tailEndX } = picture;
  // Stands before the early return because hooks must run in the same order on each render.
  const points = useMemo(() => pointList(tail), [tail]);
  const strength = reverbStrength(age, decaySeconds);
  if (strength < FAINTEST) return null;
  const x = reverbX(preDelaySeconds + age);
  // The mark goes once it passes the tail's end, give or take half a unit, while the wash itself
  // fades a little longer. `reverbX` stops at 10 s, so the mark of a tail that ends there rests at
  // its end until the wash is gone.
  const isInside = x >= reverbX(preDelaySeconds) - 0.5 && x <= tailEndX + 0.5;
  return (
    <>
      <polygon points={points} fill="currentColor" opacity={strength * (0.05 + 0.12 * wet)} />
      {isInside && (
        <VerticalLine x={x} halfHeight={strength * (10 + 8 * wet)} opacity={strength * (0.22 + 0.38 * wet)} width={2} />
      )}
    </>
  );
}

interface VerticalLineProps {
  readonly x: number;
  readonly halfHeight: number;
  readonly opacity: number;
  readonly width: number;
}

/**
 * Starts above the middle and draws down by twice the half height: 10 gives a line from 21 to 41,
 * to which the round caps add a little.
 */
const VerticalLine = ({ x, halfHeight, opacity, width }: VerticalLineProps) => (
  <path
    d={`M${x.toFixed(2)} ${(REVERB_MIDDLE_Y - halfHeight).toFixed(2)}v${(2 * halfHeight).toFixed(2)}`}
    stroke="currentColor"
    strokeWidth={width}
    strokeLinecap="round"
    opacity={opacity}
  />
);
