import { useUserSetting } from "@corvane/page/settings";
import type { TrackEffectKind } from "@corvane/sound-catalog";
import { memo, useMemo } from "react";
import { getRackNumericSpec } from "../../rackNumericSpecs.ts";
import { useEffectSpectrumBackground } from "../feed/useEffectAnalyzer.ts";
import { INK } from "./EffectPicture.tsx";
import { createSpectrumLine, type SpectrumBox } from "./points.ts";

const { min, max } = getRackNumericSpec("effect.filter.cutoffHz");
/** From end to end of the filter's control. */
export const CUTOFF_RANGE = { lowestHz: min, highestHz: max };
/** Of the pictures that show what becomes of the tone. */
export const TONE_RANGE = { lowestHz: 40, highestHz: 16_000 };

export interface EffectSpectrumOverlayProps extends SpectrumBox {
  /** Different for each display on the page. */
  readonly overlayId: string;
  readonly binsDb: readonly number[];
}

/** The sound behind the effect's own picture, unless the user doesn't want to see it. */
export const EffectSpectrumOverlay = memo((props: EffectSpectrumOverlayProps) => {
  const { overlayId, binsDb, lowestHz, highestHz, width, floorY, topY } = props;
  const isShown = useUserSetting("show_effect_spectrum_background");
  const lineOf = useMemo(
    () => createSpectrumLine({ lowestHz, highestHz, width, floorY, topY }, binsDb.length),
    [lowestHz, highestHz, width, floorY, topY, binsDb.length],
  );
  if (!isShown || binsDb.length === 0) return null;
  return (
    <SpectrumArea gradientId={overlayId} color={INK} floorY={floorY} topY={topY}>
      {`${lineOf(binsDb)} ${width},${floorY} 0,${floorY}`}
    </SpectrumArea>
  );
});

interface SpectrumAreaProps extends Pick<SpectrumBox, "floorY" | "topY"> {
  readonly gradientId: string;
  readonly color: string;
  /** The points of the area. */
  readonly children: string;
}

/** Denser towards the floor. */
export const SpectrumArea = ({ gradientId, color, floorY, topY, children }: SpectrumAreaProps) => (
  <>
    <linearGradient id={gradientId} gradientUnits="userSpaceOnUse" x1={0} x2={0} y1={topY} y2={floorY}>
      <stop offset={0} stopColor={color} stopOpacity={0.1} />
      <stop offset={1} stopColor={color} stopOpacity={0.28} />
    </linearGradient>
    <polygon points={children} fill={`url("#${gradientId}")`} pointerEvents="none" />
  </>
);

/** The id of a display's overlay. */
export const overlayIdOf = (kind: TrackEffectKind, trackId: string | null | undefined): string =>
  `${kind}-spectrum-${trackId}`;

interface SpectrumBackgroundProps {
  readonly trackId: string | null | undefined;
  readonly kind: TrackEffectKind;
  readonly enabled: boolean;
  readonly range: Pick<SpectrumBox, "lowestHz" | "highestHz">;
  readonly width: number;
  readonly height: number;
}

/** An overlay with a feed of its own, so that the sound redraws nothing else in the picture. */
export function SpectrumBackground({ trackId, kind, enabled, range, width, height }: SpectrumBackgroundProps) {
  const { binsDb, show } = useEffectSpectrumBackground(trackId, enabled, kind);
  if (!show) return null;
  const box = { ...range, width, floorY: height, topY: 0 };
  return <EffectSpectrumOverlay overlayId={overlayIdOf(kind, trackId)} binsDb={binsDb} {...box} />;
}
