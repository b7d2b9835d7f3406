/*
 * Gives each kind of effect a colour by choosing a palette index and turning it into hex. The mode
 * decides the index: the track's own, the kind's default, or the user's choice with that default
 * behind it.
 */
import type { EffectColorChoices, EffectColorMode } from "@corvane/agent";
import type { TrackEffectKind } from "@corvane/sound-catalog";
import type { ThemeBase } from "./themeLayers.ts";
import { trackColorHex, wrapPaletteIndex } from "./trackColors.ts";

/** In the order of the signal catalogue, which is the order in which the colours are listed. */
export const EFFECT_COLOR_DEFAULTS = {
  filter: 1,
  eq: 2,
  compressor: 3,
  distortion: 4,
  limiter: 5,
  chorus: 6,
  delay: 7,
  reverb: 0,
  spectrum: 0,
} as const satisfies Record<TrackEffectKind, number>;

interface EffectColorOptions {
  readonly mode: EffectColorMode;
  readonly custom?: EffectColorChoices;
  readonly base?: ThemeBase;
}

/** Each kind's colour in hex. */
export function getEffectColors(
  trackColorIndex: number,
  { mode, custom, base }: EffectColorOptions = { mode: "inherit" },
): Record<TrackEffectKind, string> {
  const kinds = Object.keys(EFFECT_COLOR_DEFAULTS) as TrackEffectKind[];
  const colorOf = (kind: TrackEffectKind) =>
    trackColorHex(resolveEffectColorIndex(kind, trackColorIndex, mode, custom), base);
  return Object.fromEntries(kinds.map((kind) => [kind, colorOf(kind)])) as Record<TrackEffectKind, string>;
}

export function resolveEffectColorIndex(
  kind: TrackEffectKind,
  trackColorIndex: number,
  mode: EffectColorMode,
  custom: EffectColorChoices = {},
): number {
  // Wrapping accepts an index outside the palette: -1 becomes 7, and NaN becomes 0.
  if (mode === "inherit") return wrapPaletteIndex(trackColorIndex);
  const chosen = mode === "custom" ? custom[kind] : undefined;
  // A missing or fractional choice falls back to the default, so 1.5 for delay gives 7. Modes
  // other than "inherit" and "custom" end here too.
  return Number.isInteger(chosen) ? wrapPaletteIndex(chosen) : EFFECT_COLOR_DEFAULTS[kind];
}
