/*
 * Draws the chorus voices as bars over the effect's spectrum, beside a faint bar that marks the
 * shared delay. The analyzer tells the spectrum and whether there is signal. That flag runs the
 * clock, and the clock's seconds are what the moving bars are worked out from.
 */
import { EffectPicture, INK, RoundedBox, strokeOpacity } from "../drawing/EffectPicture.tsx";
import { CUTOFF_RANGE, EffectSpectrumOverlay, overlayIdOf } from "../drawing/EffectSpectrumOverlay.tsx";
import type { EffectDisplayProps } from "../effectDisplayProps.ts";
import { useDisplayClock } from "../feed/useDisplayClock.ts";
import { useEffectAnalyzer } from "../feed/useEffectAnalyzer.ts";
import { type ChorusBar, type ChorusShape, chorusBars, chorusX } from "./chorusVoices.ts";

const [WIDTH, HEIGHT] = [136, 62];
const BAR_HEIGHT = HEIGHT / 2;
const BOX = { ...CUTOFF_RANGE, width: WIDTH, floorY: HEIGHT, topY: 0 };

interface ChorusDisplayProps extends EffectDisplayProps, ChorusShape {}

/** The voices, as they swing around the delay that they share. */
export function ChorusDisplay(props: ChorusDisplayProps) {
  const { trackId, accentColor, enabled, delayMs } = props;
  const { live, binsDb } = useEffectAnalyzer(trackId, enabled, "chorus");
  // Without signal the clock stands, and later it goes on from the same second rather than from 0.
  // `enabled` has no say in this: a bypassed chorus keeps its clock and differs in opacity.
  const seconds = useDisplayClock(live);
  return (
    <EffectPicture width={WIDTH} height={HEIGHT} accentColor={accentColor}>
      <EffectSpectrumOverlay overlayId={overlayIdOf("chorus", trackId)} binsDb={binsDb} {...BOX} />
      <g opacity={strokeOpacity(enabled)}>
        <Bar x={chorusX(delayMs)} width={3.2} opacity={0.12} color={INK} />
        {chorusBars(props, live ? seconds : null).map((bar, index) => (
          <Bar key={index} {...bar} />
        ))}
      </g>
    </EffectPicture>
  );
}

/**
 * A radius of half the width rounds the ends fully: 1.6 for a bar 3.2 wide.
 */
const Bar = ({ width, ...bar }: ChorusBar & { readonly color?: string }) => (
  <RoundedBox {...bar} y={HEIGHT / 2} width={width} height={BAR_HEIGHT} radius={width / 2} />
);
