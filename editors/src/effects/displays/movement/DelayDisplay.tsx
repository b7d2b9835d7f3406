/*
 * Draws the delay's fixed taps over the effect's spectrum, and on top the echoes of recent bursts.
 * The analyzer's signal runs the clock, and both together feed the bursts. Each burst carries its
 * start time, from which every render works out anew where its echoes are.
 */
import { memo } from "react";
import { EffectPicture, RoundedBox, strokeOpacity } from "../drawing/EffectPicture.tsx";
import { CUTOFF_RANGE, EffectSpectrumOverlay, overlayIdOf } from "../drawing/EffectSpectrumOverlay.tsx";
import type { EffectDisplayProps } from "../effectDisplayProps.ts";
import { useDisplayClock } from "../feed/useDisplayClock.ts";
import { useEffectAnalyzer } from "../feed/useEffectAnalyzer.ts";
import { useBursts } from "./bursts.ts";
import { DELAY_HEIGHT, DELAY_WIDTH, type DelayShape, delayEchoes, delayTaps } from "./delayEchoes.ts";

const MOST_BURSTS = 3;
/**
 * Both width and height. The echoes' radius of 1.2 is less than half of it, so they stay rounded
 * squares and don't become circles.
 */
const ECHO_SIZE = 3.2;
const BOX = { ...CUTOFF_RANGE, width: DELAY_WIDTH, floorY: DELAY_HEIGHT, topY: 0 };

interface DelayDisplayProps extends EffectDisplayProps, DelayShape {}

/** The echoes that the delay makes of a sound, and those that are on their way now. */
export function DelayDisplay({ trackId, accentColor, enabled, ...shape }: DelayDisplayProps) {
  const analyzer = useEffectAnalyzer(trackId, enabled, "delay");
  // Bursts and echoes must share this clock, since a burst's age is the difference: begun at 12
  // and drawn at 12.5, its echoes are those of 0.5 seconds.
  const seconds = useDisplayClock(analyzer.live);
  const bursts = useBursts(analyzer, seconds, MOST_BURSTS);
  return (
    <EffectPicture width={DELAY_WIDTH} height={DELAY_HEIGHT} accentColor={accentColor}>
      <EffectSpectrumOverlay overlayId={overlayIdOf("delay", trackId)} binsDb={analyzer.binsDb} {...BOX} />
      <g opacity={strokeOpacity(enabled)}>
        <Taps {...shape} />
        {bursts.flatMap(({ id, startSeconds }) =>
          delayEchoes(shape, seconds - startSeconds).map(({ x, y, opacity }, index) => (
            <RoundedBox
              key={`${id} ${index}`}
              x={x}
              y={y}
              opacity={opacity}
              width={ECHO_SIZE}
              height={ECHO_SIZE}
              radius={1.2}
            />
          )),
        )}
      </g>
    </EffectPicture>
  );
}

/**
 * The clock renders the display again with each step, but the taps depend on the shape alone.
 * `memo` compares props one by one, so the shape is spread into them; passed as one object, it
 * would be new every time and the taps would be drawn again.
 */
const Taps = memo((shape: DelayShape) =>
  delayTaps(shape).map(({ x, width, height, opacity }) => (
    <RoundedBox key={x} x={x} width={width} height={height} opacity={opacity} y={DELAY_HEIGHT / 2} radius={width / 2} />
  )),
);
