/*
 * Draws a track's spectrum from the analyzer's bins as a line, with a filled area under it while
 * there is signal. The feed gives the bins and whether they are live; the state made from that and
 * `enabled` picks the label and the hatch or resting line.
 */
import { BypassHatch, EffectPicture } from "./drawing/EffectPicture.tsx";
import { SpectrumArea } from "./drawing/EffectSpectrumOverlay.tsx";
import { createSpectrumLine } from "./drawing/points.ts";
import type { EffectDisplayProps } from "./effectDisplayProps.ts";
import { effectSignalLabel, effectSignalState } from "./feed/effectSignal.ts";
import { SPECTRUM_MAX_HZ, SPECTRUM_MIN_HZ } from "./feed/effectSpectrum.ts";
import { useEffectAnalyzer } from "./feed/useEffectAnalyzer.ts";

const [WIDTH, HEIGHT] = [136, 74];
/**
 * Built once and shared by all spectrum displays, since nothing in it depends on a track.
 */
const lineOf = createSpectrumLine({
  lowestHz: SPECTRUM_MIN_HZ,
  highestHz: SPECTRUM_MAX_HZ,
  width: WIDTH,
  floorY: HEIGHT,
  topY: 0,
});

/** The track's spectrum as it sounds. */
export function SpectrumDisplay({ trackId, accentColor, enabled }: EffectDisplayProps) {
  const { live, binsDb } = useEffectAnalyzer(trackId, enabled, "spectrum");
  const state = effectSignalState(enabled, live);
  // Drawn in every state, dashed and fainter when not live. The area reuses these points and
  // closes through the bottom corners, 136,74 and 0,74.
  const line = lineOf(binsDb);
  return (
    <EffectPicture
      width={WIDTH}
      height={HEIGHT}
      accentColor={accentColor}
      label={`Spectrum ${effectSignalLabel(state)}`}
    >
      {state === "bypassed" && <BypassHatch width={WIDTH} height={HEIGHT} color="currentColor" />}
      {state === "idle" && (
        <path
          d={`M0 ${HEIGHT - 1}H${WIDTH}`}
          stroke="currentColor"
          strokeWidth={2}
          strokeDasharray="4 3"
          opacity={0.35}
        />
      )}
      {live && (
        <SpectrumArea gradientId={`spectrum-area-${trackId}`} color="currentColor" floorY={HEIGHT} topY={0}>
          {`${line} ${WIDTH},${HEIGHT} 0,${HEIGHT}`}
        </SpectrumArea>
      )}
      <polyline
        points={line}
        stroke="currentColor"
        strokeWidth={2}
        strokeLinecap="round"
        strokeDasharray={live ? undefined : "3 3"}
        opacity={live ? 0.82 : 0.38}
      />
    </EffectPicture>
  );
}
