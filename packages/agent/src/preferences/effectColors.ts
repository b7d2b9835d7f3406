/*
 * Turns stored effect colour settings of unknown shape into a valid mode and a partial map from
 * effect kind to palette index.
 */
import { isRecord, TRACK_EFFECT_KINDS, type TrackEffectKind } from "@corvane/sound-catalog";
import { isIntegerWithin } from "../audioEngine/values.ts";
import { resolveChoice } from "./choice.ts";

/** Every theme has as many track colours as there are indexes up to this. */
export const PALETTE_COLOR_INDEX_MAX = 7;

const EFFECT_COLOR_MODES = ["inherit", "rainbow", "custom"] as const;
export type EffectColorMode = (typeof EFFECT_COLOR_MODES)[number];
export type EffectColorChoices = Partial<Record<TrackEffectKind, number>>;

export const resolveEffectColorMode = (value: unknown): EffectColorMode => resolveChoice(EFFECT_COLOR_MODES, value);

export function resolveEffectColorCustom(value: unknown): EffectColorChoices {
  const stored = isRecord(value) ? value : {};
  const isColor = (kind: TrackEffectKind) => isIntegerWithin(stored[kind], 0, PALETTE_COLOR_INDEX_MAX);
  // Walking the known kinds, not the stored keys, drops foreign ones: { eq: 3, reverb: 8, delay:
  // 2.5 } gives { eq: 3 }, as 8 is above the maximum and 2.5 is no integer.
  return Object.fromEntries(TRACK_EFFECT_KINDS.filter(isColor).map((kind) => [kind, stored[kind]]));
}
